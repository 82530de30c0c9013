import { Data, Schema } from 'effect'
import { flag, number, text, texts } from '#shared/json/schemas.ts'

/** What is decided by a model's probabilities: the questions, how their answers are read, and how that was tuned. */

const numbers = Schema.Array(number)
const pair = Schema.Tuple([number, number])
const byName = Schema.Record(text, number)

/** For one kind of question each; without any of them it counts as absent. */
export const DecisionOverride = Schema.Struct({
  /** For `bool`. */
  threshold: Schema.optional(number),
  /** For `score`: boundaries between its levels. */
  cuts: Schema.optional(numbers),
  /** For `choice`: by option. */
  weights: Schema.optional(byName),
})
export interface DecisionOverride extends Schema.Schema.Type<typeof DecisionOverride> {}

export const DecisionQuestion = Schema.Struct({
  id: text,
  kind: Schema.Literals(['bool', 'choice', 'score']),
  instructions: text,
  /** What the model that judges gets to see. */
  inputFields: Schema.optional(texts),
  options: Schema.optional(texts),
  levels: Schema.optional(numbers),
  /** A label for each level. */
  criteria: Schema.optional(texts),
  decision: Schema.optional(DecisionOverride),
})
export interface DecisionQuestion extends Schema.Schema.Type<typeof DecisionQuestion> {}

/** By question, or by the name of a setting. They count more than a question's own. */
const settings = Schema.Record(text, DecisionOverride)
const ofSettings = { schema: Schema.Literal('vantrel.decision.settings.v1'), version: Schema.Literal(1) }
/** What holds for one model and one set of questions. */
const pinned = { modelIdentity: text, questionSetDigest: text }

export const DecisionSettingsRecord = Schema.Struct({ ...ofSettings, ...pinned, settings })
export interface DecisionSettingsRecord extends Schema.Schema.Type<typeof DecisionSettingsRecord> {}

export const DecisionBundle = Schema.Struct({
  ...ofSettings,
  questions: Schema.Array(DecisionQuestion),
  settings: Schema.optional(settings),
})
export interface DecisionBundle extends Schema.Schema.Type<typeof DecisionBundle> {}

export const DecisionAnswer = Schema.Union([
  Schema.Struct({ kind: Schema.Literal('bool'), probability: number, selected: Schema.optional(flag) }),
  Schema.Struct({
    kind: Schema.Literal('score'),
    score: number,
    selected: Schema.optional(number),
    levels: Schema.optional(numbers),
    probabilities: byName,
  }),
  Schema.Struct({ kind: Schema.Literal('choice'), choice: text, probabilities: byName }),
])
export type DecisionAnswer = typeof DecisionAnswer.Type

/** A decision, and what came of it. */
export const DecisionObservation = Schema.Struct({
  ...pinned,
  id: Schema.optional(text),
  settingName: Schema.optional(text),
  rawProbs: byName,
  calibratedProbs: Schema.optional(byName),
  threshold: number,
  outcome: text,
  groupId: text,
  taskId: Schema.optional(text),
  answer: Schema.optional(DecisionAnswer),
  timestampMs: Schema.optional(number),
})
export interface DecisionObservation extends Schema.Schema.Type<typeof DecisionObservation> {}

/** Tells how often a model is right when it gives a certain probability. */
export const CalibrationMap = Schema.Struct({
  schema: Schema.Literal('vantrel.decision.calibration.v1'),
  version: Schema.Literal(1),
  ...pinned,
  /** From 0 to 1. */
  binEdges: numbers,
  binValues: numbers,
  binCounts: Schema.optional(numbers),
  sampleCount: number,
  eceBefore: number,
  eceAfter: number,
  brierBefore: number,
  brierAfter: number,
})
export interface CalibrationMap extends Schema.Schema.Type<typeof CalibrationMap> {}

// How settings were tuned: one after the other, each judged by examples that it wasn't tuned with.

const DecisionCoordinate = Schema.Struct({
  name: text,
  spec: Schema.Union([
    Schema.Struct({ kind: Schema.Literal('threshold') }),
    Schema.Struct({ kind: Schema.Literal('cuts'), levels: numbers }),
    Schema.Struct({ kind: Schema.Literal('weights'), options: texts }),
  ]),
})

const positive = Schema.optional(text)
/** By what settings are compared. */
export const DecisionMetric = Schema.Union([
  Schema.Struct({ metric: Schema.Literal('accuracy') }),
  Schema.Struct({ metric: Schema.Literal('f1'), positive }),
  Schema.Struct({ metric: Schema.Literal('expected_loss'), fpCost: number, fnCost: number, positive }),
  Schema.Struct({ metric: Schema.Literal('recall_at_precision'), precisionFloor: number, positive }),
])
export type DecisionMetric = typeof DecisionMetric.Type

const DecisionTally = Schema.Struct({
  examples: number,
  correct: number,
  truePositive: number,
  falsePositive: number,
  falseNegative: number,
  trueNegative: number,
})

const FoldResult = Schema.Struct({
  fold: number,
  examples: number,
  chosen: Schema.NullOr(number),
  before: number,
  after: number,
})

const HeldOutResult = Schema.Struct({
  folds: number,
  before: number,
  after: number,
  passed: flag,
  perFold: Schema.Array(FoldResult),
})

const OptimizerStep = Schema.Struct({
  setting: text,
  coordinate: DecisionCoordinate,
  before: DecisionOverride,
  proposed: Schema.NullOr(DecisionOverride),
  candidates: number,
  trainBefore: number,
  trainAfter: Schema.NullOr(number),
  heldOut: Schema.NullOr(HeldOutResult),
  accepted: flag,
  why: text,
})

/** A score with the interval in which it lies by chance. */
const ScoredInterval = Schema.Struct({
  score: number,
  interval: pair,
  tally: DecisionTally,
  precision: Schema.NullOr(number),
  recall: Schema.NullOr(number),
  precisionWilson: Schema.NullOr(pair),
  recallWilson: Schema.NullOr(pair),
})

export const OptimizedDecisionSettings = Schema.Struct({
  ...ofSettings,
  ...pinned,
  datasetRev: text,
  optimizer: Schema.Literal('reanchor_coord_cv.v1'),
  metric: text,
  settings,
  cvSummary: Schema.Struct({
    folds: number,
    groups: number,
    examples: number,
    trainBefore: number,
    trainAfter: number,
    cvBefore: number,
    cvAfter: number,
    acceptedSteps: number,
    totalSteps: number,
    steps: Schema.Array(OptimizerStep),
  }),
  bootstrapCi: Schema.Struct({
    examples: number,
    tasks: number,
    resamples: number,
    seed: number,
    before: ScoredInterval,
    after: ScoredInterval,
    difference: number,
    differenceInterval: pair,
  }),
  artifactDigest: text,
})
export interface OptimizedDecisionSettings extends Schema.Schema.Type<typeof OptimizedDecisionSettings> {}

/** The model that judges gave no answer that could be read. */
export class JudgmentAdapterError extends Data.TaggedError('JudgmentAdapterError') {}

/** A calibration map was made for another model, or for other questions. */
export class CalibrationPinningError extends Data.TaggedError('CalibrationPinningError') {}
