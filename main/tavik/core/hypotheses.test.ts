/*
 * Checks the two memories that steer an agent's next step: HypothesisTracker, which blocks
 * disproven approaches and code changes made while explanations compete, and LandmarkGuard, which
 * remembers reached subgoals. Each test walks one instance through a sequence, so the expected
 * counts and sequence numbers depend on all the calls before them.
 */
import { expect, test } from 'vitest'
import { HypothesisTracker } from './hypotheses.ts'
import { LandmarkGuard } from './landmarks.ts'

const act = (approachSignature: string, isProductionSourceMutation = false, ranDistinguishingProbe = false) => ({
  approachSignature,
  isProductionSourceMutation,
  ranDistinguishingProbe,
})

test('a wrong prediction ends its hypothesis, and the approach isn’t tried again before something was done', () => {
  const tracker = new HypothesisTracker()
  tracker.addHypothesis('cache', 'The cache is stale.')
  const prediction = { testsHypothesisId: 'cache', approachSignature: 'shell:make', expectedExit: 0 }
  const outcome = { actualExit: 0, output: 'built', seq: 7 }
  expect(tracker.getPredictionCalibrationPct()).toBe(100)
  expect(tracker.recordPredictionOutcome(prediction, outcome).matched).toBe(true)
  // The exit code still fits, but 'built' doesn't contain 'cached', and a missing signal alone
  // makes a prediction wrong.
  const withSignal = { ...prediction, expectedSignalSubstring: 'cached' }
  expect(tracker.recordPredictionOutcome(withSignal, outcome)).toEqual({ matched: false, falsifiedNow: true })
  // A prediction for an unknown hypothesis counts too, and its evidence replaces the earlier dead
  // end of the same signature; hence exit=2 in the message below.
  tracker.recordPredictionOutcome({ ...prediction, testsHypothesisId: 'unknown' }, { ...outcome, actualExit: 2 })
  // One of three matched: 1000 / 3 rounds to 333, and a tenth of that is 33.3.
  expect(tracker.getPredictionCalibrationPct()).toBe(33.3)
  expect(tracker.getActiveHypothesisCount()).toBe(0)
  expect(tracker.checkActionAdmissible(act('shell:make')).reason).toBe(
    'falsified_dead_end_blocked (seq 7: Expected exit=0, got exit=2: built)',
  )
  // Lifts the block but keeps the dead end on record until removeDeadEnd takes it out.
  tracker.allowRetries()
  expect(tracker.checkActionAdmissible(act('shell:make')).allowed).toBe(true)
  expect(tracker.removeDeadEnd('shell:make')).toBe(true)
  expect(tracker.exportSnapshot().falsifiedDeadEnds).toEqual([])
})

test('while explanations compete, code changes wait for a look that tells them apart', () => {
  const tracker = new HypothesisTracker()
  tracker.addHypothesis('a', 'A')
  // A single hypothesis has no rival, so there is nothing to tell apart yet.
  expect(tracker.checkActionAdmissible(act('edit', true)).allowed).toBe(true)
  tracker.addHypothesis('b', 'B')
  expect(tracker.checkActionAdmissible(act('edit', true)).reason).toContain('distinguishing_probe_required (2 ')
  expect(tracker.checkActionAdmissible(act('read')).allowed).toBe(true)
  expect(tracker.checkActionAdmissible(act('edit', true, true)).allowed).toBe(true)
})

test('a subgoal stays reached, and a later failure is told', () => {
  // The limit of 1 is raised to 2, so the first failed step below isn't yet a stall and the second
  // step is.
  const guard = new LandmarkGuard(1)
  expect(guard.canExecuteIrreversibleEffect().allowed).toBe(false)
  guard.registerSubgoal('s', 'It builds', 'make')
  guard.registerSubgoal('s', 'Other', 'other')
  expect(guard.recordStepCheck('s', 1, 1)).toEqual({ lockedCount: 0, regressedLockedSubgoal: false, stalled: false })
  expect(guard.recordStepCheck(null, 0, 2)).toMatchObject({ lockedCount: 0, stalled: true })
  expect(guard.canExecuteIrreversibleEffect().reason).toBe('subgoal_unlocked:It builds')
  expect(guard.recordStepCheck('s', 0, 3)).toMatchObject({ lockedCount: 1, stalled: false })
  expect(guard.recordStepCheck('s', 2, 4)).toMatchObject({ lockedCount: 1, regressedLockedSubgoal: true })
  // A null exit code is neither a pass nor a failure, so it reports no regression.
  expect(guard.recordStepCheck('s', null, 5).regressedLockedSubgoal).toBe(false)
  expect(guard.exportSubgoals()).toEqual([
    { id: 's', title: 'It builds', verifyCommand: 'make', status: 'verified_locked', lockedAtSeq: 3 },
  ])
})
