/*
 * Decodes plain objects with the decision schemas and expects to get equal values back. Each
 * counterexample changes a single field of an object that was just accepted, so the refusal can
 * only come from that field.
 */
import { Schema } from 'effect'
import { expect, test } from 'vitest'
import { DecisionBundle, DecisionObservation, OptimizedDecisionSettings } from './decisions.ts'

const pinned = { modelIdentity: 'judge-1', questionSetDigest: 'ab' }
/**
 * The numbers agree with each other: 20 true positives and 14 true negatives make 34 correct of
 * 40, which is the score of 0.85 below. The schema checks only that they are numbers.
 */
const tally = { examples: 40, correct: 34, truePositive: 20, falsePositive: 2, falseNegative: 4, trueNegative: 14 }
/**
 * Lacks precisionWilson on purpose: the settings below add it once as null and once as a pair, so
 * both forms are read.
 */
const scored = { score: 0.85, interval: [0.7, 0.93], tally, precision: 0.9, recall: null, recallWilson: null }

test('tuned settings are read with how they were found, and not without', () => {
  const threshold = { threshold: 0.92 }
  const step = {
    setting: 'urgent',
    coordinate: { name: 'urgent', spec: { kind: 'threshold' } },
    before: {},
    proposed: threshold,
    candidates: 9,
    trainBefore: 0.8,
    trainAfter: 0.86,
    heldOut: { folds: 1, before: 0.8, after: 0.85, passed: true, perFold: [] },
    accepted: true,
    why: 'Better on what it was not tuned with',
  }
  const steps = { acceptedSteps: 1, totalSteps: 1, steps: [step] }
  const scores = { trainBefore: 0.8, trainAfter: 0.86, cvBefore: 0.8, cvAfter: 0.85 }
  const settings = {
    schema: 'vantrel.decision.settings.v1',
    version: 1,
    ...pinned,
    datasetRev: 'r1',
    optimizer: 'reanchor_coord_cv.v1',
    metric: 'f1',
    settings: { urgent: threshold },
    cvSummary: { folds: 5, groups: 8, examples: 40, ...scores, ...steps },
    bootstrapCi: {
      examples: 40,
      tasks: 8,
      resamples: 1000,
      seed: 7,
      before: { ...scored, precisionWilson: null },
      after: { ...scored, precisionWilson: [0.7, 0.97] },
      difference: 0.05,
      differenceInterval: [0.01, 0.09],
    },
    artifactDigest: 'cd',
  }
  const read = Schema.decodeUnknownSync(OptimizedDecisionSettings)
  expect(read(settings)).toEqual(settings)
  // The message has to name the field, so an error about another one would not pass.
  expect(() => read({ ...settings, optimizer: 'by hand' })).toThrow('optimizer')
})

test('a decision is read with its answer, and a bundle with its questions', () => {
  const answer = { kind: 'choice', choice: 'heron', probabilities: { heron: 0.7, crane: 0.3 } }
  const observation = {
    ...pinned,
    rawProbs: answer.probabilities,
    threshold: 0.5,
    outcome: 'heron',
    groupId: 'g',
    answer,
  }
  expect(Schema.decodeUnknownSync(DecisionObservation)(observation)).toEqual(observation)
  const question = { id: 'bird', kind: 'choice', instructions: 'Which bird?', options: ['heron', 'crane'] }
  // Leaves out settings, which a bundle may do.
  const bundle = { schema: 'vantrel.decision.settings.v1', version: 1, questions: [question] }
  expect(Schema.decodeUnknownSync(DecisionBundle)(bundle)).toEqual(bundle)
  // This decoder returns None for input that doesn't fit, where the one above would throw.
  expect(Schema.decodeUnknownOption(DecisionBundle)({ ...bundle, version: 2 })).toMatchObject({ _tag: 'None' })
})
