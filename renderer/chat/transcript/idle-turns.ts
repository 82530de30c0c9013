import { afterDraw, port } from '#platform/page/index.ts'

/** Elements that wait for their turn, the next one last. */
const waiting: Array<() => void> = []
let isGiving = false

/**
 * Tells an element when the page has time for it: one after the other, those further down first. One that a person
 * scrolls to doesn't wait.
 */
export const AwaitIdleTurn = port<void, { isWaiting: boolean }>(
  'chat/AwaitIdleTurn',
  (element, { isWaiting }, emit) => {
    if (!isWaiting) return
    const take = () => {
      stopWaiting()
      emit()
    }
    const stopWaiting = () => {
      const place = waiting.indexOf(take)
      if (place >= 0) waiting.splice(place, 1)
    }
    const comesNear = (event: Event) => {
      if ('skipped' in event && !event.skipped) take()
    }
    waiting.push(take)
    if (!isGiving) giveTurns()
    element.addEventListener('contentvisibilityautostatechange', comesNear)
    return {
      detach() {
        stopWaiting()
        element.removeEventListener('contentvisibilityautostatechange', comesNear)
      },
    }
  },
)

/** A round may hold the page up for so long. */
const LONGEST_ROUND_MS = 50

/**
 * With each drawing, the browser looks at all that is drawn already. So a round draws one element more than the last, for
 * as long as that is quick.
 */
async function giveTurns() {
  isGiving = true
  let count = 1
  while (waiting.length > 0) {
    // What comes in front of them would have them all drawn once more.
    if (document.querySelector('.vx-transcript-earlier[data-loading]')) {
      await inBackground(() => {}, LONGEST_ROUND_MS)
      continue
    }
    const start = performance.now()
    for (const take of waiting.slice(-count).reverse()) take()
    // The page draws with its next frame, and only then does the browser lay out what is new.
    await new Promise<void>(afterDraw)
    await inBackground(() => {})
    count = Math.max(1, count + (performance.now() - start < LONGEST_ROUND_MS ? 1 : -1))
  }
  isGiving = false
}

const inBackground = (work: () => void, delay = 0) => scheduler.postTask(work, { priority: 'background', delay })
