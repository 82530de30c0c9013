/*
 * Checks how a long tool result is cut to its two ends while the whole goes to a file of the
 * session. Most tests run shapeToolResult on a test harness with real folders; others call the
 * trimming of lines and the clearing of old files directly. The small budget below lets short
 * texts count as long.
 */
import { mkdir, readdir, readFile, utimes, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import type { EngineToolResult } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'
import { startTestHarness } from '../harness.fixture.ts'
import { shapeToolResult } from './shape-result.ts'
import { makeRoomForSpill, nextSpillFile } from './spill-files.ts'
import { trimToolOutputLines } from './store-output.ts'

const budget = { thresholdChars: 2000, thresholdLines: 100, targetChars: 1000, targetLines: 80 }

const textOf = ({ content }: EngineToolResult) =>
  typeof content === 'string' ? content : content.map((part) => (part.type === 'text' ? part.text : '')).join('|')

/**
 * The file names expected below show that only "search_issues" of this tool name is used, without
 * the parts before it and the number behind.
 */
const spill = (harness: HarnessPluginContext, sessionId: string, result: EngineToolResult) =>
  shapeToolResult(harness, result, budget, { sessionId, tool: 'mcp.github.search_issues_12345678' })

test('a long result keeps its ends, and the whole lies in a file of the session', async () => {
  const { harness, sessionID } = await startTestHarness()
  const short = { content: 'Short.' }
  // Even a result that stays whole is marked, with `truncated: false`.
  expect(await spill(harness, sessionID, short)).toEqual({ ...short, metadata: { truncated: false } })

  const whole = Array.from({ length: 300 }, (_, index) => `line ${index + 1}`).join('\n')
  // Two calls at once must not take the same number for their files.
  const [one, two] = await Promise.all([1, 2].map(() => spill(harness, sessionID, { content: whole })))
  const { toolOutputs } = harness.folders.ofSession(sessionID)
  expect(await readdir(toolOutputs)).toEqual(['out-0001-search-issues.txt', 'out-0002-search-issues.txt'])
  const file = path.join(toolOutputs, 'out-0001-search-issues.txt')
  expect(await readFile(file, 'utf8')).toBe(whole)
  // Either call may have got the first number.
  expect([one, two].map((result) => result?.metadata?.spilledPath)).toContain(file)
  const text = textOf(one!)
  expect(text).toMatch(/^line 1\nline 2\n/)
  expect(text).toMatch(/line 299\nline 300$/)
  expect(text).toMatch(/^\[full output saved to .*txt\]$/m)
  // The line that names the file counts towards the target too.
  expect(text.length).toBeLessThanOrEqual(budget.targetChars)
  expect(harness.diag.spilledToolOutputs).toBe(2)
})

test('the file that a tool names holds more than it has said', async () => {
  const { harness, home, sessionID } = await startTestHarness()
  const file = path.join(home, 'out.txt')
  // 6 * 500,000 = 3,000,000 bytes, over the 1 MiB from which the work moves to a thread.
  await writeFile(file, 'whole '.repeat(500_000))
  const shaped = await spill(harness, sessionID, { content: 'w'.repeat(3000), metadata: { file } })
  // The two ends come from the content of the result, but the size told between them is that of
  // the named file.
  expect(textOf(shaped)).toMatch(/^w+\n.*3,000,000 bytes.*\nw+$/s)
  expect(await readFile(String(shaped.metadata?.spilledPath), 'utf8')).toHaveLength(3_000_000)
})

test('the oldest outputs of all sessions make room for a new one', async () => {
  const { harness } = await startTestHarness()
  const { ofSession } = harness.folders
  for (const [age, session] of ['new', 'old', 'older'].entries()) {
    const file = await nextSpillFile(ofSession(session).toolOutputs, 'shell')
    await writeFile(file, 'a'.repeat(4000))
    // "new" gets second 1000, "old" 999 and "older" 998, so the order of age doesn't hang on how
    // fast the files were written.
    await utimes(file, 1000 - age, 1000 - age)
  }
  await makeRoomForSpill(harness.folders, 4000, 12_000)
  const left = await Promise.all(['new', 'old', 'older'].map((session) => readdir(ofSession(session).toolOutputs)))
  // Three files of 4000 bytes fill the quota of 12,000. Removing one would just do for 4000 more,
  // yet two go: some space is left over afterwards.
  expect(left.map(({ length }) => length)).toEqual([1, 0, 0])
})

test('what is left of a text, by its lines', () => {
  const lines = Array.from({ length: 3000 }, (_, index) => `${index + 1}`)
  const budget = { targetChars: 50_000, targetLines: 600 }
  const text = trimToolOutputLines(lines.join('\n'), budget)
  const cut = text.split('\n')
  expect(cut.slice(0, 240)).toEqual(lines.slice(0, 240))
  expect(cut[240]).toBe(
    '... [trimmed tool output: omitted 11,242 chars / 2,400 lines, lines 241..2640 (13,892 bytes, 3,000 lines total)] ...',
  )
  expect(cut.slice(241)).toEqual(lines.slice(-360))
  // A line feed at the end begins no line.
  expect(trimToolOutputLines(`${lines.join('\n')}\n`, budget)).toBe(`${text.replace('13,892', '13,893')}\n`)
})

// Each line has 8 characters but 22 bytes, and the target is held in bytes.
test('a text that takes more tokens for each character is cut sooner', () => {
  const cut = trimToolOutputLines('鳥が空を飛ぶ。\n'.repeat(1000), budget)
  expect(cut).toMatch(/^鳥が空.*trimmed.*飛ぶ。\n$/s)
  expect(Buffer.byteLength(cut)).toBeLessThanOrEqual(budget.targetChars)
})

test('without a place for files the ends have to do', async () => {
  const { harness, sessionID } = await startTestHarness()
  await mkdir(harness.folders.sessionsRoot, { recursive: true })
  // A file where the session's folder should be makes every attempt to create a folder below it
  // fail.
  await writeFile(harness.folders.ofSession(sessionID).root, 'a file in its place')
  const shaped = await spill(harness, sessionID, { content: 'a'.repeat(3000) })
  expect(textOf(shaped)).toMatch(/^a+\n\.\.\. \[trimmed tool output: .*\] \.\.\.\na+$/)
  // No `spilledPath`, since nothing was stored. A single line is cut inside itself.
  expect(shaped.metadata).toEqual({ truncated: true, originalBytes: 3000, originalLines: 1 })
})
