/*
 * Runs whole conversations through a test engine with a scripted model and looks at what the model
 * was sent, what the transcript holds and how the turn ended. `answers` are the replies in their
 * order, while `aside` looks at a request and may answer it itself, as for summaries and refusals.
 * Each test starts its own engine and leaves it in `engine`, where the helpers and the closing
 * hook find it.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import type { SessionHooks } from '../contract/plugin.ts'
import { startTestEngine } from '../test-engine.ts'

let engine: Awaited<ReturnType<typeof startTestEngine>>
afterEach(() => engine.close())

/**
 * Compacts between turns, while the agent is at rest, and waits until the engine has settled.
 */
const compact = async () => {
  await Effect.runPromise(engine.engine.sessions.compact({ sessionID: engine.sessionID }))
  await engine.wait()
}

/** What the model was told last, without the system text. */
const told = (): string[] =>
  engine.model.requests
    .at(-1)!
    .body.messages.slice(1)
    .map((message) => message.content)

/**
 * Matches the summary inside the checkpoint's tags and leaves the wording around it open.
 */
const checkpoint = (summary: string) => expect.stringContaining(`<summary>\n${summary}\n</summary>`)

test('a full window is compacted before the next request; the transcript keeps everything', async () => {
  const old = 'old '.repeat(100)
  // The window counts as full above 1000 - 200 = 800 tokens. The second answer reports 780 + 10 =
  // 790, so it takes the estimated size of the next prompt to get there.
  engine = await startTestEngine({
    config: { compaction: { buffer: 200, keep: { tokens: 100 } } },
    model: { limit: { context: 1000, output: 100 } },
    answers: [
      [old, { end: 'stop', usage: { prompt_tokens: 300, completion_tokens: 100 } }],
      ['Newer.', { end: 'stop', usage: { prompt_tokens: 780, completion_tokens: 10 } }],
      ['Newest.'],
    ],
    aside: ({ body }) => (body.messages.at(-1).content.startsWith('Write the summary') ? ['They talked.'] : undefined),
  })
  await engine.ask('One')
  await engine.ask('Two')
  expect(told()).toEqual(['One', old, 'Two'])
  await engine.ask('Three')

  // The tail is gathered from the newest message back: 'Three', 'Newer.' and 'Two' fit into the
  // 100 tokens to keep, the 400 characters of `old` don't. 'Three' is in the tail itself, so no
  // request to go on is added.
  expect(told()).toEqual([checkpoint('They talked.'), 'Two', 'Newer.', 'Three'])
  const types = (await engine.transcript()).map(({ type }) => type)
  expect(types.filter((type) => type !== 'idle')).toEqual([
    'user',
    'assistant',
    'user',
    'assistant',
    'user',
    'compaction',
    'assistant',
  ])
})

test('a hook writes the summary and decides about the tail', async () => {
  // The hook reads this anew at each compaction. Undefined leaves the tail to the engine, an empty
  // object means no tail, and a keepID names its first message.
  let metadata: NonNullable<SessionHooks['compaction']['result']>['metadata']
  const seen: (string | undefined)[][] = []
  engine = await startTestEngine({
    answers: [['A.'], ['B.'], ['C.'], ['D.']],
    plugin: (plugin) =>
      plugin.session.hook('compaction', (event) => {
        seen.push(event.messages.map(({ id }) => id))
        event.result = { summary: `Summary ${seen.length}`, metadata }
        expect(event.contextTokens).toBe(32768)
      }),
  })
  await engine.ask('One')
  await compact()
  // There was no answer since the first compaction, so this one returns before the hook is run,
  // and the next summary is number 2.
  await compact()
  await engine.ask('Two')
  expect(told()).toEqual([checkpoint('Summary 1'), 'One', 'A.', 'Two'])

  metadata = {}
  await compact()
  await engine.ask('Three')
  expect(told()).toEqual([checkpoint('Summary 2'), 'Three'])

  metadata = { keepID: (await engine.transcript()).findLast(({ type }) => type === 'assistant')!.id }
  await compact()
  await engine.ask('Four')
  expect(told()).toEqual([checkpoint('Summary 3'), 'C.', 'Four'])
  // The second time the hook sees the checkpoint, 'One', 'A.', 'Two' and 'B.'; the third time the
  // checkpoint, 'Three' and 'C.'.
  expect(seen.map((ids) => ids.length)).toEqual([2, 5, 3])
  expect(engine.eventTypes().filter((type) => type === 'session.execution.started')).toHaveLength(4)
})

