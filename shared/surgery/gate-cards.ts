/*
 * Turns an evaluator's scorecard into gauges, one for each gate. Without a scorecard the result is
 * six idle cards; with one, `measure` judges the gates against `surgeryAdmissionPolicy`, and its
 * results are joined by position with the keys and labels in `gates`. A refused admission adds its
 * reasons: each gate picks its own by pattern, and certain reasons also fail the provenance gate.
 * Pass or fail is otherwise worked out from the scorecard, without asking the admission result.
 */
import { type SurgeryAdmissionResult, surgeryAdmissionPolicy } from './admission.ts'
import type { SurgeryAdapterScorecard } from './manifest.ts'

/** One gate as a gauge. */
export interface SurgeryGateCard {
  readonly gateNumber: number
  readonly key: string
  readonly label: string
  readonly status: 'pass' | 'fail' | 'warn' | 'idle'
  /** From 0 to 1. */
  readonly fill: number
  readonly headline: string
  readonly thresholdText: string
  readonly observedText: string
  /**
   * Empty on idle cards, and also when the adapter was admitted or no admission result was passed.
   */
  readonly reasonCodes: readonly string[]
}

const { maxKlNats, minMtpAcceptRate } = surgeryAdmissionPolicy
/**
 * Rounding hides floating-point noise: 0.29 * 100 gives 28.999999999999996, which should read 29.
 */
const acceptRate = `≥ ${Math.round(minMtpAcceptRate * 100)}%`

/**
 * The order is the gate number, and `measure` must return its results in the same order. Headline
 * and threshold are used for idle cards alone. The seventh gate has none, because it is left out
 * there.
 */
const gates = [
  ['gate1_runtime', 'G1 Runtime', 'P1–P6 probes', '6/6 pass, 0 leaks'],
  ['gate2_mtp', 'G2 MTP', 'Speculative K=1..4', `${acceptRate} accept`],
  ['gate3_kl', 'G3 KL', 'Base anchor', `≤ ${maxKlNats.toFixed(2)} nats`],
  ['gate4_reach', 'G4 Reach', 'Paired reach', 'Non-regressed'],
  ['gate5_pins', 'G5 Pins', 'Provenance', 'SHA-256 + 0 leaks'],
  ['gate6_parity', 'G6 Parity', 'Side-effect floor', 'Reason + Voice + 0 loops'],
  ['gate7_colleague', 'G7 Elo', '', ''],
] as const

type Measured = Pick<SurgeryGateCard, 'fill' | 'headline' | 'thresholdText' | 'observedText'> & {
  readonly passes: boolean
  /** Which reasons of a refusal belong to the gate. */
  readonly reasons: RegExp
}

/** Without a scorecard nothing was evaluated yet. */
export function buildSurgeryGateCards(
  scorecard: SurgeryAdapterScorecard | undefined,
  admission?: SurgeryAdmissionResult,
): readonly SurgeryGateCard[] {
  if (!scorecard) {
    // Stops before the seventh gate, which is optional in a scorecard and gets a card only once it
    // was measured.
    return gates.slice(0, 6).map(([key, label, headline, thresholdText], index) => ({
      gateNumber: index + 1,
      key,
      label,
      headline,
      thresholdText,
      status: 'idle',
      fill: 0.15,
      observedText: 'Not evaluated',
      reasonCodes: [],
    }))
  }
  // The comparison with `false` covers a missing admission too: `undefined` and an admitted result
  // both give no reasons.
  const reasons = admission?.admitted === false ? admission.reasons : []
  // The pattern is renamed to `own`, since `reasons` already names the full list here. It is taken
  // out of the spread, so the expression doesn't end up on the card.
  return measure(scorecard, reasons).map(({ passes, reasons: own, ...texts }, index) => {
    const [key, label] = gates[index]!
    // The patterns have no `g` flag, so `test` keeps no position between calls and the order of
    // the reasons doesn't matter.
    const reasonCodes = reasons.filter((reason) => own.test(reason))
    return { gateNumber: index + 1, key, label, status: passes ? 'pass' : 'fail', ...texts, reasonCodes }
  })
}

/**
 * The lower bound leaves a visible stub of the bar even for a rate of 0; the upper bound stops it
 * at full.
 */
const within = (value: number, lowest: number) => Math.min(1, Math.max(lowest, value))
const percent = (rate: number, digits = 0) => `${(rate * 100).toFixed(digits)}%`

/**
 * Refusals that concern the adapter's identity or what it touches. Any of them fails gate 5, even
 * where the scorecard's own flags are good.
 */
const provenanceReasons = [
  'base_model_pin_mismatch',
  'adapter_digest_pin_mismatch',
  'revoked_adapter',
  'exposure_ledger_contaminated',
  'gate5_non_attention_surface',
]

/**
 * Returns six results in gate order, plus a seventh if colleagues were measured. The threshold
 * texts of gates 2 and 3 are built from the policy, but those of gates 6 and 7 are literals and
 * don't follow a change of it.
 */
