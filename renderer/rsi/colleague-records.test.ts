/*
 * Decodes one run from the middle of voting and checks that it comes out unchanged, and that an
 * unknown status is refused.
 */
import { Schema } from 'effect'
import { expect, test } from 'vitest'
import { ColleagueGrpoRunSummary } from './colleague-records.ts'

test('a run is read while people still vote, when most of it is not known yet', () => {
  const rating = { modelTag: 'base', elo: 1490, wins: 4, losses: 5, ties: 1, comparisons: 10 }
  const run = {
    runId: 'r',
    teamId: 't',
    operatorId: 'ada',
    operatorName: 'Ada',
    baseModel: 'qwen4',
    baseModelSha256: 'ab',
    objectiveProfile: 'zerosft-colleague-grpo-nullspace-v1',
    status: 'voting',
    snapshotCounts: { train: 80, val: 10, test: 10, targetTrain: 100, targetVal: 20, targetTest: 20 },
    votingProgress: { teamVotesCollected: 12, teamTargetVotes: 60, uniqueVoters: 3 },
    baselineRatings: [rating],
    judgeCalibration: null,
    quorlixManifestPath: null,
    trainingNote: null,
    scorecardSummary: null,
    gateFailureReasons: [],
    cmekWrapped: false,
    cmekKeyId: null,
    cmekKeyEpoch: null,
    activePin: null,
    rollbackAvailable: false,
    createdAtMs: 1,
    updatedAtMs: 2,
  }
  const read = Schema.decodeUnknownSync(ColleagueGrpoRunSummary)
  // Decoding drops keys that the schema doesn't list, so equality also fails when one of the run's
  // fields is missing there.
  expect(read(run)).toEqual(run)
  // All else is as in the run just accepted, so the error has to come from the status and name it.
  expect(() => read({ ...run, status: 'asleep' })).toThrow('status')
})
