import { port } from '#platform/page/index.ts'

/** Elements that wait for their turn, the next one last. */
const waiting: Array<() => void> = []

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
    if (waiting.length === 1) giveTurns()
    element.addEventListener('contentvisibilityautostatechange', comesNear)
    return {
      detach() {
        stopWaiting()
        element.removeEventListener('contentvisibilityautostatechange', comesNear)
      },
    }
  },
)

async function giveTurns() {
  while (waiting.length > 0) await scheduler.postTask(() => waiting.at(-1)?.(), { priority: 'background' })
}