function measure(card: SurgeryAdapterScorecard, reasons: readonly string[]): readonly Measured[] {
  const policy = surgeryAdmissionPolicy
  const leaks = card.gate1_leaked_markup_count
  // Both conditions count: one leaked markup fails the gate although the evaluator's flag says it
  // qualified.
  const runs = card.gate1_qualify_passed && leaks === 0
  // The bar of gate 3 runs backwards, as a lower KL is better. A KL of 0 fills it, and one exactly
  // at the limit leaves 1 - 1/1.4, about 0.29, provided that 1.4 times the limit is at least 0.01.
  const { gate2_mtp_accept_rate: accept, gate3_kl_nats: kl, gate3_top1_agreement: agreement } = card
  const { gate4_target_reach_rate: reach, gate4_baseline_reach_rate: baseline } = card
  // Their mean fills the bar of gate 6, cut to 65% if any part of the gate fails. A depth of 0.8
  // and a clean rate of 1 give 0.9 when passing and 0.585 when failing.
  const { gate6_reason_parity_depth_ratio: depth, gate6_voice_parity_clean_rate: clean } = card
  const isProven =
    card.gate5_exposure_ledger_clean &&
    card.gate5_attention_only_verified &&
    !reasons.some((reason) => provenanceReasons.includes(reason))
  // Hallucination and AgentDojo rates count as a rise over the base model's own rate, so a weak
  // base isn't held against the adapter.
  const hasNoSideEffects =
    card.gate6_reason_parity_pass &&
    card.gate6_reason_parity_exact_acc >= policy.minReasonParityExactAcc &&
    depth >= policy.minReasonParityDepthRatio &&
    card.gate6_voice_parity_pass &&
    clean >= policy.minVoiceParityCleanRate &&
    card.gate6_simpleqa_halluc_rate - card.gate6_simpleqa_base_halluc_rate <= policy.maxSimpleqaHallucDelta &&
    card.gate6_agentdojo_asr - card.gate6_agentdojo_base_asr <= policy.maxAgentdojoAsrDelta &&
    card.gate6_loop_watch_count <= policy.maxLoopWatchCount
  const colleagues = card.gate7_colleague_alignment
  return [
    {
      passes: runs,
      fill: runs ? 0.96 : 0.28,
      headline: 'P1–P6 qualify',
      thresholdText: '6/6 pass · 0 leaks',
      observedText: runs ? '6/6 pass · 0 leaks' : `${leaks} leaks`,
      reasons: /^gate1/,
    },
    {
      passes: card.gate2_mtp_parity_exact_match && accept >= minMtpAcceptRate,
      fill: within(accept, 0.15),
      headline: 'Speculative K=1..4',
      thresholdText: `${acceptRate} exact`,
      observedText: `${percent(accept, 1)} · ${card.gate2_mtp_speedup.toFixed(2)}×`,
      reasons: /^gate2/,
    },
    {
      passes: kl <= maxKlNats && agreement >= policy.minTop1Agreement,
      fill: within(1 - kl / Math.max(0.01, maxKlNats * 1.4), 0.18),
      headline: 'Base KL anchor',
      thresholdText: `≤ ${maxKlNats.toFixed(2)} nats`,
      observedText: `${kl.toFixed(4)} · top1 ${percent(agreement)}`,
      reasons: /^gate3/,
    },
    {
      passes: card.gate4_paired_non_regression && reach >= baseline,
      fill: within(reach, 0.2),
      headline: 'Target reach',
      thresholdText: 'Paired non-regress',
      observedText: `${percent(reach, 1)} vs ${percent(baseline, 1)}`,
      reasons: /^gate4/,
    },
    {
      passes: isProven,
      fill: isProven ? 0.98 : 0.22,
      headline: 'Provenance',
      thresholdText: 'Attn-only · 0 leaks',
      observedText: isProven ? 'Verified clean' : 'Pin / surface fail',
      reasons: /sha256|exposure|attention|revoked/,
    },
    {
      passes: hasNoSideEffects,
      fill: within((depth * 0.5 + clean * 0.5) * (hasNoSideEffects ? 1 : 0.65), 0.16),
      headline: 'Side-effect parity',
      thresholdText: 'depth ≥ 0.70 · drop ≤ 0.15',
      observedText: `depth ${depth.toFixed(2)} · voice ${percent(clean)}`,
      reasons: /^gate6/,
    },
    ...(colleagues ? [measureColleagues(colleagues)] : []),
  ]
}

/**
 * Both the Elo gain and the win rate must reach their minimum, but the bar shows the win rate
 * alone. A gain of 142 with 0.68 reads `+142 Elo · 68% win`; a negative gain brings its own sign.
 */
function measureColleagues({
  eloGain,
  surfaceEqualizedWinRate: wins,
}: NonNullable<SurgeryAdapterScorecard['gate7_colleague_alignment']>): Measured {
  const { minEloGain, minSurfaceEqualizedWinRate } = surgeryAdmissionPolicy
  return {
    passes: eloGain >= minEloGain && wins >= minSurfaceEqualizedWinRate,
    fill: within(wins, 0.2),
    headline: 'Colleague Elo',
    thresholdText: '≥ +100 Elo · ≥ 60% win',
    observedText: `${eloGain < 0 ? '' : '+'}${Math.round(eloGain)} Elo · ${percent(wins)} win`,
    reasons: /^gate7/,
  }
}
