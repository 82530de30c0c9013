/*
 * Runs patches through `parsePatch` and `applyHunks` together, on plain strings and without a
 * disk. A table holds the cases that succeed, and the last test holds those that are refused.
 */
import { expect, test } from 'vitest'
import { applyHunks, parsePatch } from './patch-format.ts'

/**
 * Wraps the hunks in an update of a file named `a`, so the cases need to give nothing but hunk
 * lines.
 */
const apply = (text: string, ...hunks: string[]) => {
  const [change] = parsePatch(['*** Begin Patch', '*** Update File: a', ...hunks, '*** End Patch'].join('\n'))
  return applyHunks('a', text, change?.type === 'update' ? change.hunks : [])
}

/**
 * Each case holds its name, the old text, the hunk lines and the text expected.
 */
const cases: [string, string, string[], string][] = [
  ['hunks apply one below the other', 'x\ny\nx\ny\n', ['@@', '-x', '+1', '@@', '-x', '+2'], '1\ny\n2\ny\n'],
  [
    'a hunk comes after the line that it names',
    'f {\n  x\n}\ng {\n  x\n}\n',
    ['@@ g {', '-  x'],
    'f {\n  x\n}\ng {\n}\n',
  ],
  ['named lines may be nested', 'A\n f\n x\nB\n f\n x\n', ['@@ B', '@@ f', '- x', '+ y'], 'A\n f\n x\nB\n f\n y\n'],
  ['line numbers are no names', 'x\n', ['@@ -1,1 +1,1 @@', '-x', '+y'], 'y\n'],
  ['only new lines go to the end', 'x\n', ['+y'], 'x\ny\n'],
  ['empty lines may have lost their blank', 'x\n\ny\n', [' x', '', '-y', '+z', ''], 'x\n\nz\n'],
  ['a hunk may belong to the end', 'x\ny\nx\n', ['-x', '+1', '*** End of File'], 'x\ny\n1\n'],
  ['line ends and the byte-order mark stay', '\uFEFFx\r\ny\nz', ['-x', '+1', '+2', ' y'], '\uFEFF1\r\n2\r\ny\nz'],
  ['a file without a last line end stays one', 'x\ny', ['-y', '+1', '+2'], 'x\n1\n2'],
]
test.each(cases)('%s', (_, text, hunks, result) => {
  expect(apply(text, ...hunks)).toBe(result)
})

// In order: no begin marker, a line that isn't in the text, a hunk without additions or removals,
// and a line without a leading sign.
test('what is no patch is refused with the reason', () => {
  expect(() => parsePatch('--- a\n+++ b')).toThrow('A patch begins with')
  expect(() => apply('x\n', '-y')).toThrow(`The patch doesn't fit a at "y".`)
  expect(() => apply('x\n', ' x')).toThrow('The patch changes nothing in a.')
  expect(() => apply('x\n', 'x')).toThrow('begins with neither')
})
