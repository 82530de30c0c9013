import { port } from '#platform/page/index.ts'
import { keepSelection } from './keep-selection.ts'

/** So near to its end, a person still reads along. */
const NEAR_END_PX = 48
/** What changes its size so soon after a click was opened or closed by it. */
const CLICKED_WITHIN_MS = 100

/** The transcripts on the page go to their end when called. */
const threads = new Set<() => void>()

/** Scrolls to the end of the transcript, also for someone who has scrolled up. */
export function followThreadScroll(): void {
  for (const toEnd of threads) toEnd()
}

/**
 * Keeps the transcript at its end while it grows. Whoever has scrolled up or selected something stays there until
 * `followThreadScroll` is called.
 */
export const FollowThreadEnd = port('session/FollowThreadEnd', (element) => {
  const { toEnd, detach } = stayAtEnd(element)
  threads.add(toEnd)
  return {
    detach() {
      threads.delete(toEnd)
      detach()
    },
  }
})

/** Does the same for what grows beside the transcript. Only the person moves it. */
export const FollowEnd = port('session/FollowEnd', (element) => ({ detach: stayAtEnd(element).detach }))

/** The element scrolls and has one child, which holds all that it shows. */
function stayAtEnd(element: HTMLElement) {
  const content = element.querySelector<HTMLElement>(':scope > *')
  /** Who has opened something reads it where it is, and is back at the end once it is closed. */
  let stays: 'at the end' | 'while it is open' | 'there'
  const stay = (where: typeof stays) => {
    stays = where
    // Browsers keep some line of their own choice in its place, and so could move the one that is pressed.
    content?.style.setProperty('overflow-anchor', where === 'at the end' ? 'none' : 'auto')
  }
  stay('at the end')
  let lastTop = 0
  let lastHeight = 0
  let lastWidth = 0
  let clickedAt = Number.NEGATIVE_INFINITY
  const isNearEnd = () => element.scrollHeight - element.scrollTop - element.clientHeight < NEAR_END_PX
  const follow = () => {
    // Nothing moves under a pressed pointer: a drag would select other lines, and a slow click miss.
    if (stays === 'at the end' && !element.matches(':active')) element.scrollTop = element.scrollHeight
  }
  const followGrowth = () => {
    const { offsetWidth, scrollHeight } = element
    // With another width, something was opened beside it, not in it.
    const isClicked = offsetWidth === lastWidth && performance.now() - clickedAt < CLICKED_WITHIN_MS
    const isClosed = isClicked && scrollHeight < lastHeight
    lastHeight = scrollHeight
    lastWidth = offsetWidth
    if (isClosed && stays === 'while it is open') stay('at the end')
    if (!isClicked || isClosed) follow()
    else if (stays === 'at the end' && !isNearEnd()) stay('while it is open')
  }
  const selection = keepSelection(element, () => stay('there'))
  /** Before the click opens anything, it catches up with what came while it was pressed. */
  const noteClick = () => {
    selection.look()
    follow()
    clickedAt = performance.now()
  }
  const toEnd = () => {
    stay('at the end')
    follow()
  }
  const readPosition = () => {
    const { scrollTop } = element
    if (isNearEnd()) stay('at the end')
    else if (scrollTop < lastTop - 1) stay('there')
    lastTop = scrollTop
  }
  const growth = new ResizeObserver(followGrowth)
  growth.observe(element)
  if (content) growth.observe(content)
  element.addEventListener('scroll', readPosition, { passive: true })
  element.addEventListener('click', noteClick, { capture: true })
  return {
    toEnd,
    detach() {
      growth.disconnect()
      element.removeEventListener('scroll', readPosition)
      element.removeEventListener('click', noteClick, { capture: true })
      selection.detach()
    },
  }
}
