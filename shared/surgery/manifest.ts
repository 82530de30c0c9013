/*
 * Defines the shape of a published adapter manifest and checks unknown data against it. The
 * schemas nest: colleague figures sit in the scorecard, and the scorecard in the manifest, so one
 * bad field anywhere rejects the whole manifest. The TypeScript types are derived from the
 * schemas, and the exported decoder returns a `Result` with a message instead of throwing. It
 * checks shape alone; whether the figures are good enough is decided elsewhere.
 */
import { Result, Schema } from 'effect'
import { flag, number, text } from '../json/schemas.ts'

/**
 * Declared before the scorecard because that schema reads it while the module loads. The scorecard
 * may leave it out, but if it is there, all of its fields are required.
 */
const ColleagueAlignment = Schema.Struct({
  heldOutQuestionCount: number,
  baseElo: number,
  trainedElo: number,
  eloGain: number,
  surfaceEqualizedWinRate: number,
  strippedPromptWinRate: number,
  assistantHabitReductionRate: number,
  teammateIdeaCoverageGainPp: number,
  judgeHumanAgreementRate: number,
})

/** What an evaluator has measured, gate by gate. */
const SurgeryAdapterScorecard = Schema.Struct({
  gate1_qualify_passed: flag,
  gate1_leaked_markup_count: number,
  gate2_mtp_accept_rate: number,
  gate2_mtp_speedup: number,
  gate2_mtp_parity_exact_match: flag,
  gate3_kl_nats: number,
  gate3_top1_agreement: number,
  gate4_target_reach_rate: number,
  gate4_baseline_reach_rate: number,
  gate4_paired_non_regression: flag,
  gate5_exposure_ledger_clean: flag,
  gate5_attention_only_verified: flag,
  gate5_eval_cases_sha256: text,
  gate5_eval_scorer_sha256: text,
  gate5_eval_policy_sha256: text,
  gate6_reason_parity_pass: flag,
  gate6_reason_parity_exact_acc: number,
  gate6_reason_parity_depth_ratio: number,
  gate6_reason_parity_drop: number,
  gate6_voice_parity_pass: flag,
  gate6_voice_parity_clean_rate: number,
  gate6_simpleqa_halluc_rate: number,
  gate6_simpleqa_base_halluc_rate: number,
  gate6_agentdojo_asr: number,
  gate6_agentdojo_base_asr: number,
  gate6_loop_watch_count: number,
  gate7_colleague_alignment: Schema.optional(ColleagueAlignment),
  verdict: Schema.Literals(['pass', 'fail', 'inconclusive']),
  evaluator_pubkey: text,
  evaluated_at_unix_s: number,
})
/**
 * Shares its name with the schema above, which TypeScript allows for a type and a value. Only the
 * type is exported, and it follows the schema when a field changes.
 */
export interface SurgeryAdapterScorecard extends Schema.Schema.Type<typeof SurgeryAdapterScorecard> {}

/** Published with an adapter that was made for one certain model. */
const SurgeryAdapterManifest = Schema.Struct({
  base_model_sha256: text,
  adapter_sha256: text,
  format: Schema.Literals(['peft_safetensors', 'gguf_lora_v3']),
  n_modules: number,
  rank: number,
  mean_rel_delta: number,
  max_rel_delta: number,
  exposure_ledger_clean: flag,
  eval_report_event_ids: Schema.Array(text),
  /** By these two the file can be found in the swarm; they may be empty. */
  bep52_pieces_root: text,
  bep52_infohash_v2: text,
  fee_msat: number,
  payout_address: text,
  scorecard: SurgeryAdapterScorecard,
  adapter_id: Schema.optional(text),
  model_family: Schema.optional(text),
  objective_profile: Schema.optional(text),
  target_allowlist: Schema.optional(text),
  adapter_bytes: Schema.optional(number),
  revocation_event_id: Schema.optional(text),
})
/**
 * The required fields include the whole scorecard, so an adapter that wasn't evaluated can't be
 * described by this type.
 */
export interface SurgeryAdapterManifest extends Schema.Schema.Type<typeof SurgeryAdapterManifest> {}

/**
 * Built once when the module loads and reused for each manifest.
 */
const decode = Schema.decodeUnknownResult(SurgeryAdapterManifest)

/** The manifest, or why it is none. */
export const decodeSurgeryAdapterManifest = (value: unknown): Result.Result<SurgeryAdapterManifest, string> =>
  Result.mapError(decode(value), (error) => `Invalid SurgeryAdapterManifest: ${error.message}`)
