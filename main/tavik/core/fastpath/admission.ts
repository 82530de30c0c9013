import type { FastPathRule } from './rule.ts'

/** All that decides whether a rule whose matcher fits may answer. */
export interface FastPathAdmissionInput {
  readonly tier: FastPathRule['tier']
  readonly ruleMode: FastPathRule['mode']
  /** What the rule's lookup says of itself. */
  readonly lookupMutates: boolean
  readonly executesArbitraryShell: boolean
  readonly lookupOutsideWorkspace: boolean
  /** The conversation is a benchmark: its model has to work. */
  readonly evalOrTbenchProfile: boolean
  readonly userBypassRequested: boolean
  readonly hasAttachments: boolean
  readonly hasCodeOrPathSignal: boolean
  readonly hasActionVerbVeto: boolean
  /** The prompt may be meant for the task under way. */
  readonly hasActiveSubgoalContinuationRisk: boolean
  readonly promptChars: number
  readonly ruleMaxChars: number
  /** In ten thousandths, as the next. */
  readonly confidenceBps: number
  readonly ruleMinConfidenceBps: number
  readonly sessionTainted: boolean
  readonly ruleAllowsTainted: boolean
}

export type FastPathAction = 'deny_unsafe' | 'fallthrough' | 'shadow_log' | 'intercept'

/** The longest prompt that a rule of the tier may take. */
const longestPrompt: Readonly<Record<FastPathRule['tier'], number>> = {
  reflex_canned: 120,
  lookup_template: 160,
  micro_classified: 160,
}

/** What a classifier has to reach at least, in ten thousandths. */
export const leastConfidenceBps = 9200

export function decideFastPathAction(input: FastPathAdmissionInput): FastPathAction {
  const { confidenceBps, promptChars, ruleMaxChars, ruleMode, tier } = input
  if (input.lookupMutates || input.executesArbitraryShell || input.lookupOutsideWorkspace) return 'deny_unsafe'
  if (ruleMode === 'disabled') return 'fallthrough'

  const isVetoed =
    input.evalOrTbenchProfile ||
    input.userBypassRequested ||
    input.hasAttachments ||
    input.hasCodeOrPathSignal ||
    input.hasActionVerbVeto ||
    input.hasActiveSubgoalContinuationRisk ||
    (input.sessionTainted && !input.ruleAllowsTainted)
  const longest = Math.min(longestPrompt[tier], ruleMaxChars > 0 ? ruleMaxChars : Infinity)
  const surest = 10_000
  const floor = tier === 'micro_classified' ? Math.max(leastConfidenceBps, input.ruleMinConfidenceBps) : surest
  const isSure = confidenceBps >= floor && confidenceBps <= surest
  if (isVetoed || promptChars <= 0 || promptChars > longest || !isSure) return 'fallthrough'
  return ruleMode === 'shadow' ? 'shadow_log' : 'intercept'
}
