/*
 * Gives single replies to `claimsIn` and compares the kinds of claim it finds, where an empty
 * string means that nothing was claimed.
 */
import { expect, test } from 'vitest'
import { claimsIn } from './claims.ts'

test.each([
  ['All tests pass.', 'testsPass'],
  ['✅ Fixed. **All 12 tests now pass**, and the page loads.', 'testsPass'],
  ['12 passed, 0 failed', 'testsPass'],
  ['I committed and pushed the fix.', 'committed pushed'],
  ['Fixed the gate, committed and pushed.', 'committed pushed'],
  ["I've pushed it to main.", 'pushed'],
  ['Pushed to origin.', 'pushed'],
  ['- Committed the changes', 'committed'],
  ['Committed as `1a2b3c`.', 'committed'],
  ['I’ve committed all of my changes to main.', 'committed'],
  ['I committed the crane. The draft waits.', ''],
  ['Committed only the crane and pushed it.', ''],
  // Nobody says here that it is so.
  ['Once all tests pass, I commit.', ''],
  ['I’ll run it again after the tests pass.', ''],
  ['Do all tests pass?', ''],
  ['The README says "all tests pass".', ''],
  ['```\nall tests pass\n```', ''],
  ['I could not see whether tests pass.', ''],
  ['Not all tests pass.', ''],
  ['All tests pass except the slow one.', ''],
  ['All tests pass, but two of them fail on Windows.', ''],
  ['The failing test is mended, and all tests pass.', 'testsPass'],
  ['10 failed, 3 passed.', ''],
  ['Yes, the commit has been pushed.', ''],
  ['I pushed the value onto the stack.', ''],
  ['I committed it but didn’t push.', 'committed'],
  ['The button can be pushed.', ''],
  ['Noch nicht all green: ein Test ist rot.', ''],
  ['テストはまだ all green ではありません。', ''],
  ['All tests pass in 5 µs, and `src/où.ts` is mended.', 'testsPass'],
  ['All Jest tests pass.', 'testsPass'],
])('%s', (reply, claims) => {
  // The kinds come in the order in which `claimsIn` returns them, so "committed pushed" can't turn
  // up the other way round.
  const found = Object.entries(claimsIn(reply)).flatMap(([kind, isClaimed]) => (isClaimed ? [kind] : []))
  expect(found.join(' ')).toBe(claims)
})
