/*
 * Decides from trial figures whether a small model may be promoted. Defaults are filled in first,
 * then judge checks the shape and two basic requirements, and only then runs the table of gates.
 * The result carries the verdict, the names of what failed and a SHA-256 digest over the figures
 * and verdict together. Nothing is stored here; the same input gives the same result.
 */
import { createHash } from 'node:crypto'
import { isUnitProbability } from '../decision-settings.ts'
import { fewestStateBits } from './brevlet.ts'

/** What small models are tried for. */
export type SidecarRole = 'router_rescue' | 'trajectory_supervisor' | 'working_set_compactor' | 'semantic_faith_critic'

/** How a small model has done on trial. */
export interface PromotionCandidate {
  readonly role: SidecarRole
  /**
   * Passed through to the result and the report digest; no gate looks at it.
   */
  readonly candidateDigest: string
  readonly ssmStateBits: number
  /** Tasks that went well without it, and no longer do. */
  readonly retainedTaskRegressions: number
  readonly residentMemoryMiB: number
  readonly budgetMemoryMiB: number
  readonly taskMetricGainSigma: number
  /**
   * Counts as 1 when left out.
   */
  readonly schemaValidityRate?: number
  readonly candidateLogLoss: number
  readonly baselineLogLoss: number
  readonly confidentErrorRate: number
  readonly maxConfidentErrorRate: number
  readonly replayDeterminismRate: number
  readonly stepLatencyMs: number
  /**
   * Counts as 80 when left out.
   */
  readonly maxStepLatencyMs?: number
  readonly wallClockSpeedup: number
  readonly hasPostTrainedHead: boolean
  readonly fallbackPreserved: boolean
}

export type PromotionStatus =
  | 'ok'
  | 'shape'
  | 'narrow_ssm_state_refused'
  | 'base_model_chat_refused'
  | 'decision_gate_failed'
  | 'calibration_gate_failed'
  | 'determinism_gate_failed'
  | 'latency_or_memory_exceeded'

export interface PromotionResult {
  readonly promoted: boolean
  readonly status: PromotionStatus
  readonly role: SidecarRole
  readonly candidateDigest: string
  readonly reportDigest: string
  /**
   * Empty exactly when the status is ok.
   */
  readonly failedGates: readonly string[]
}

/** Whether a small model may act on its own judgement. */
export function evaluateSidecarPromotionGates(given: PromotionCandidate): PromotionResult {
  // The defaults are set before judging, so the digest also covers the limits that were really
  // applied.
  const candidate = {
    ...given,
    schemaValidityRate: given.schemaValidityRate ?? 1,
    maxStepLatencyMs: given.maxStepLatencyMs ?? 80,
  }
  const { status, failedGates } = judge(candidate)
  // JSON keeps the order of the keys, so adding, renaming or reordering fields changes the digest
  // even where the verdict stays the same.
  const reportDigest = createHash('sha256')
    .update(JSON.stringify({ ...candidate, status, failedGates }))
    .digest('hex')
  const { candidateDigest, role } = candidate
  return { promoted: status === 'ok', status, role, candidateDigest, reportDigest, failedGates }
}

function judge(candidate: Required<PromotionCandidate>): Pick<PromotionResult, 'status' | 'failedGates'> {
  // Shape comes first, because the later comparisons mean nothing for values such as NaN. This and
  // the next two refusals end the judgement with a single entry.
  if (!hasShape(candidate)) return { status: 'shape', failedGates: ['shape'] }
  if (candidate.ssmStateBits < fewestStateBits) {
    return { status: 'narrow_ssm_state_refused', failedGates: ['ssm_fp32_state'] }
  }
  if (!candidate.hasPostTrainedHead) return { status: 'base_model_chat_refused', failedGates: ['post_trained_head'] }
  // Every gate runs, so all failures are listed, while the status is that of the first one in the
  // table. A gain of 2 with a log loss of 0.3 against 0.2 gives decision_gate_failed and the names
  // decision-v1 and probability-v2.
  const failed = gates.filter(({ passes }) => !passes(candidate))
  return { status: failed[0]?.status ?? 'ok', failedGates: failed.map(({ name }) => name) }
}

/**
 * The order matters: it decides which status is reported when several gates fail.
 */
const gates: readonly {
  readonly name: string
  readonly status: PromotionStatus
  readonly passes: (candidate: Required<PromotionCandidate>) => boolean
}[] = [
  {
    name: 'decision-v1',
    status: 'decision_gate_failed',
    // The gain must be above 2, so exactly 2 fails, and a single regression fails whatever the
    // gain. A validity rate of exactly 0.98 is enough.
    passes: ({ retainedTaskRegressions, schemaValidityRate, taskMetricGainSigma }) =>
      taskMetricGainSigma > 2 && retainedTaskRegressions === 0 && schemaValidityRate >= 0.98,
  },
  {
    name: 'probability-v2',
    status: 'calibration_gate_failed',
    passes: ({ baselineLogLoss, candidateLogLoss, confidentErrorRate, maxConfidentErrorRate }) =>
      candidateLogLoss <= baselineLogLoss && confidentErrorRate <= maxConfidentErrorRate,
  },
  {
    name: 'ch234-determinism',
    status: 'determinism_gate_failed',
    // Only a rate of exactly 1 passes; 0.9999 doesn't.
    passes: ({ fallbackPreserved, replayDeterminismRate }) => replayDeterminismRate === 1 && fallbackPreserved,
  },
  {
    name: 'ch76-ch284-breakeven',
    status: 'latency_or_memory_exceeded',
    // Latency and memory may reach their limits, but a speedup of exactly 1 gains nothing and
    // fails.
    passes: ({ budgetMemoryMiB, maxStepLatencyMs, residentMemoryMiB, stepLatencyMs, wallClockSpeedup }) =>
      stepLatencyMs <= maxStepLatencyMs && wallClockSpeedup > 1 && residentMemoryMiB <= budgetMemoryMiB,
  },
]

/**
 * A comparison with NaN is false, so the plain bounds refuse it too. The explicit finite checks
 * also keep out Infinity, which would pass a lower bound.
 */
function hasShape(candidate: Required<PromotionCandidate>): boolean {
  const rates = [
    candidate.schemaValidityRate,
    candidate.confidentErrorRate,
    candidate.maxConfidentErrorRate,
    candidate.replayDeterminismRate,
  ]
  const positive = [candidate.stepLatencyMs, candidate.maxStepLatencyMs, candidate.wallClockSpeedup]
  return (
    candidate.ssmStateBits >= 1 &&
    candidate.retainedTaskRegressions >= 0 &&
    candidate.residentMemoryMiB >= 1 &&
    candidate.budgetMemoryMiB >= 1 &&
    Number.isFinite(candidate.taskMetricGainSigma) &&
    rates.every(isUnitProbability) &&
    [candidate.candidateLogLoss, candidate.baselineLogLoss].every((loss) => Number.isFinite(loss) && loss >= 0) &&
    positive.every((value) => Number.isFinite(value) && value > 0)
  )
}
