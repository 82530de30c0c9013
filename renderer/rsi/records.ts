import { Option, Schema } from 'effect'
import { AdapterScorecardSummary } from '#shared/contracts/adapter-scorecard.ts'
import { number, text } from '#shared/json/schemas.ts'

/**
 * What the page knows of a self-improvement loop, which works in the cloud. Money is in whole millionths of a US dollar,
 * scores are in hundredths of a percent.
 */

export const rsiLoopStatuses = [
  'draft',
  'calibrating',
  'ready',
  'active',
  'conserving_85',
  'paused_user',
  'paused_cutoff',
  'frozen_overfit_audit',
  'archived',
] as const
export type RsiLoopStatus = (typeof rsiLoopStatuses)[number]

export const rsiTargetKinds = [
  'codebase',
  'coding_agent',
  'support_ops',
  'company_operator',
  'browser_workflow',
  'model_surgery',
  'custom',
] as const
export type RsiTargetKind = (typeof rsiTargetKinds)[number]

/** What an experiment changes. */
export const rsiLevers = [
  'L-A_prompt_context',
  'L-B_skill_tool_recipe',
  'L-C_repo_code_harness',
  'L-D_operator_policy',
  'L-E_exact_authority_core',
  'L-F_sovereign_lora',
] as const
export type RsiLever = (typeof rsiLevers)[number]

export const rsiConfidentialityTiers = [
  'standard_zdr',
  'hardened_os',
  'measured_bare_metal',
  'confidential_silicon',
  'local_enrolled_only',
] as const
export type RsiConfidentialityTier = (typeof rsiConfidentialityTiers)[number]

export const rsiOutputKinds = ['pr', 'skill', 'lora', 'policy', 'recipe'] as const
export type RsiOutputKind = (typeof rsiOutputKinds)[number]

export type RsiCutoffReason = 'monthly_cap' | 'reserve_floor' | 'credit_exhausted' | 'failure_streak'

/** Limits and usual amounts, in millionths of a US dollar. */
export const rsiMoney = {
  capPresets: [10_000_000, 25_000_000, 50_000_000, 200_000_000],
  usualCap: 40_000_000,
  smallestCap: 100_000,
  stepAbovePresets: 50_000_000,
  reserveFloor: 5_000_000,
  cycleCost: 500_000,
} as const

/** A loop whose id no report has told. */
export const unnamedLoop = 'rsi_loop'

const RsiActiveShift = Schema.Struct({
  /** As shown. */
  rungLabel: text,
  experimentId: text,
  lever: Schema.optional(Schema.Literals(rsiLevers)),
  /** The idea that is being tested. */
  summary: Schema.optional(text),
})
export interface RsiActiveShift extends Schema.Schema.Type<typeof RsiActiveShift> {}

const RsiPromotedOutput = Schema.Struct({
  id: text,
  kind: Schema.Literals(rsiOutputKinds),
  label: text,
  deltaFormatted: Schema.optional(text),
  prNumber: Schema.optional(number),
  /** Of an adapter. */
  sizeMiB: Schema.optional(number),
  href: Schema.optional(text),
  experimentId: Schema.optional(text),
})
export interface RsiPromotedOutput extends Schema.Schema.Type<typeof RsiPromotedOutput> {}

const RsiLoop = Schema.Struct({
  loopId: text,
  title: text,
  status: Schema.Literals(rsiLoopStatuses),
  metricLabel: Schema.optional(text),
  /** Scores as shown; "0%" until one is known. */
  baselineFormatted: text,
  championFormatted: text,
  deltaFormatted: Schema.optional(text),
  promotionsCount: number,
  totalRunsCount: number,
  /** Null when none runs. */
  activeShift: Schema.optional(Schema.NullOr(RsiActiveShift)),
  /** In this month. */
  spentUsdMicros: number,
  monthlyCapUsdMicros: number,
  /** The newest first. */
  promotedOutputs: Schema.Array(RsiPromotedOutput),
  lessonsCount: number,
  activeSurgicalScorecard: Schema.optional(Schema.NullOr(AdapterScorecardSummary)),
})
export interface RsiLoop extends Schema.Schema.Type<typeof RsiLoop> {}

const loopIn = Schema.decodeUnknownOption(RsiLoop)
const shiftIn = Schema.decodeUnknownOption(RsiActiveShift)

/** The records, when a value is one. */
export const decodeRsiLoop = (value: unknown): RsiLoop | undefined => Option.getOrUndefined(loopIn(value))
export const decodeRsiShift = (value: unknown): RsiActiveShift | undefined => Option.getOrUndefined(shiftIn(value))

/** A sealed benchmark that has been measured, so that its loop can start. */
export interface RsiCalibrationReceipt {
  readonly loopId: string
  readonly title: string
  readonly targetKind: RsiTargetKind
  readonly templateLabel?: string
  readonly baselineFormatted: string
  /** How much the baseline differs from run to run, in hundredths of a percent. */
  readonly cvBps: number
  readonly cvPassed: boolean
  /** A planted failure was found. */
  readonly nullProbePassed: boolean
  readonly nullProbeLabel?: string
  /** The agent can't read the cases by which it is judged. */
  readonly confirmHoldoutSealed: boolean
  readonly holdoutLabel?: string
  readonly devCaseCount: number
  readonly confirmCaseCount: number
  readonly vaultCaseCount: number
  readonly estimatedCycleUsdMicros: number
  readonly selectedMonthlyCapUsdMicros: number
  /** What is left for chats. */
  readonly reserveFloorUsdMicros: number
  readonly confidentialityTier: RsiConfidentialityTier
}

/** An experiment has beaten the champion. */
export interface RsiPromotionReceipt {
  readonly kind: 'promoted'
  readonly loopId: string
  readonly experimentId: string
  readonly title?: string
  readonly baselineFormatted: string
  readonly championFormatted: string
  readonly deltaFormatted: string
  readonly lever: RsiLever
  readonly confirmPValueFormatted: string
  readonly regressionCount: number
  readonly marginalSpendUsdMicros: number
  readonly prNumber?: number
  readonly actionLabel?: string
  readonly actionHref?: string
  readonly surgeryScorecard?: AdapterScorecardSummary
}

/** The loop has stopped itself. */
export interface RsiCutoffReceipt {
  readonly kind: 'cutoff_paused'
  readonly loopId: string
  readonly reasonKind: RsiCutoffReason
  readonly thresholdUsdMicros?: number
  readonly reasonText?: string
  readonly totalGainsSummary: string
  readonly spentUsdMicros?: number
}
