/*
 * Turns a panel's state into the messages that move its transition on: one when its first look has
 * been painted, one when its animations out have ended. Each new state replaces `state`, which
 * silences callbacks still waiting for the one before.
 */
import { port, type Tagged } from '#platform/page/index.ts'
import { awaitAnimations, frameScheduler } from '../transition.ts'
import { Msg, type TabPanelMessages } from './shape.ts'

interface PanelState {
  readonly value: string
  readonly isShown: boolean
  readonly isLeaving: boolean
  readonly started: boolean
}

/** Tells how far a panel's way in or out is. */
export const TrackPanel = port<Tagged<TabPanelMessages>, PanelState>('ui/Tabs/TrackPanel', (panel, args, emit) => {
  let state: PanelState | undefined
  const nextFrame = frameScheduler(panel.ownerDocument.defaultView)
  const follow = (next: PanelState) => {
    state = next
    // Compares identity, so even an equal new object ends the old wait and starts its own.
    const isCurrent = () => state === next
    const { value, isShown, isLeaving, started } = next
    if (isShown && !started) {
      // The browser animates only from a look that it has painted.
      nextFrame(() => nextFrame(() => isCurrent() && emit(Msg.RenderedFirstFrame({ value }))))
    }
    if (isLeaving)
      awaitAnimations(
        () => panel,
        nextFrame,
        isCurrent,
        () => emit(Msg.FinishedTransition({ value })),
      )
  }
  follow(args)
  return {
    change: follow,
    detach: () => {
      // No state matches from here on, so pending frames and animations emit nothing.
      state = undefined
    },
  }
})
