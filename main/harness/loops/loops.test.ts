import { expect, test } from 'vitest'
import type { ToolCallRecord } from '../core/harness-session.ts'
import { resultHash } from './call-result.ts'
import { shellSliceSignature, toolCallSignatureHash } from './call-signature.ts'
import { evaluateReadOnlySpin } from './read-only-spin.ts'
import { buildDuplicateBlockMessage, detectRepeatedToolCalls } from './repeated-calls.ts'

const shell = (command: string, more = {}) => toolCallSignatureHash('shell', { command, ...more })

test('calls that do the same are the same, however they are written', () => {
  expect(toolCallSignatureHash('read', { path: ' a  b', limit: 1 })).toBe(
    toolCallSignatureHash('Read ', { limit: 1, path: 'a b' }),
  )
  expect(shell('npm  test 2>&1 | head -n 40 | cat')).toBe(toolCallSignatureHash('bash', 'npm test'))
  expect(shell('npm test', { workdir: 'a' })).not.toBe(shell('npm test', { workdir: 'b' }))
  expect(shell('npm test | grep a')).not.toBe(shell('npm test'))
})

test.each([
  ["sed -n '1,20p' src/a.ts", 'sed-slice:src/a.ts'],
  ['sed -n 1,20p src/a.ts', 'sed-slice:src/a.ts'],
  ['sed -n 1,20p src/a.ts && ls', undefined],
  ['git show HEAD:a.ts | head -50', 'git-show:HEAD:a.ts'],
  ['cat a.ts', undefined],
])('%s prints a part of %s', (command, slice) => {
  expect(shellSliceSignature('bash', { command })).toBe(slice)
})

const usual = { tool: 'read', result: '', view: '', mayChange: false, canRepeat: true }

/** What is said to the last of these calls, which all show the same each time; "|" is an edit. */
function lastVerdict(calls: string, more: Partial<ToolCallRecord> = {}) {
  const records = [...calls].map((sig) => ({ ...usual, sig, summary: sig, mayChange: sig === '|', ...more }))
  const { action, reason } = detectRepeatedToolCalls(records.slice(0, -1), records.at(-1)!)
  return `${action}: ${reason}`
}

test.each([
  ['ab', 'allow: '],
  ['aa', 'warn: Duplicate call warning: "a" already ran since last edit.'],
  ['aaa', 'hard_block: Duplicate call detected (3× consecutive / 3× in window): "a".'],
  ['abcaca', 'hard_block: Periodic cycle detected: "a" repeated 3× since last edit.'],
  ['aa|a', 'allow: '],
  ['aba', 'warn: Duplicate call warning: "a" already ran since last edit.'],
  ['abab', 'warn: Periodic cycle warning: "b" is repeating an identical inspection since last edit.'],
  ['ab|ab', 'allow: '],
])('after %s: %s', (calls, verdict) => {
  expect(lastVerdict(calls)).toBe(verdict)
})

test('it is no repetition when the result is another one, or the first is out of sight', () => {
  const first = { ...usual, sig: 'a', summary: 'a' }
  for (const more of [{ result: 'new' }, { view: 'compacted' }])
    expect(detectRepeatedToolCalls([first, first], { ...first, ...more }).action).toBe('allow')
})

test('a file read in many small pieces that show nothing new', () => {
  const slice = { sliceTargetKey: 'sed-slice:a' }
  const verdicts = ['abc', 'abcd', 'abcde', 'abcdef'].map((calls) => lastVerdict(calls, slice).split(':')[0])
  expect(verdicts).toEqual(['allow', 'warn', 'allow', 'hard_block'])
})

test('to compare a long output holds nothing up', () => {
  const begun = performance.now()
  for (const piece of ['\n', '|---|\n', '木を植える\n', '1.']) {
    resultHash({ tool: 'shell', input: {}, result: { content: piece.repeat(100_000 / piece.length) } })
  }
  expect(performance.now() - begun).toBeLessThan(500)
})

test('the refusal quotes what the model has read already', () => {
  expect(buildDuplicateBlockMessage(' ')).toMatch(/reply to the user\.$/)
  const [, quoted = ''] = buildDuplicateBlockMessage('x'.repeat(500)).split('this exact call:\n')
  expect(quoted).toBe(`${'x'.repeat(417)}...`)
})

test('a small model that only looks around is warned once, and refused later', () => {
  const turn = {
    softSpinCap: 12,
    enforceLocalCap: true,
    isGoalModeTurn: false,
    isSpecialistRole: false,
    isIncomingToolReadOnly: true,
    readOnlySpinCueAlreadySent: false,
  }
  const at = (consecutiveReadOnlySteps: number, more: Partial<typeof turn> = {}) => {
    const verdict = evaluateReadOnlySpin({ ...turn, ...more, consecutiveReadOnlySteps })
    return [verdict.shouldWarnAfter, verdict.shouldHardBlock]
  }
  expect([at(11), at(12), at(17), at(18)]).toEqual([
    [false, false],
    [true, false],
    [true, false],
    [true, true],
  ])
  expect(at(18, { readOnlySpinCueAlreadySent: true, isIncomingToolReadOnly: false })).toEqual([false, false])
  for (const more of [
    { softSpinCap: 0 },
    { enforceLocalCap: false },
    { isGoalModeTurn: true },
    { isSpecialistRole: true },
  ])
    expect(at(99, more)).toEqual([false, false])
})
