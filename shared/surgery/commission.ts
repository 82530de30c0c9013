/*
 * Turns a request for a training run into the spec a trainer would work from. The caller's limits
 * are forced into fixed ranges, while the evaluation digests and the reviewer key come from
 * `referencePins`, so the request has no say in how its adapter is judged. The clock is passed in,
 * so the same input and time give the same spec.
 */
import { boundedIpoProfile } from './admission.ts'
import { type SurgeryModelFamily, surgeryFamilies } from './families.ts'
import { referencePins } from './reference-pins.ts'

/** What somebody who trains an adapter would have to know. */
export interface SurgeryCommissionSpec {
  readonly job_id: string
  readonly base_model_sha256: string
  readonly model_family: SurgeryModelFamily
  readonly objective_profile: string
  readonly target_allowlist: string
  readonly var_keep: number
  readonly max_rank: number
  readonly max_rel_delta: number
  readonly max_kl_nats: number
  readonly rubric_sha256: string
  readonly eval_suite_sha256s: readonly string[]
  readonly reviewer_pubkeys: readonly string[]
  readonly price_msat: number
  readonly deadline_unix_s: number
}

/** A run that was asked for. It's only written down: nobody trains it or takes money for it yet. */
export interface SurgeryCommissionedJob {
  readonly jobId: string
  readonly modelFamily: SurgeryModelFamily
  readonly objectiveProfile: string
  readonly usdCapCents: number
  readonly varKeep: number
  readonly maxRank: number
  readonly maxKlNats: number
  readonly status: 'queued' | 'running' | 'completed'
  readonly createdAtMs: number
}

export interface SurgeryCommissionInput {
  readonly modelFamily: SurgeryModelFamily
  readonly objectiveProfile: string
  readonly baseModelSha256: string
  readonly varKeep: number
  readonly maxRank: number
  readonly maxKlNats: number
  readonly usdCapCents: number
}

/**
 * In seconds, because the deadline is Unix seconds while `nowMs` is milliseconds and gets divided
 * by 1000 first.
 */
const DAY_S = 86_400

/**
 * A `maxRank` of 0 or NaN is falsy and takes the family's default before rounding and clamping: 0
 * becomes 32, but 1 becomes 4 and 100 becomes 64. A blank profile falls back to
 * `boundedIpoProfile`. The job id ends in the time in base 36, so two calls for one family within
 * the same millisecond share an id.
 */
export function buildSurgeryCommissionSpec(input: SurgeryCommissionInput, nowMs: number): SurgeryCommissionSpec {
  const { baseModelSha256, maxKlNats, maxRank, modelFamily, objectiveProfile, usdCapCents, varKeep } = input
  const { evalCases, evalPolicy, evalScorer, evaluator } = referencePins
  return {
    job_id: `surg_${modelFamily}_${nowMs.toString(36)}`,
    base_model_sha256: baseModelSha256.toLowerCase(),
    model_family: modelFamily,
    objective_profile: objectiveProfile.trim() || boundedIpoProfile,
    target_allowlist: 'attention-no-gate',
    var_keep: within(varKeep, 0.5, 0.99),
    max_rank: within(Math.round(maxRank || surgeryFamilies[modelFamily].defaultRank), 4, 64),
    max_rel_delta: 0.05,
    max_kl_nats: within(maxKlNats, 0.01, 0.15),
    rubric_sha256: evalCases,
    eval_suite_sha256s: [evalCases, evalScorer, evalPolicy],
    reviewer_pubkeys: [evaluator],
    price_msat: Math.max(0, Math.round(usdCapCents * 1000)),
    deadline_unix_s: Math.floor(nowMs / 1000) + DAY_S,
  }
}

const within = (value: number, lowest: number, highest: number) => Math.min(highest, Math.max(lowest, value))
