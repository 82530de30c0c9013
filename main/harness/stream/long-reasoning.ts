import type { LongReasoningNoticeState } from '../core/harness-session.ts'

export const longReasoningNoticeText = `<system-reminder>
<reasoning_budget_reminder>
Recent steps consumed an unusually large thinking budget. Keep internal reasoning concise and execute the next concrete edit, command, or final answer directly without re-deriving settled facts.
</reasoning_budget_reminder>
</system-reminder>`

interface NoticeLimits {
  readonly thresholdTokens: number
  /** How many requests later the model is told. Further long steps until then count as the same. */
  readonly delayCalls: number
}

/** Whether the model is to be told, before the next request, that it thinks for too long. `tokens`: of its latest step. */
export function scheduleLongReasoningNotice(
  pending: LongReasoningNoticeState | null,
  tokens: number | undefined,
  { delayCalls, thresholdTokens }: NoticeLimits,
): { readonly nextState: LongReasoningNoticeState | null; readonly emitNow: boolean } {
  const spent = tokens !== undefined && Number.isFinite(tokens) ? Math.max(0, tokens) : 0
  if (thresholdTokens <= 0 || (!pending && spent < thresholdTokens)) return { nextState: null, emitNow: false }
  const remainingDelayCalls = pending ? pending.remainingDelayCalls - 1 : Math.floor(delayCalls)
  if (remainingDelayCalls <= 0) return { nextState: null, emitNow: true }
  const peakReasoningTokens = Math.max(spent, pending?.peakReasoningTokens ?? 0)
  return { nextState: { remainingDelayCalls, peakReasoningTokens }, emitNow: false }
}
