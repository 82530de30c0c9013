import type { ToolCallRecord } from '../core/harness-session.ts'

export interface RepeatVerdict {
  readonly action: 'allow' | 'warn' | 'hard_block'
  /** Which time it is that the call was made and has shown the same. */
  readonly occurrenceNumber: number
  /** The model goes through the same few calls again and again. */
  readonly isPeriodicCycle: boolean
  /** "" when the call is allowed. */
  readonly reason: string
}

const lookedAt = 24
const blockedOccurrence = 3
const cyclePeriods = [2, 3, 4]
const warnedSlice = 4
const blockedSlice = 6
const quotedOutput = 420
const failuresInARow = 3
/** Who has mended something three times and fails once more doesn't know yet what is wrong. */
const failuresOfCircle = 4

/** Begins the reason when a model reads one file in many small pieces. */
export const slicingReason = 'Repeated shell chunk-slicing'

/** Judges an ended call by those before it. After another one that may have changed something, to look again is no repetition. */
export function detectRepeatedToolCalls(calls: readonly ToolCallRecord[], next: ToolCallRecord): RepeatVerdict {
  const recent = callsSinceChange(calls, next).slice(-lookedAt)
  const isSame = (call: ToolCallRecord) => next.canRepeat && isAlike(call, next)
  const occurrenceNumber = recent.filter(isSame).length + 1
  const consecutive = recent.length - recent.findLastIndex((call) => !isSame(call))
  const isPeriodicCycle = cyclePeriods.some((period) => endsInCycle([...recent, next], period))
  const { summary } = next
  const verdict = { occurrenceNumber, isPeriodicCycle }

  if (occurrenceNumber >= blockedOccurrence) {
    const reason = isPeriodicCycle
      ? `Periodic cycle detected: "${summary}" repeated ${occurrenceNumber}× since last edit.`
      : `Duplicate call detected (${consecutive}× consecutive / ${occurrenceNumber}× in window): "${summary}".`
    return { ...verdict, action: 'hard_block', reason }
  }

  const { sliceTargetKey: key } = next
  const slices = key ? recent.filter((call) => call.sliceTargetKey === key).length + 1 : 0
  const sliced = `("${key}" sliced ${slices}× since last edit)`
  if (slices >= blockedSlice) {
    const reason = `${slicingReason} blocked ${sliced}. Use the observed lines to answer or edit now.`
    return { occurrenceNumber, isPeriodicCycle: true, action: 'hard_block', reason }
  }
  if (slices === warnedSlice) {
    const reason = `${slicingReason} warning ${sliced}. Read any remaining needed lines in one pass or reply now.`
    return { occurrenceNumber, isPeriodicCycle: true, action: 'warn', reason }
  }

  if (occurrenceNumber === 1) return { occurrenceNumber, isPeriodicCycle: false, action: 'allow', reason: '' }
  const reason = isPeriodicCycle
    ? `Periodic cycle warning: "${summary}" is repeating an identical inspection since last edit.`
    : `Duplicate call warning: "${summary}" already ran since last edit.`
  return { ...verdict, action: 'warn', reason }
}

/** Whether the last few failures are the same, and nothing was changed between them. */
export function repeatsFailure(calls: readonly ToolCallRecord[], next: ToolCallRecord): boolean {
  const earlier = callsSinceChange(calls, next).filter(({ failure }) => failure)
  const last = earlier.slice(1 - failuresInARow)
  // A command such as `git checkout a.ts; npm test` changes something itself.
  const isSame = ({ failure, sig }: ToolCallRecord) => failure === next.failure && (!next.mayChange || sig === next.sig)
  return next.failure !== undefined && last.length === failuresInARow - 1 && last.every(isSame)
}

/** Whether it is the 4th, 8th, … failure of a command since that last went well, with other changes in between. */
export function goesInCircles(calls: readonly ToolCallRecord[], next: ToolCallRecord): boolean {
  const isSame = ({ sig }: ToolCallRecord) => sig === next.sig
  const lastPass = calls.findLastIndex((call) => isSame(call) && !call.failure)
  const attempts = calls.slice(lastPass + 1)
  const failures = attempts.filter(isSame).length + 1
  const hasTried = attempts.slice(attempts.findIndex(isSame)).some((call) => call.mayChange && !isSame(call))
  return next.failure !== undefined && failures % failuresOfCircle === 0 && hasTried
}

/** The calls whose results the model still sees and that hold when `next` has run. */
export function callsSinceChange(calls: readonly ToolCallRecord[], next: ToolCallRecord): readonly ToolCallRecord[] {
  const changed = ({ mayChange, sig, view }: ToolCallRecord) => view !== next.view || (mayChange && sig !== next.sig)
  return calls.slice(calls.findLastIndex(changed) + 1)
}

const isAlike = (one: ToolCallRecord, other: ToolCallRecord) => one.sig === other.sig && one.result === other.result

/** Whether the last calls are the same few different ones twice. */
function endsInCycle(calls: readonly ToolCallRecord[], period: number): boolean {
  const last = calls.slice(-2 * period)
  if (last.length < 2 * period) return false
  const [first, second] = [last.slice(0, period), last.slice(period)]
  return new Set(first.map(({ sig }) => sig)).size > 1 && first.every((call, index) => isAlike(call, second[index]!))
}

/** What the model reads in place of a result that it has already. */
export function buildDuplicateBlockMessage(priorOutput = ''): string {
  const refusal =
    'Duplicate read/command blocked (already executed 2× since last edit with unchanged result). Use the information you already have to edit code now, change strategy, or reply to the user.'
  const output = priorOutput.trim()
  if (!output) return refusal
  const quoted = output.length > quotedOutput ? `${output.slice(0, quotedOutput - 3).trimEnd()}...` : output
  return `${refusal}\n\nPrior observed output from this exact call:\n${quoted}`
}
