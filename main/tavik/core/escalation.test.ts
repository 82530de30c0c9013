/*
 * Pins down when a task leaves the local model, what an attempt is reckoned to cost, when a
 * calibration map is refused and how decision settings are checked. The table runs whole requests
 * through evaluateTwoGateEscalation; the later tests call the loss, calibration and settings
 * functions directly. They share one two-bin map and one loss spec and vary them by spreading, so
 * changing a shared figure can move the expected results in several places.
 */
import { expect, test } from 'vitest'
import { applyCalibrationMap } from './calibration.ts'
import { buildDecisionBundle, decisionQuestions, resolveDecisionThreshold } from './decision-settings.ts'
import type { CalibrationMap, DecisionQuestion } from './decisions.ts'
import { classifyTwoGateEscalation, evaluateTwoGateEscalation, expectedLossCents } from './escalation.ts'

/**
 * Raw values below 0.5 become 0.2 and the rest 0.9, so calibrating can turn an unsure 0.5 into a
 * sure one.
 */
const map: CalibrationMap = {
  schema: 'vantrel.decision.calibration.v1',
  version: 1,
  modelIdentity: 'm',
  questionSetDigest: 'q',
  binEdges: [0, 0.5, 1],
  binValues: [0.2, 0.9],
  sampleCount: 20,
  eceBefore: 0,
  eceAfter: 0,
  brierBefore: 0,
  brierAfter: 0,
}
const pinned = { map, modelIdentity: 'm', questionSetDigest: 'q' }
const losses = { expectedLossLocal: 10, expectedLossCloud: 5 }
const spec = { computeCents: 2.9, lambdaTimeBps: 3, tAgentSec: 10, passBps: 9000, fallbackCents: 5 }

// Each row gives the changes to a request, then the decision, trigger and reason. 200_000 tokens
// are not yet too many, and 200_001 give pre_turn even with three failed cycles, since that
// trigger is tested first. 0.77995 lies on a rounding edge and counts as 7800 ten thousandths. In
// the last row the local pass rate comes from the confidence: 0.4 makes 4000, so local costs 50030
// against 25030 for the cloud.
test.each([
  [{}, 'stay_local', 'none', 'stay_local_default'],
  [{ delegateConnected: false, explicitUserTag: true }, 'stay_local', 'none', 'delegate_not_connected'],
  [{ initialTokens: 200_000 }, 'stay_local', 'none', 'stay_local_default'],
  [{ initialTokens: 200_001, unchangedFailCycles: 3 }, 'allow', 'pre_turn', 'two_gate_pre_turn_escalation'],
  [{ consecutiveThinkCaps: 2, madeEdit: true }, 'stay_local', 'none', 'stay_local_default'],
  [
    { consecutiveThinkCaps: 2, taintState: 'tainted' },
    'ask_taint',
    'progress_stall',
    'two_gate_progress_stall_escalation',
  ],
  [{ localConfidenceProb: 0.77995, ...losses }, 'stay_local', 'none', 'local_confidence_sufficient'],
  [{ localConfidenceProb: 0.5 }, 'stay_local', 'none', 'invalid_cascade_inputs'],
  [
    { localConfidenceProb: 0.5, ...losses, expectedLossCloud: 10 },
    'stay_local',
    'none',
    'cloud_not_cheaper_than_local',
  ],
  [{ localConfidenceProb: 0.5, ...losses }, 'allow', 'confidence_cascade', 'confidence_cascade_escalate'],
  [
    { localConfidenceProb: 0.5, ...losses, mode: 'in_place' },
    ...['ask_taint', 'confidence_cascade', 'confidence_cascade_escalate_requires_approval'],
  ],
  [{ localConfidenceProb: 0.5, ...losses, calibration: pinned }, 'stay_local', 'none', 'local_confidence_sufficient'],
  [
    { localConfidenceProb: 0.5, ...losses, calibration: { ...pinned, modelIdentity: 'other' } },
    ...['stay_local', 'none', 'calibration_refused:identity_mismatch'],
  ],
  [
    { localConfidenceProb: 0.4, localLossSpec: { ...spec, passBps: undefined }, cloudLossSpec: spec },
    ...['allow', 'confidence_cascade', 'confidence_cascade_escalate'],
  ],
] as const)('%j', (run, decision, trigger, reason) => {
  // The row is spread last so that it can disconnect the delegate.
  expect(evaluateTwoGateEscalation({ delegateConnected: true, ...run })).toMatchObject({ decision, trigger, reason })
})

