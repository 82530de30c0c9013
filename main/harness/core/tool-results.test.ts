/*
 * Checks what text a tool result gives, how a note is added to it, when a text is too long, and
 * how the whole output is read from a named file. Only the last test touches the disk, in a folder
 * of its own that is removed when it ends.
 */
import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { EngineToolResult } from '#platform/engine/index.ts'
import { appendToolResultText, exceedsSpillThreshold, readToolOutputFile, toolResultText } from './tool-results.ts'

const image = { type: 'file', uri: 'data:,', mime: 'image/png', name: 'a' } as const

// With parts, the note's own line feed and the joining one make a blank line. An output that is a
// record is no longer read once the note has become content.
test.each<[EngineToolResult, string, string]>([
  [{ content: 'one' }, 'one', 'one\nnote'],
  [{ content: [{ type: 'text', text: 'one' }, image] }, 'one', 'one\n\nnote'],
  [{ content: [], output: 'one' }, 'one', 'one\nnote'],
  [{ content: [], output: { a: 1 } }, '{"a":1}', 'note'],
  [{ content: [] }, '', 'note'],
])('%j says %j, and a note comes below', (result, text, withNote) => {
  expect(toolResultText(result)).toBe(text)
  expect(toolResultText(appendToolResultText(result, 'note'))).toBe(withNote)
  expect(appendToolResultText(result, ' \n')).toBe(result)
})

test('too long is a text by characters, bytes or lines', () => {
  const limits = { thresholdChars: 200, thresholdLines: 3 }
  // The last line feed begins no line, so this has three, which is just allowed.
  expect(exceedsSpillThreshold('a\nb\nc\n', limits)).toBe(false)
  expect(exceedsSpillThreshold('a\nb\nc\nd', limits)).toBe(true)
  // 100 characters are within 200, but take 300 bytes.
  expect(exceedsSpillThreshold('語'.repeat(100), limits)).toBe(true)
})

test('the whole output is read from the file that a result names', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-output-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const file = path.join(folder, 'out.txt')
  const result = { content: 'cut', metadata: { file } }
  expect(await readToolOutputFile(result)).toBeUndefined()
  await writeFile(file, 'all of it')
  expect(await readToolOutputFile(result)).toBe('all of it')
  // Lengthens the file to one byte above the limit without writing so much.
  await truncate(file, 64 * 1024 * 1024 + 1)
  expect(await readToolOutputFile(result)).toBeUndefined()
  expect(await readToolOutputFile({ content: 'cut', output: { outputPath: folder } })).toBeUndefined()
})
