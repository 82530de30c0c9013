import { type Tagged, tagged } from '#platform/page/index.ts'
import { followTransition, frameScheduler, type TransitionState } from '../transition.ts'

/** How a dialog, a menu or a select learns how far its popup's way in or out is. */
export interface OpeningMessages {
  /** It is on the screen, still with the look that it comes from. */
  ShowedPopup: {}
  RenderedFirstFrame: {}
  FinishedTransition: { open: boolean }
}
const Msg = tagged<OpeningMessages>()

export function followOpening(
  popup: Element,
  first: TransitionState,
  emit: (message: Tagged<OpeningMessages>) => void,
): { change(next: TransitionState, before: TransitionState): void; stop(): void } {
  let state = first
  const nextFrame = frameScheduler(window)
  const follower = followTransition(
    popup,
    () => popup,
    nextFrame,
    (open) => emit(Msg.FinishedTransition({ open })),
  )
  const showed = () => {
    emit(Msg.ShowedPopup())
    // The browser animates only from a look that it has painted.
    nextFrame(() => nextFrame(() => state.open && !state.started && emit(Msg.RenderedFirstFrame())))
  }
  if (first.open) showed()
  return {
    change(next, before) {
      state = next
      if (next.open && !before.open) showed()
      follower.follow(before, next)
    },
    stop: follower.cancel,
  }
}
