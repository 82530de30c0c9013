/*
 * Describes the records of a team's adapter run as Effect schemas, each exported with a type of
 * the same name that is derived from it, so one name serves as both runtime check and static type.
 * Small schemas are built into larger ones: the run summary takes in the status, counts, ratings,
 * calibration and pin. Fields are checked one by one and nothing is computed, so relations between
 * numbers are up to whoever writes the record.
 */
import { Schema } from 'effect'
import { AdapterScorecardSummary } from '#shared/contracts/adapter-scorecard.ts'
import { flag, number, text } from '#shared/json/schemas.ts'

/**
 * How a team teaches an adapter its taste: people vote blind on pairs of replies, a judge model is measured by their votes,
 * and an adapter is trained, evaluated and pinned.
 */

const textOrNull = Schema.NullOr(text)

/**
 * A closed list: decoding fails on any other string, so a new state has to be added here before a
 * run summary may carry it.
 */
export const ColleagueGrpoRunStatus = Schema.Literals([
  'collecting',
  'voting',
  'calibrating_judge',
  'ready_to_train',
  'training',
  'awaiting_quorlix_trainer',
  'evaluating',
  'admitted',
  'gate_failed',
  'active',
  'rolled_back',
  'failed',
])
export type ColleagueGrpoRunStatus = typeof ColleagueGrpoRunStatus.Type

export const ColleagueGrpoVoteChoice = Schema.Literals(['prefer_a', 'prefer_b', 'tie', 'skip'])
export type ColleagueGrpoVoteChoice = typeof ColleagueGrpoVoteChoice.Type

export const ColleagueGrpoSplit = Schema.Literals(['train', 'val', 'test'])
export type ColleagueGrpoSplit = typeof ColleagueGrpoSplit.Type

/** The token says nothing of who has written the reply. */
const BlindOption = Schema.Struct({ slotToken: text, text })

/**
 * No field names the model behind either option. Decoding drops keys that aren't listed, so a
 * model name sent along with a reply doesn't reach the voter's side. A field added here would.
 */
export const ColleagueGrpoBlindPair = Schema.Struct({
  pairId: text,
  snapshotId: text,
  channelLabel: text,
  threadSummary: text,
  threadMessages: Schema.Array(Schema.Struct({ authorLabel: text, timestampLabel: text, text })),
  optionA: BlindOption,
  optionB: BlindOption,
})
/**
 * Derived from the schema, the interface can't drift from it, and unlike an alias it keeps its
 * name in type errors.
 */
export interface ColleagueGrpoBlindPair extends Schema.Schema.Type<typeof ColleagueGrpoBlindPair> {}

/**
 * One voter's share beside the team's. The votingProgress of a run summary has another shape: it
 * counts voters and tells nothing of a single one.
 */
export const ColleagueGrpoVotingProgress = Schema.Struct({
  runId: text,
  voterVotesCast: number,
  voterTargetVotes: number,
  teamVotesCollected: number,
  teamTargetVotes: number,
  estimatedMinutesRemaining: number,
})
export interface ColleagueGrpoVotingProgress extends Schema.Schema.Type<typeof ColleagueGrpoVotingProgress> {}

/**
 * Wins, losses and ties are expected to add up to comparisons, as 4 + 5 + 1 = 10 in the test, but
 * decoding doesn't check the sum.
 */
export const ColleagueGrpoEloRating = Schema.Struct({
  modelTag: text,
  elo: number,
  wins: number,
  losses: number,
  ties: number,
  comparisons: number,
})
export interface ColleagueGrpoEloRating extends Schema.Schema.Type<typeof ColleagueGrpoEloRating> {}

/** Judges prefer what they read first, so each pair is judged in both orders. */
export const ColleagueGrpoJudgePairScore = Schema.Struct({ pairId: text, pRawAB: number, pRawBA: number })
export interface ColleagueGrpoJudgePairScore extends Schema.Schema.Type<typeof ColleagueGrpoJudgePairScore> {}

/**
 * The rate and the verdict arrive as values of their own. Nothing here derives them from the pair
 * counts or the required rate.
 */
export const ColleagueGrpoJudgeCalibration = Schema.Struct({
  judgeModel: text,
  evaluatedPairs: number,
  agreedPairs: number,
  agreementRate: number,
  minRequiredAgreementRate: number,
  passed: flag,
  calibratedAtMs: number,
})
export interface ColleagueGrpoJudgeCalibration extends Schema.Schema.Type<typeof ColleagueGrpoJudgeCalibration> {}

