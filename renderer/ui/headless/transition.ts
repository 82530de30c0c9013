import { presentAttr } from './parts.ts'

/**
 * How everything in the kit opens and closes. The style sheet gives the hidden look to `[data-starting-style]` and
 * `[data-ending-style]`. What opens is drawn with the first for a moment, so that it moves from there to its usual look;
 * what closes gets the second, and is taken away when its animations have ended.
 */
export interface TransitionState {
  /** What the owner wants. */
  readonly open: boolean
  /** The opening has been drawn once. */
  readonly started: boolean
  /** It is still there although it should be closed: on its way out. */
  readonly ending: boolean
  /** Stay at the end of the way out, until told otherwise. */
  readonly holdExit?: boolean
}

export type TransitionStatus = 'starting' | 'ending' | undefined

export function transitionStatus({ open, started, ending }: TransitionState): TransitionStatus {
  if (open) return started ? undefined : 'starting'
  return ending ? 'ending' : undefined
}

/** The attributes by which the style sheet knows how far something is. */
export function openStateAttrs(state: TransitionState) {
  const status = transitionStatus(state)
  return {
    'data-open': presentAttr(state.open),
    'data-closed': presentAttr(!state.open),
    'data-starting-style': presentAttr(status === 'starting'),
    'data-ending-style': presentAttr(status === 'ending'),
  }
}

/** Where it will come to rest: open, closed (false), or nowhere yet. */
export function settleDirection({ open, started, ending, holdExit }: TransitionState): boolean | undefined {
  if (open) return started ? true : undefined
  return ending && !holdExit ? false : undefined
}

/** Runs something in the next frame. */
export type FrameScheduler = (callback: () => void) => void

export const frameScheduler = (view: Window | null): FrameScheduler =>
  view ? (callback) => view.requestAnimationFrame(callback) : (callback) => setTimeout(callback)

/** Calls `done` once an element's animations have ended, as long as it is still wanted. Endless ones don't count. */
export function awaitAnimations(
  animated: () => Element | null,
  nextFrame: FrameScheduler,
  isWanted: () => boolean,
  done: () => void,
): void {
  if (!isWanted()) return
  const animations = animated()?.getAnimations() ?? []
  const running = animations.filter(({ effect }) => Number.isFinite(effect?.getComputedTiming().endTime))
  if (running.length === 0) {
    done()
    return
  }
  Promise.all(running.map(({ finished }) => finished)).then(
    () => isWanted() && done(),
    // One was cancelled, perhaps for another that takes its place.
    () => nextFrame(() => awaitAnimations(animated, nextFrame, isWanted, done)),
  )
}

export interface TransitionFollower {
  /** Takes every change of the state. */
  follow(before: TransitionState, next: TransitionState): void
  cancel(): void
}

/** Calls `settled` each time the widget has come to rest, open or closed. */
export function followTransition(
  widget: Element,
  animated: () => Element | null,
  nextFrame: FrameScheduler,
  settled: (open: boolean) => void,
): TransitionFollower {
  /** Raised with every change of direction, which ends the wait for the old one. */
  let generation = 0
  return {
    follow(before, next) {
      const direction = settleDirection(next)
      if (direction === settleDirection(before)) return
      const mine = ++generation
      if (direction === undefined) return
      const isWanted = () => generation === mine && widget.isConnected
      nextFrame(() => awaitAnimations(animated, nextFrame, isWanted, () => settled(direction)))
    },
    cancel: () => {
      generation++
    },
  }
}
