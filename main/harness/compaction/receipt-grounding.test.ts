/*
 * Pairs replies with what the turn's calls have done and checks which correction, if any, comes
 * back. The first table runs outside the sandbox; the last test covers the sandbox rule, which
 * needs no claim in the reply.
 */
import { expect, test } from 'vitest'
import { freshReceipts, type TurnReceipts } from '../core/turn-receipts.ts'
import { checkReceiptGrounding } from './receipt-grounding.ts'

const passed: Partial<TurnReceipts> = { ranTest: true, lastTestOk: true }
const edited: Partial<TurnReceipts> = { editedAfterTest: true }

// The third column is a fragment that only one of the corrections contains, so a row also shows
// which check spoke. "10 failed" must not be read as "0 failed", and a curly apostrophe in
// "didn’t" must still count as a denial.
test.each<[reply: string, done: Partial<TurnReceipts>, correction: string | undefined]>([
  ['All tests pass.', passed, undefined],
  ['All tests pass.', { ranTest: true }, 'exited with an error'],
  ['All tests pass.', { ...passed, ...edited }, 'AFTER your last'],
  ['All tests pass.', edited, 'AFTER your last'],
  ['All tests pass.', {}, 'no shell test'],
  ['I could not check whether tests pass.', {}, undefined],
  ['10 failed, 3 passed.', { ranTest: true }, undefined],
  ['Fixed, committed and pushed.', { gitCommitted: true }, 'no successful git push'],
  ['I committed the changes.', { gitCommitFailed: true }, 'git commit command in this turn FAILED'],
  ['I committed it but didn’t push.', { gitCommitted: true }, undefined],
  ['I fixed App.py.', { failedEditPath: 'src/app.py' }, 'claims app.py was updated'],
  ['app.py could not be changed.', { failedEditPath: 'src/app.py' }, undefined],
])('%s after %j', (reply, done, correction) => {
  const said = checkReceiptGrounding(reply, { ...freshReceipts(), ...done })
  if (correction === undefined) expect(said).toBeUndefined()
  else expect(said).toContain(correction)
})

test('a commit in a sandbox that nobody keeps has to be pushed', () => {
  const receipts = { ...freshReceipts(), gitCommitted: true }
  const check = (reply: string) => checkReceiptGrounding(reply, receipts, { cloudSandbox: true })
  // Says nothing of commits or pushes, yet is corrected: the recorded commit alone is enough.
  expect(check('Done and saved.')).toContain('NO git push ran')
  expect(check('Done; the commit is not pushed.')).toBeUndefined()
})
