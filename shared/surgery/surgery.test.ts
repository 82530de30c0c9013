/*
 * Tests how an adapter manifest is admitted or refused, how the studio's snapshot shows an arm,
 * and how an order becomes a commission spec. The admission tests share one manifest that passes,
 * `sound`, and send changed copies of it through `admit`. The order test hands in a fixed time, so
 * its job id and deadline are the same on each run.
 */
import { Result } from 'effect'
import { expect, test } from 'vitest'
import { admitSurgeryAdapterManifest, colleagueProfile } from './admission.ts'
import { buildSurgeryAdapterManifest, buildSurgeryArms } from './arms.ts'
import { buildSurgeryCommissionSpec } from './commission.ts'
import { decodeSurgeryAdapterManifest, type SurgeryAdapterManifest, type SurgeryAdapterScorecard } from './manifest.ts'
import { referencePins } from './reference-pins.ts'
import { buildReferenceSurgerySnapshot } from './snapshot.ts'

const basePin = referencePins.baseModel
/**
 * This has to pass as it stands, or the rows of `notAdmitted` would give more than their one
 * reason.
 */
const sound = buildSurgeryAdapterManifest(
  buildSurgeryArms({
    family: 'qwen4',
    basePin,
    activeLoraPath: null,
    activeScorecard: null,
    protectEditedPreview: true,
  })[2],
  basePin,
  'qwen4',
)
const colleagues = {
  heldOutQuestionCount: 100,
  baseElo: 1000,
  trainedElo: 1150,
  eloGain: 150,
  surfaceEqualizedWinRate: 0.6,
  strippedPromptWinRate: 0.55,
  assistantHabitReductionRate: 0.4,
  teammateIdeaCoverageGainPp: 5,
  judgeHumanAgreementRate: 0.7,
}

/**
 * The scorecard is merged on its own, so changing one figure keeps the others; a `scorecard`
 * inside `change` would be overwritten. The expected pin goes in upper case, so admission has to
 * ignore case.
 */
function admit(change: Partial<SurgeryAdapterManifest>, scorecard: Partial<SurgeryAdapterScorecard> = {}) {
  const manifest = { ...sound, ...change, scorecard: { ...sound.scorecard, ...scorecard } }
  return admitSurgeryAdapterManifest({ manifest, expectedBaseModelSha256: basePin.toUpperCase() })
}

test('an adapter that reached all goals is admitted, at the very limits too', () => {
  // Rank 64 passes here while 65 is refused below, so the bound is inclusive. The digest's leading
  // blank must do no harm.
  const limits = { rank: 64, max_rel_delta: 0.15, bep52_pieces_root: ` ${referencePins.evalCases}` }
  const admission = admit(limits, { gate7_colleague_alignment: colleagues })
  expect(admission).toMatchObject({ admitted: true, scorecardSummary: { gate7: { passed: true }, rank: 64 } })
  expect(admission).not.toHaveProperty('scorecardSummary.bep52PiecesRoot')
  expect(Result.isSuccess(decodeSurgeryAdapterManifest(JSON.parse(JSON.stringify(sound))))).toBe(true)
  expect(decodeSurgeryAdapterManifest({ rank: 'high' })).toMatchObject({
    failure: expect.stringMatching(/^Invalid SurgeryAdapterManifest: ./),
  })
})

/**
 * `toMatchObject` compares the length of arrays too, so a row must give exactly one reason, even
 * where two fields are bad at once, as with both digests. The Elo row claims a gain of 150 while
 * its ratings lie 1151.5 - 1000 = 151.5 apart.
 */
