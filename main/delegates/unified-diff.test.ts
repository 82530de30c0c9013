/*
 * Checks whole diff texts: hunk ranges, context, the cut at a maximum length, and texts that are
 * new or equal.
 */
import { expect, test } from 'vitest'
import { buildUnifiedDiff } from './unified-diff.ts'

const lines = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => `line ${from + index}`)

test('one hunk spans the change, with the lines around it', () => {
  const before = lines(1, 100)
  // 49 lines match in front and 50 behind, so the hunk starts at 49 - 3 + 1 = 47 and spans 3 + 1 +
  // 3 old and 3 + 2 + 3 new lines.
  const after = [...lines(1, 49), 'new', 'newer', ...lines(51, 100)]
  expect(buildUnifiedDiff('/src/a.ts', before.join('\n'), after.join('\r\n'))).toBe(
    [
      ...['--- a/src/a.ts', '+++ b/src/a.ts', '@@ -47,7 +47,8 @@'],
      ...[' line 47', ' line 48', ' line 49', '-line 50', '+new', '+newer', ' line 51', ' line 52', ' line 53'],
    ].join('\n'),
  )
  expect(buildUnifiedDiff('a', 'x\ny', 'z\ny')).toBe('--- a/a\n+++ b/a\n@@ -1,2 +1,2 @@\n-x\n+z\n y')
  // An empty text still splits into one empty line: uncut, this would be 3 + 100 + 1 = 104 lines.
  expect(buildUnifiedDiff('a', before.join('\n'), '', 5).split('\n')).toHaveLength(5)
})

test('a new file, the same text, and other line ends', () => {
  expect(buildUnifiedDiff('//', null, 'x')).toBe('--- /dev/null\n+++ b/file\n@@ -0,0 +1,1 @@\n+x')
  expect(buildUnifiedDiff('a', 'x', 'x')).toBe('')
  // The texts differ, so the result isn't empty, but their split lines are equal and all become
  // context.
  expect(buildUnifiedDiff('a', 'x\r\ny', 'x\ny')).toBe('--- a/a\n+++ b/a\n@@ -1,2 +1,2 @@\n x\n y')
})