test('a failure costs as much as it is likely', () => {
  // Cents lose their fraction, so 2.9 counts as 2; failing in 1000 of 10000 cases at 5 cents adds
  // 5000.
  expect(expectedLossCents(spec)).toBe(2 * 10_000 + 30 + 5000)
  expect(expectedLossCents({ ...spec, passBps: 10_001 })).toBe(-1)
  const run = {
    explicitUserTag: true,
    initialTokens: 0,
    consecutiveThinkCaps: 0,
    madeEdit: false,
    unchangedFailCycles: 0,
  }
  expect(classifyTwoGateEscalation({ ...run, delegateConnected: true, taintState: 'tainted' })).toBe('ask_taint')
})

test('a calibration holds for its own model and questions', () => {
  const apply = (changes: Partial<CalibrationMap>, rawProbability = 1) =>
    applyCalibrationMap({ ...map, ...changes }, { ...pinned, rawProbability, minSamples: 5 })
  expect(apply({})).toMatchObject({ binIndex: 1, calibratedProbs: { true: 0.9, false: expect.closeTo(0.1) } })
  // An inner edge belongs to the bin above it.
  expect([0, 0.4999, 0.5].map((p) => apply({}, p))).toMatchObject([{ binIndex: 0 }, { binIndex: 0 }, { binIndex: 1 }])
  expect(apply({ questionSetDigest: ' ' })).toMatchObject({ reason: 'digest_mismatch' })
  // 20 samples pass and 19 don't, although the call asks for only 5.
  expect(apply({ sampleCount: 19 })).toMatchObject({ reason: 'insufficient_samples' })
  expect(apply({ binEdges: [0, 0.5, 0.5, 1] })).toMatchObject({ reason: 'invalid_bins' })
  expect(apply({}, Number.NaN)).toMatchObject({ reason: 'invalid_probability' })
})

test('settings are found by name, and only make sense for their kind of question', () => {
  expect(resolveDecisionThreshold('fastpath.r2.min_confidence', { 'fastpath.r2.min_confidence': {} })).toBe(0.92)
  expect(resolveDecisionThreshold('router.fallback', { 'router.fallback': 0.4 })).toBe(0.4)
  // A name that plain objects inherit must not pass for a setting.
  expect(() => resolveDecisionThreshold('constructor')).toThrow('Unknown decision setting "constructor"')
  expect(() => resolveDecisionThreshold('router.fallback', { 'router.fallback': 2 })).toThrow('must be in [0, 1]')

  const score: DecisionQuestion = { id: 's', kind: 'score', instructions: 'How good?', levels: [0, 1, 2, 3] }
  const choice: DecisionQuestion = { id: 'c', kind: 'choice', instructions: 'Which?', options: ['a', 'b'] }
  const bundle = (settings: object) => () =>
    buildDecisionBundle({ questions: [score, choice], settings: { ...settings } })
  // Four levels need three cuts between them.
  expect(bundle({ s: { cuts: [0.3, 0.6] } })).toThrow('cuts count (2) does not match score levels (4)')
  expect(bundle({ s: { cuts: [0.5, 0.5, 0.6] } })).toThrow('cuts must be strictly ascending')
  expect(bundle({ s: { threshold: 0.5 } })).toThrow('a threshold applies only to a bool question')
  expect(bundle({ c: { weights: { a: 0.05 } } })).toThrow('a weight must be finite in [0.0625, 16]')
  expect(bundle({ c: { weights: { z: 1 } } })).toThrow('unknown choice option "z"')
  // Settings for a question outside the bundle are checked too.
  expect(bundle({ other: { threshold: 2 } })).toThrow('Invalid standalone decision settings for "other"')

  // A question's own decision moves into the settings and leaves the question, so tuning keeps the
  // digest, while reordering the questions changes it.
  const tuned = buildDecisionBundle({ questions: [{ ...score, decision: { cuts: [1, 2, 3] } }, choice] })
  expect(tuned.settings).toEqual({ s: { cuts: [1, 2, 3] } })
  expect(tuned.questions).toEqual([score, choice])
  expect(tuned.questionSetDigest).toBe(bundle({})().questionSetDigest)
  expect(buildDecisionBundle({ questions: [choice, score] }).questionSetDigest).not.toBe(tuned.questionSetDigest)
  const ofProgram = buildDecisionBundle({ questions: decisionQuestions })
  expect(ofProgram.settings).toEqual({ 'fastpath.r2.min_confidence': { threshold: 0.92 } })
})
