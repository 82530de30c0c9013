export interface SpinVerdict {
  readonly softSpinCap: number
  readonly hardSpinCap: number
  readonly shouldHardBlock: boolean
  readonly shouldWarnAfter: boolean
  readonly hardBlockMessage: string
  readonly softWarnMessage: string
}

/** After so many in a row a small model, which would repeat itself for ever, is asked for its answer. */
export const mostIdleCalls = 8

/** Steps between the warning and the refusal. */
const patience = 6

/** Whether a small model only looks around, step after step, and finds nothing new. */
export function evaluateReadOnlySpin(turn: {
  readonly consecutiveReadOnlySteps: number
  /** 0 switches the guard off. */
  readonly softSpinCap: number
  /** The model is a local one, or has a small window. */
  readonly enforceLocalCap: boolean
  readonly isGoalModeTurn: boolean
  readonly isSpecialistRole: boolean
  readonly isIncomingToolReadOnly: boolean
  readonly readOnlySpinCueAlreadySent: boolean
}): SpinVerdict {
  const { consecutiveReadOnlySteps: steps } = turn
  const softSpinCap = Math.max(0, Math.floor(turn.softSpinCap))
  const hardSpinCap = softSpinCap > 0 ? softSpinCap + patience : 0
  const isActive = softSpinCap > 0 && turn.enforceLocalCap && !turn.isGoalModeTurn && !turn.isSpecialistRole
  return {
    softSpinCap,
    hardSpinCap,
    shouldHardBlock: isActive && turn.isIncomingToolReadOnly && steps >= hardSpinCap,
    shouldWarnAfter: isActive && !turn.readOnlySpinCueAlreadySent && steps >= softSpinCap,
    hardBlockMessage: `[Harness: Read-Only Spin Ceiling] Refused read-only tool call after ${steps} consecutive read-only steps that showed nothing new. Stop running further searches/reads and reply concisely to the user with the evidence already gathered (or apply a concrete edit/write if code changes were requested).`,
    softWarnMessage: `[Harness: Read-Only Spin Budget] You have run ${steps} consecutive read-only steps that showed nothing new (hard read-only ceiling: ${hardSpinCap}). If the user asked an informational or explanation question, stop calling tools and answer concisely now; if making a code change, apply your concrete edit now.`,
  }
}