const notAdmitted: readonly [string, Partial<SurgeryAdapterManifest>, Partial<SurgeryAdapterScorecard>][] = [
  ['identical_base_and_adapter_sha256', { adapter_sha256: basePin.toUpperCase() }, {}],
  ['invalid_adapter_sha256', { adapter_sha256: '0'.repeat(64) }, {}],
  ['base_model_pin_mismatch', { base_model_sha256: referencePins.evalCases }, {}],
  ['revoked_adapter', { revocation_event_id: ' x ' }, {}],
  ['rank_exceeded', { rank: 65 }, {}],
  ['rel_delta_exceeded', { max_rel_delta: sound.mean_rel_delta / 2 }, {}],
  ['invalid_bep52_digest', { bep52_pieces_root: 'x', bep52_infohash_v2: 'y' }, {}],
  ['exposure_ledger_contaminated', { exposure_ledger_clean: false }, { gate5_exposure_ledger_clean: false }],
  ['missing_eval_report_events', { eval_report_event_ids: [] }, {}],
  ['gate2_mtp_failed', {}, { gate2_mtp_accept_rate: Number.NaN }],
  ['gate6_simpleqa_regression', {}, { gate6_simpleqa_halluc_rate: 0.2 }],
  ['gate6_loop_watch_triggered', {}, { gate6_loop_watch_count: 1 }],
  ['gate7_missing_metrics', { objective_profile: colleagueProfile }, {}],
  ['gate7_invalid_elo', {}, { gate7_colleague_alignment: { ...colleagues, trainedElo: 1151.5 } }],
  [
    'gate7_idea_coverage_gain_low',
    {},
    { gate7_colleague_alignment: { ...colleagues, teammateIdeaCoverageGainPp: 101 } },
  ],
]
// `test.for` hands over the row as one array, where `test.each` would spread it.
test.for(notAdmitted)('%s', ([reason, manifest, scorecard]) => {
  expect(admit(manifest, scorecard)).toMatchObject({ admitted: false, reasons: [reason] })
})

test('the studio compares the arms by their figures', () => {
  const { gates, layers, ...snapshot } = buildReferenceSurgerySnapshot()
  expect(snapshot).toMatchObject({ selectedArmId: 'arm3_quorlix', admissionPassed: true, frozenTensorCount: 782 })
  expect(gates.map(({ status }) => status)).toEqual(Array(6).fill('pass'))
  expect(layers).toHaveLength(41)
  expect(layers[0]!.modules).toMatchObject([
    { relFrobeniusDelta: 0.00394, l2Norm: 0.0449 },
    { relFrobeniusDelta: 0.0046, l2Norm: 0.0524 },
  ])
  expect(layers[3]!.meanRelDelta).toBe(0.00617)
  expect(layers[23]!.maxRelDelta).toBe(0.0218)

  const corvane = buildReferenceSurgerySnapshot({ activeLoraPath: '/x/Corvane.gguf' })
  // Gates are picked by place, the third, fourth and sixth, so their order matters here.
  const [, , kl, reach, , parity] = corvane.gates
  expect(kl).toMatchObject({
    status: 'fail',
    observedText: '0.1127 · top1 81%',
    reasonCodes: ['gate3_kl_exceeded', 'gate3_top1_low'],
    fill: expect.closeTo(0.195, 4),
  })
  expect(reach).toMatchObject({ fill: 0.975, observedText: '97.5% vs 87.5%', reasonCodes: ['gate4_paired_regression'] })
  expect(parity).toMatchObject({ fill: expect.closeTo(0.5356325, 7), observedText: 'depth 0.65 · voice 100%' })
  expect(corvane.pipeline.stages[4]).toMatchObject({ status: 'failed', metric: 'Gate 6 fail' })

  // This arm edits nothing, so its adapted probabilities must equal the base ones.
  const base = buildReferenceSurgerySnapshot({ selectedArmId: 'arm1_base' })
  expect(base).toMatchObject({ admissionPassed: true, admissionReasons: [], editedTensorCount: 0 })
  expect(base.layers.some(({ edited }) => edited)).toBe(false)
  expect(base.projection.topKAdaptedProbs).toEqual(base.projection.topKBaseProbs)
})

test('an order keeps within what can be trained', () => {
  const order = {
    modelFamily: 'gemma4',
    objectiveProfile: ' ',
    baseModelSha256: 'A'.repeat(64),
    usdCapCents: 1500,
  } as const
  // All three limits are too high and come back lowered: 2 to 0.99, 100 to 64, 1 to 0.15. The
  // deadline is 86,400 seconds, one day, after the given time, and each of the 1500 cents becomes
  // 1000 msat.
  const spec = (more: object) =>
    buildSurgeryCommissionSpec({ ...order, varKeep: 2, maxRank: 100, maxKlNats: 1, ...more }, 1_700_000_000_000)
  expect(spec({})).toMatchObject({
    job_id: 'surg_gemma4_loyw3v28',
    deadline_unix_s: 1_700_086_400,
    price_msat: 1_500_000,
    var_keep: 0.99,
    max_rank: 64,
    max_kl_nats: 0.15,
    base_model_sha256: 'a'.repeat(64),
  })
  // Zero isn't raised to the smallest rank but replaced by 32.
  expect(spec({ maxRank: 0 }).max_rank).toBe(32)
})