test('an agent at rest is not told to go on, though the end of its turn was taken back', async () => {
  engine = await startTestEngine({
    answers: [[{ call: 'read', input: { path: '.' } }], ['Both are fine.'], ['Hello.']],
    plugin: (plugin) => {
      plugin.session.hook('compaction', (event) => {
        event.result = { summary: 'They looked.', metadata: {} }
      })
      // The second prompt arrives while the tool call is under way, so both prompts belong to one
      // turn with a single end.
      return plugin.tool.hook('execute.before', () => Effect.promise(() => engine.prompt('And at b')))
    },
  })
  await engine.ask('Look at a')
  const { id: messageID } = (await engine.transcript()).findLast(({ type }) => type === 'user')!
  // Taking back 'And at b' also takes back the idle entry after it. By the messages alone, 'Look
  // at a' would now seem unfinished.
  await Effect.runPromise(engine.engine.sessions.revert.stage({ sessionID: engine.sessionID, messageID, files: false }))
  await compact()
  await engine.ask('Hello')
  expect(told()).toEqual([checkpoint('They looked.'), 'Hello'])
})

test('without a summary the turn fails and nothing is lost', async () => {
  // Of the window of 32768 tokens this buffer leaves 8, so the second prompt needs a compaction
  // first.
  engine = await startTestEngine({
    config: { compaction: { buffer: 32760 } },
    answers: [['A.']],
    // A status of 500 doesn't mean that the request was too long, so the summary isn't tried again
    // with a shorter conversation.
    aside: ({ body }) => (body.messages.length > 3 ? { status: 500, error: 'Out of memory.' } : undefined),
  })
  await engine.ask('One')
  await engine.ask('Two')
  expect(engine.events.at(-1)).toMatchObject({ data: { error: { message: 'Out of memory.' } } })
  expect((await engine.transcript()).map(({ type }) => type)).toEqual(['user', 'assistant', 'idle', 'user', 'idle'])
})

test('what is too long for the window ends no conversation', async () => {
  const window = 8000
  const read = { call: 'read', input: { path: 'long.txt' } }
  engine = await startTestEngine({
    model: { limit: { context: window, output: 500 } },
    answers: [[read], ['It is long.'], [read, read, read, read], ['They all are.'], ['Yes.']],
    aside({ body }) {
      // A stricter count than the usual four characters to a token: the model refuses what is
      // longer than 8000 × 3.5 = 28,000 characters.
      const tokens = JSON.stringify(body.messages).length / 3.5
      if (tokens > window) return { status: 400, error: 'The request exceeds the available context size.' }
      return body.messages.at(-1).content.startsWith('Write the summary') ? ['They looked.'] : undefined
    },
  })
  const outcome = () => engine.events.at(-1)?.type
  await writeFile(join(engine.folder, 'long.txt'), 'A line of text.\n'.repeat(2000))
  // Nothing foretells that this is too long.
  await engine.ask('x'.repeat(40_000))
  expect(outcome()).toBe('session.execution.failed')
  await engine.ask('Look')
  expect(told().at(-1)).toMatch(/^1\| A line.+\n\[\d+ characters are left out: .+\n2000\| A line of text.$/s)
  await engine.ask('Look at all of them')
  // The message with the four results is larger than the tail may be, so nothing is kept and the
  // request has to be told again, word for word.
  expect(told()).toEqual([checkpoint('They looked.'), expect.stringMatching(/Go on with it:\n\nLook at all of them$/)])
  expect(outcome()).toBe('session.execution.succeeded')

  // These alone come close to the 28,000 characters; the system text and the checkpoint take the
  // request over.
  await engine.ask('x'.repeat(27_000))
  expect(outcome()).toBe('session.execution.failed')
  await engine.ask('Go on')
  expect(outcome()).toBe('session.execution.succeeded')
})

// Without a status only the wording about the context is recognised, so the message has to name
// it.
test.each([
  ['with a status', (error: string) => ({ status: 400, error })],
  ['when the answer has begun', (message: string) => [{ chunk: { error: { message } } }]],
])('a model that holds less than anybody knew, and says so %s, goes on in the same turn', async (_, refuse) => {
  const read = { call: 'read', input: { path: 'long.txt' } }
  engine = await startTestEngine({
    answers: Array.from({ length: 24 }, (_, index) => (index % 4 === 3 ? ['Read.'] : [read])),
    // Each prompt takes four answers, three reads and a closing text, which makes 24 for the six
    // prompts.
    aside({ body }) {
      // Counts bytes, of which each Japanese character has three. The engine isn't told of this
      // limit and learns it from the refusals.
      if (Buffer.byteLength(JSON.stringify(body.messages)) / 4 > 8000) {
        return refuse("This model's maximum context length is 8000 tokens.")
      }
      return body.messages.at(-1).content.startsWith('Write the summary') ? ['They read.'] : undefined
    },
  })
  await writeFile(join(engine.folder, 'long.txt'), '長い文です。\n'.repeat(350))
  for (let prompt = 1; prompt <= 6; prompt++) {
    await engine.ask(`Read it, for the ${prompt}th time.`)
    expect(engine.events.at(-1)?.type).toBe('session.execution.succeeded')
  }
  // One compaction can't be enough: the 18 reads together are several times what the model holds.
  expect((await engine.transcript()).filter(({ type }) => type === 'compaction').length).toBeGreaterThan(1)
})
