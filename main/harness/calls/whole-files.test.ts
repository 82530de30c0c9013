/*
 * Checks when `write` may replace a whole file and how `read` pages through a long one. Scripted
 * answers take the place of a model: each request gets the next tool call on `a.txt`, a real file
 * in the harness's folder. The tests then judge the results of the tools, the file itself or both.
 * Small helpers build the calls and take a numbered `read` result apart, so that its lines can be
 * written back or counted as seen.
 */
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import type { Answer, ChatRequest } from '#test/peers/chat-model.ts'
import { startLocalHarness, startTestHarness } from '../harness.fixture.ts'

const call = (name: string, input: object) => [{ call: name, input }]
const read = (input: object = {}) => call('read', { path: 'a.txt', ...input })
const write = (content: string) => call('write', { path: 'a.txt', content })
const numbered = (count: number, more = '') =>
  Array.from({ length: count }, (_, at) => `Line ${at + 1}${more}.`).join('\n')

const lastResult = ({ body }: ChatRequest): string => body.messages.at(-1).content
/** Of a result of `read`. */
const linesIn = (result: string) => [...result.matchAll(/^\d+\| (.*)$/gm)].map(([, line]) => line)

test('a chapter with long paragraphs comes back as it was but for one word', async () => {
  // Each paragraph is a single line of 3,080 characters. The file can only come out right if
  // `read` gives such lines uncut, and the empty ones between them too.
  const paragraph = (at: number) => `${at} ${'and so it went on '.repeat(170)}until the ${at}th day.`
  const chapter = Array.from({ length: 9 }, (_, at) => paragraph(at)).join('\n\n')
  const answers = [
    () => read(),
    (request: ChatRequest) => write(linesIn(lastResult(request)).join('\n').replace('7th day', '7th night')),
    () => ['Done.'],
  ]
  const { ask, folder } = await startTestHarness({ aside: (request) => answers.shift()?.(request) })
  await writeFile(path.join(folder, 'a.txt'), chapter)
  await ask('Proofread it.')
  expect(await readFile(path.join(folder, 'a.txt'), 'utf8')).toBe(chapter.replace('7th day', '7th night'))
})

const wordsOf = (line: number) => `lacks line ${line} of a.txt`
const half = numbered(400).slice(0, numbered(100).length)

test.each<[string, string, Answer[], (string | RegExp)[]]>([
  [
    'has read only the beginning',
    numbered(400),
    [read({ limit: 100 }), write(half), read({ offset: 101 }), write(half)],
    [/^1\| /, wordsOf(101), /^101\| /, 'Wrote'],
  ],
  [
    'has edited a line whose end it has never seen',
    `${'0'.repeat(30_000)} the end\nlast`,
    [read(), call('edit', { path: 'a.txt', oldString: '\nlast', newString: '\nnew' }), write('0\nnew')],
    [/^1\| 0/, 'Applied', wordsOf(1)],
  ],
  [
    'has written the file itself',
    '',
    [write(numbered(400)), read({ limit: 1 }), write(half)],
    ['Wrote', '1| Line 1.', 'Wrote'],
  ],
  ['has read nothing of it', numbered(400), [write(half)], ['Wrote']],
])('who replaces a file and %s', async (_, text, answers, told) => {
  const { ask, folder, results } = await startTestHarness({ answers: [...answers, ['Done.']] })
  // An empty text means that there is no file yet, and the first `write` creates it.
  if (text) await writeFile(path.join(folder, 'a.txt'), text)
  await ask('Shorten it.')
  const said = (await results()) as readonly string[]
  for (const [index, words] of told.entries()) expect(said[index]).toMatch(words)
  expect(said).toHaveLength(told.length)
})

test.each([
  ['agent-tavik', 8192, 400],
  ['agent-tavik', 32_768, 3000],
  ['quorlix', 8192, 400],
  ['quorlix', 32_768, 3000],
])('%s with a window of %d tokens reads on as it is told, and then knows all', async (providerID, window, count) => {
  const text = numbered(count, ' and some more words, '.repeat(5))
  const seen = new Set<string | undefined>()
  const answer = (request: ChatRequest): Answer => {
    const { role } = request.body.messages.at(-1)
    if (role !== 'tool') return read()
    const result = lastResult(request)
    if (result.startsWith('Wrote')) return ['Done.']
    for (const line of linesIn(result)) seen.add(line)
    // The greedy `.*` with the `s` flag picks the last offset that the result names. A result
    // without one ends the reading, and `write` follows.
    const next = /.*\boffset:? (\d+)/s.exec(result)?.[1]
    return next ? read({ offset: Number(next) }) : write('Short.')
  }
  const { ask, folder, results } = await startLocalHarness({
    window,
    config: { maxTurnSteps: 0, toolPulse: false },
    host: { getActiveProviderAndContext: () => ({ providerID, contextTokens: window }) },
    aside: answer,
  })
  await writeFile(path.join(folder, 'a.txt'), text)
  await ask('Read it.')
  expect(text.split('\n').filter((line) => !seen.has(line))).toEqual([])
  expect((await results()).at(-1)).toContain('Wrote')
})
