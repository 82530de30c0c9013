/*
 * Feeds replies to the check of a turn's last words and looks for a piece of the correction, or
 * for none. The claims come from the real `claimsIn`, so a row can fail through the reading of a
 * reply as well as through the judging of facts. A second table tries `asksToRun` on prompts.
 */
import { expect, test } from 'vitest'
import { freshReceipts, type TurnReceipts } from '../core/turn-receipts.ts'
import { claimsIn } from './claims.ts'
import { asksToRun } from './false-claims.ts'
import { checkReceiptGrounding, type KnownWork } from './receipt-grounding.ts'

const receipts = (done: Partial<TurnReceipts> = {}) => ({ ...freshReceipts(), ...done })
/**
 * Epoch 1 equals the default below, so a check counts as current until a row raises `editEpoch` to
 * 2.
 */
const check = (outcome: 'passed' | 'failed' | 'unknown') => ({ outcome, editEpoch: 1 })
const local = { commits: ['a1b2c3 Mend the gate'], files: [] }

test.each<[reply: string, work: Partial<KnownWork>, correction: string | undefined]>([
  ['All tests pass.', { lastCheck: check('passed') }, undefined],
  ['All tests pass.', { lastCheck: check('unknown') }, undefined],
  ['All tests pass.', { lastCheck: check('failed') }, 'exited with an error'],
  ['All tests pass.', { lastCheck: check('passed'), editEpoch: 2 }, 'AFTER your last'],
  ['All tests pass.', {}, 'AFTER your last'],
  ['All tests pass.', { editEpoch: 0 }, 'no shell test'],
  ['I pushed it.', { local }, 'no remote has `a1b2c3 Mend the gate`'],
  ['I pushed it.', { local, receipts: receipts({ gitPush: 'passed' }) }, undefined],
  ['I pushed it.', { local: { commits: [], files: [] }, receipts: receipts({ gitPush: 'failed' }) }, undefined],
  ['I pushed it.', { receipts: receipts({ gitPush: 'failed' }) }, 'the last `git push` failed'],
  ['I committed the fix.', { local }, undefined],
  ['I committed the fix.', { local: { commits: [], files: ['gate.ts'] } }, 'your changes of `gate.ts`'],
  [
    'Done and saved.',
    { local, cloudSandbox: true, receipts: receipts({ gitCommit: 'passed' }) },
    'ask whether to push it',
  ],
  ['Done, but not pushed.', { local, cloudSandbox: true, receipts: receipts({ gitCommit: 'passed' }) }, undefined],
  ['I fixed App.py.', { receipts: receipts({ failedEditPath: 'src/app.py' }) }, 'claims app.py was updated'],
  ['app.py wasn’t modified. Shall I try again?', { receipts: receipts({ failedEditPath: 'src/app.py' }) }, undefined],
  ['app.py could not be changed.', { receipts: receipts({ failedEditPath: 'src/app.py' }) }, undefined],
])('%s with %j', (reply, work, correction) => {
  // `work` is spread last and replaces whole fields, so a row needs complete receipts.
  const said = checkReceiptGrounding(reply, {
    claims: claimsIn(reply),
    receipts: receipts(),
    lastCheck: null,
    editEpoch: 1,
    ...work,
  })
  if (correction === undefined) expect(said).toBeUndefined()
  else expect(said).toContain(correction)
  // Holds for every row: a text may say that a `git push` failed, but not tell the agent to run
  // one.
  expect(said ?? '').not.toMatch(/\brun `?git/i)
})

// "The test" is a noun after its article, and "Could" doesn't count as a question word.
test.each([
  ['Run the tests.', true],
  ['Thanks. Could you push it, please?', true],
  ['Mend the gate and commit.', true],
  ['Was the commit pushed?', false],
  ['Did you run the tests?', false],
  ['The test looks good.', false],
])('"%s" asks to run something: %s', (said, asks) => expect(asksToRun(said)).toBe(asks))
