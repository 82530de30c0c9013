/*
 * Covers what is read from a tool's output: its text and diffs, whether it failed, and how
 * overlong text is shortened. Expected values are written out, except for the shortened text,
 * whose byte count is worked out from what was kept.
 */
import { expect, test } from 'vitest'
import { collectAcpToolDiffs, extractToolEnd, truncateMiddleUtf8 } from './tool-output.ts'

test('reads text and changes, without what the agent writes above all output', () => {
  const said = 'Created At: now\nCompleted At: then\nCommand exited with code 0.\n\nCommand output:\nhello\n'
  // Without an old text the change is expected as a new file, hence `/dev/null` and `-0,0`.
  const diff = { type: 'diff', path: 'a.txt', newText: 'new' }
  const content = [{ type: 'content', content: { type: 'text', text: said } }, diff]
  expect(collectAcpToolDiffs(content)).toEqual({
    raw: said,
    text: 'hello',
    filePath: 'a.txt',
    diff: '--- /dev/null\n+++ b/a.txt\n@@ -0,0 +1,1 @@\n+new',
  })
  expect(collectAcpToolDiffs(undefined, { stdout: ' out ' })).toMatchObject({ raw: ' out ', text: 'out' })
})

// A status of `completed` doesn't settle it: a nonzero exit code, an error or a telling phrase in
// the text still means failure.
test.each([
  [{ status: 'completed', rawOutput: { exitCode: 2 } }, '', { hasFailed: true, exitCode: 2 }],
  [{ status: 'completed' }, 'x\nCommand exited with code 1.\n', { hasFailed: true, exitCode: 1 }],
  [{ status: 'completed', rawOutput: { exit_code: 0 } }, '', { hasFailed: false, exitCode: 0 }],
  [{ status: 'completed', rawOutput: { error: ' No. ' } }, '', { hasFailed: true, errorMessage: 'No.' }],
  [
    { status: 'completed' },
    'target content not found in the file',
    { hasFailed: true, errorMessage: expect.any(String) },
  ],
  [{ status: 'Failed' }, '', { hasFailed: true }],
])('sees how %j has ended', (update, text, end) => {
  expect(extractToolEnd(update, { name: 'edit_file', kind: '' }, text)).toEqual(end)
})

test('leaves out the middle of a long output, but no part of a character', () => {
  // `€` takes three bytes in UTF-8, so the input has 1 + 1,500,000 + 1 = 1,500,002 bytes.
  const cut = truncateMiddleUtf8(`a${'€'.repeat(500_000)}b`)
  expect(Buffer.byteLength(cut)).toBeLessThanOrEqual(1_310_720)
  const [, left] = /^a€+\n\.\.\.\[truncated (\d+) bytes]\.\.\.\n€+b$/.exec(cut) ?? []
  // The number in the marker must equal the input's bytes minus those kept: three for each `€`,
  // and two for `a` and `b`.
  expect(Number(left)).toBe(1_500_002 - cut.replace(/[^€]/g, '').length * 3 - 2)
})
