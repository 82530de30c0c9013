import { clampUnit } from '../../core/numbers.ts'

/** Whether a label is shown, and how much of it. It changes in place. */
export interface LabelVisibility {
  shown: boolean
  /** How many steps in a row have asked for the other. */
  disagreeCount: number
  initialized: boolean
  alpha: number
}

const FADE_SECONDS = 0.15

/** Without a value, the first step decides. */
export const createLabelVisibility = (visible?: boolean): LabelVisibility => ({
  shown: visible ?? false,
  disagreeCount: 0,
  initialized: visible !== undefined,
  alpha: visible ? 1 : 0,
})

/** Fades the label. What is asked for only once doesn't count, so that a label at the edge of its range doesn't flicker. */
export function stepLabelVisibility(state: LabelVisibility, visible: boolean, dt: number): LabelVisibility {
  if (!state.initialized) return Object.assign(state, createLabelVisibility(visible))
  const stepsNeeded = dt >= 1 ? 1 : 2
  state.disagreeCount = visible === state.shown ? 0 : state.disagreeCount + 1
  if (state.disagreeCount >= stepsNeeded) {
    state.shown = visible
    state.disagreeCount = 0
  }
  const change = dt > 0 ? dt / FADE_SECONDS : 0
  state.alpha = clampUnit(state.alpha + (state.shown ? change : -change))
  return state
}