/**
 * A field given as a literal admits that one value: a config with sftSteps of 1 or hasMoeLora true
 * is refused, not corrected. The objective profile is fixed here but plain text in the pin and the
 * summary, so those can still be read with another profile.
 */
export const ColleagueGrpoRunConfig = Schema.Struct({
  schemaVersion: Schema.Literal('quorlix-colleague-grpo-v1'),
  runId: text,
  teamId: text,
  operatorId: text,
  objectiveProfile: Schema.Literal('zerosft-colleague-grpo-nullspace-v1'),
  baseModel: text,
  baseModelSha256: text,
  targetAllowlist: Schema.Literal('attention-no-gate'),
  rank: number,
  alpha: number,
  hasMoeLora: Schema.Literal(false),
  fastMoeOkRequired: Schema.Literal(true),
  sftSteps: Schema.Literal(0),
  varKeep: number,
  topKKl: number,
  maxKlNats: number,
  grpoBatchQuestions: number,
  grpoRolloutsPerQuestion: number,
  grpoReferenceDraftsPerQuestion: number,
  minSteps: number,
  maxSteps: number,
  valEvalEverySteps: number,
  trainSnapshotCount: number,
  valSnapshotCount: number,
  testSnapshotCount: number,
  blindVoteCount: number,
  judgeModel: text,
  judgeHumanAgreementRate: number,
  createdAtMs: number,
})
export interface ColleagueGrpoRunConfig extends Schema.Schema.Type<typeof ColleagueGrpoRunConfig> {}

/** The adapter that a team's members work with. */
export const ColleagueGrpoActivePin = Schema.Struct({
  operatorId: text,
  teamId: text,
  runId: text,
  adapterId: text,
  objectiveProfile: text,
  baseModel: text,
  baseModelSha256: text,
  adapterSha256: text,
  cmekKeyId: Schema.optional(text),
  cmekKeyEpoch: Schema.optional(number),
  cmekEnvelopePath: text,
  activatedAtMs: number,
})
export interface ColleagueGrpoActivePin extends Schema.Schema.Type<typeof ColleagueGrpoActivePin> {}

/**
 * Each split has its count and its goal, as 80 of 100 for train in the test. A new split needs
 * both fields here as well as its name in ColleagueGrpoSplit.
 */
export const ColleagueGrpoSnapshotCounts = Schema.Struct({
  train: number,
  val: number,
  test: number,
  targetTrain: number,
  targetVal: number,
  targetTest: number,
})
export interface ColleagueGrpoSnapshotCounts extends Schema.Schema.Type<typeof ColleagueGrpoSnapshotCounts> {}

/**
 * What a run learns only later is a required key that may be null: with judgeCalibration null the
 * run is read, without the key it is refused. The pin inside does the reverse for its key id and
 * epoch, which may be left out but not be null.
 */
export const ColleagueGrpoRunSummary = Schema.Struct({
  runId: text,
  teamId: text,
  operatorId: text,
  operatorName: text,
  baseModel: text,
  baseModelSha256: text,
  objectiveProfile: text,
  status: ColleagueGrpoRunStatus,
  snapshotCounts: ColleagueGrpoSnapshotCounts,
  votingProgress: Schema.Struct({ teamVotesCollected: number, teamTargetVotes: number, uniqueVoters: number }),
  baselineRatings: Schema.Array(ColleagueGrpoEloRating),
  judgeCalibration: Schema.NullOr(ColleagueGrpoJudgeCalibration),
  quorlixManifestPath: textOrNull,
  trainingNote: textOrNull,
  scorecardSummary: Schema.NullOr(AdapterScorecardSummary),
  gateFailureReasons: Schema.Array(text),
  cmekWrapped: flag,
  cmekKeyId: textOrNull,
  cmekKeyEpoch: Schema.NullOr(number),
  activePin: Schema.NullOr(ColleagueGrpoActivePin),
  rollbackAvailable: flag,
  createdAtMs: number,
  updatedAtMs: number,
})
export interface ColleagueGrpoRunSummary extends Schema.Schema.Type<typeof ColleagueGrpoRunSummary> {}
