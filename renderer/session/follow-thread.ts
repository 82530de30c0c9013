import { port } from '#platform/page/index.ts'

/** So near to its end, a person still reads along. */
const NEAR_END_PX = 48

/** The transcripts on the page go to their end when called. */
const threads = new Set<() => void>()

/** Scrolls to the end of the transcript, also for someone who has scrolled up. */
export function followThread(): void {
  for (const toEnd of threads) toEnd()
}

/**
 * Keeps a transcript at its end while it grows, until the person scrolls up. The element scrolls and has one child, which
 * holds all that is said.
 */
export const FollowThreadEnd = port('session/FollowThreadEnd', (element) => {
  let isFollowing = true
  let lastTop = 0
  const follow = () => {
    if (isFollowing) element.scrollTop = element.scrollHeight
  }
  const toEnd = () => {
    isFollowing = true
    follow()
  }
  const readPosition = () => {
    const { clientHeight, scrollHeight, scrollTop } = element
    if (scrollHeight - scrollTop - clientHeight < NEAR_END_PX) isFollowing = true
    else if (scrollTop < lastTop - 1) isFollowing = false
    lastTop = scrollTop
  }
  const growth = new ResizeObserver(follow)
  growth.observe(element)
  if (element.firstElementChild) growth.observe(element.firstElementChild)
  element.addEventListener('scroll', readPosition, { passive: true })
  threads.add(toEnd)
  return {
    detach() {
      growth.disconnect()
      element.removeEventListener('scroll', readPosition)
      threads.delete(toEnd)
    },
  }
})
