/*
 * Drives whole turns through a test engine whose model gives scripted replies, one entry of
 * answers for each request it serves from there. Plugins add the tools and hooks that a case
 * needs. The outcome is then read from up to three sides: the requests that the model received,
 * the events that were published and the stored transcript. The engine variable is shared, so a
 * test has to call start before it touches the engine, and the tests can't run concurrently.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import { startChatModelPeer } from '#test/peers/chat-model.ts'
import { defaultModel, type EngineToolResult, type PluginHandle, type ToolDefinition } from '../contract/plugin.ts'
import { startTestEngine } from '../test-engine.ts'

let engine: Awaited<ReturnType<typeof startTestEngine>>
afterEach(() => engine.close())

const start = async (options: Parameters<typeof startTestEngine>[0]) => {
  engine = await startTestEngine(options)
}

/**
 * The input is a plain JSON Schema and not an Effect schema, so decode passes the arguments on
 * unchecked and tools here get exactly what the model or a hook wrote.
 */
const addTool = (plugin: PluginHandle, name: string, execute: ToolDefinition['execute']) =>
  plugin.tool.transform((tools) => tools.add({ name, description: name, input: { type: 'object' }, execute }))

test('calls of one answer run side by side and go back in their order', async () => {
  // The slow tool, called first, waits for this promise, which only the quick one resolves. If the
  // calls ran one after another, the turn would never end.
  const first = Promise.withResolvers<EngineToolResult>()
  await start({
    packetSize: 11,
    answers: [
      [
        { call: 'slow', input: { path: 'ä.txt' }, extras: { extra_content: { signature: 's' } } },
        { call: 'quick', input: {} },
      ],
      ['Done.'],
    ],
    plugin: (plugin) =>
      Effect.all([
        addTool(plugin, 'slow', () => Effect.promise(() => first.promise)),
        addTool(plugin, 'quick', () =>
          Effect.sync(() => {
            first.resolve({ content: 'slow result' })
            return { content: 'quick result' }
          }),
        ),
      ]),
  })
  await engine.ask('Go')

  // Leaves out the system message, then skips the prompt. What remains is the answer with its
  // calls, followed by one result for each call.
  const [, assistant, ...results] = engine.model.requests[1]!.body.messages.slice(1)
  expect(assistant.tool_calls).toMatchObject([
    { function: { name: 'slow', arguments: '{"path":"ä.txt"}' }, extra_content: { signature: 's' } },
    { function: { name: 'quick' } },
  ])
  expect(results.map((result) => result.content)).toEqual(['slow result', 'quick result'])
  // Usage comes before the calls because askModel publishes it as soon as the reply has ended, and
  // calls run only after that. Both calls are announced before either succeeds, which shows that
  // they overlap.
  expect(engine.eventTypes().slice(2)).toEqual([
    'session.execution.started',
    'session.prompt.taken',
    'session.answer.started',
    'session.tool.input.started',
    'session.tool.input.started',
    'session.usage.recorded',
    'session.tool.called',
    'session.tool.called',
    'session.tool.success',
    'session.tool.success',
    'session.answer.started',
    'session.usage.recorded',
    'session.execution.succeeded',
  ])
})

// The name "count" belongs to no known kind, so all 40 calls fall into one group and only the
// limit on concurrency holds them back.
test('many calls of one answer run at most eight at a time, in their order', async () => {
  const begun: number[] = []
  let [running, most] = [0, 0]
  await start({
    answers: [Array.from({ length: 40 }, (_, n) => ({ call: 'count', input: { n } })), ['Done.']],
    plugin: (plugin) =>
      addTool(plugin, 'count', ({ n }) =>
        Effect.gen(function* () {
          begun.push(n)
          // Counts the calls between here and the end of the sleep. Without the sleep each call
          // could finish before the next one starts, and the peak would say nothing about the
          // limit.
          most = Math.max(most, ++running)
          yield* Effect.sleep(5)
          running--
          return { content: `${n}` }
        }),
      ),
  })
  await engine.ask('Go')
  expect(most).toBe(8)
  expect(begun).toEqual(Array.from({ length: 40 }, (_, n) => n))
})

// The five calls form four groups: the first read, both edits, the shell command, the last read. A
// group starts only when the one before it has ended.
test('looks, edits and commands of one answer wait for each other', async () => {
  const change = { path: 'a.txt', oldString: 'old', newString: 'new' }
  await start({
    answers: [
      [
        { call: 'read', input: { path: 'a.txt' } },
        { call: 'Edit', input: change },
        { call: 'edit', input: { ...change, oldString: 'none' } },
        { call: 'shell', input: { command: 'cat a.txt; echo more >> a.txt' } },
        { call: 'read', input: { path: 'a.txt' } },
      ],
      ['Done.'],
    ],
    // Makes the first edit wait for a reply, which holds its group open long enough to see that
    // nothing behind it has started.
    plugin: (plugin) => void plugin.permission.restrict({ action: 'edit', resource: '*', effect: 'ask' }),
  })
  await writeFile(join(engine.folder, 'a.txt'), 'old\n')
  await engine.prompt('Go')
  const { id: requestID, sessionID } = await engine.event('permission.asked')
  await engine.event('session.tool.failed')
  // The read and both edits have been announced. The shell command and the last read are still
  // waiting, although the second edit has already failed.
  expect(engine.eventTypes().filter((type) => type === 'session.tool.called')).toHaveLength(3)
  await Effect.runPromise(engine.engine.permission.reply({ sessionID, requestID, decision: 'once' }))
  await engine.wait()

  const [read, , , printed, again] = engine.model.requests[1]!.body.messages.slice(3)
  // The first read sees the old text, the command prints the edited text before it appends a line,
  // and the last read sees both changes. Any other order would give other contents.
  expect([read, printed, again].map(({ content }) => content)).toEqual(['1| old', 'new', '1| new\n2| more'])
})

test('a hook gives a call another name and other arguments; everybody else sees what the model said', async () => {
  const seen: unknown[] = []
  await start({
    answers: [
      [
        { call: 'Open', input: { path: 'a', lines: { from: 1 } } },
        { call: 'deny', input: {} },
      ],
      ['Done.'],
    ],
    plugin: (plugin) => {
      plugin.tool.hook('execute.before', (event) => {
        // No tool called "deny" is registered. The message of the hook still wins, because the
        // hook runs before the tool is looked up.
        if (event.tool === 'deny') throw new Error('Not today.')
        event.tool = 'look'
        event.input.path = 'b'
        // Changes a nested object on purpose: a shallow copy of the arguments would let this reach
        // the stored call, so it checks that runOwnCall clones them deeply.
        Object.assign(event.input.lines as object, { to: 3 })
      })
      plugin.tool.hook('execute.after', ({ tool, status, result, error }) => {
        seen.push([tool, status, error?.message])
        if (result) result.content = `${result.content}!`
      })
      return addTool(plugin, 'look', (input) => Effect.succeed({ content: JSON.stringify(input) }))
    },
  })
  await engine.ask('Go')

  // The closing hook sees the name that the first hook put in, and it runs for the refused call
  // too.
  expect(seen).toEqual([
    ['look', 'completed', undefined],
    ['deny', 'error', 'Not today.'],
  ])
  const input = { path: 'a', lines: { from: 1 } }
  expect(await engine.event('session.tool.called')).toMatchObject({ name: 'Open', input })
  expect((await engine.transcript())[1]).toMatchObject({
    content: [
      { type: 'tool', name: 'Open', input },
      { type: 'tool-result', name: 'Open', result: { value: '{"path":"b","lines":{"from":1,"to":3}}!' } },
      { type: 'tool', name: 'deny' },
      { type: 'tool-result', name: 'deny', result: { type: 'error', value: 'Not today.' } },
    ],
  })
  // The next request repeats the model's own name and arguments, not the rewritten ones; only the
  // result shows what really ran.
  expect(engine.model.requests[1]!.body.messages[2].tool_calls[0].function).toEqual({
    name: 'Open',
    arguments: JSON.stringify(input),
  })
})

test('a model leaves arguments out as null, a hook as undefined', async () => {
  await start({
    answers: [[{ call: 'read', input: { path: '.', offset: null, limit: 1 } }], ['Done.']],
    plugin: (plugin) =>
      plugin.tool.hook('execute.before', ({ input }) => {
        // The key stays in the object with the value undefined, and decode has to drop it before
        // the schema sees it. Reading the empty folder then succeeds.
        input.limit = undefined
      }),
  })
  await engine.ask('Go')
  expect(await engine.event('session.tool.success')).toMatchObject({ content: [{ text: '(Empty.)' }] })
})

test('a call that comes to nothing fails alone', async () => {
  // Its JSON stops in the middle of a string, and its index keeps it apart from the two calls
  // before it. The crash tool is never run for it: perform fails with the reason that
  // readArguments gave.
  const cutOff = { index: 9, id: 'cut', function: { name: 'crash', arguments: '{"path": "a' } }
  await start({
    answers: [
      [
        { call: 'crash', input: {} },
        { call: 'stop', input: {} },
        { chunk: { choices: [{ delta: { tool_calls: [cutOff] } }] } },
      ],
      ['Never mind.'],
    ],
    plugin: (plugin) =>
      Effect.all([
        addTool(plugin, 'crash', () => Effect.die(new Error('Oops.'))),
        addTool(plugin, 'stop', () => Effect.interrupt),
      ]),
  })
  await engine.ask('Go')
  expect(engine.model.requests[1]!.body.messages.slice(3).map(({ content }) => content)).toEqual([
    'Oops.',
    'Interrupted.',
    'Tool call arguments were not completed.',
  ])
  expect(engine.eventTypes().filter((type) => type === 'session.tool.failed')).toHaveLength(3)
})

test('a tool calls others in its place, under its own name', async () => {
  const ids: string[] = []
  await start({
    answers: [[{ call: 'outer', input: {} }], ['Done.']],
    plugin: (plugin) => {
      // Nested calls pass through perform as well, so this hook sees them, while events and
      // transcript entries come only from runOwnCall.
      plugin.tool.hook('execute.before', ({ id }) => void ids.push(id))
      return Effect.all([
        addTool(plugin, 'outer', (_, { tool }) =>
          Effect.gen(function* () {
            // The failure of a nested call reaches the calling tool as an ordinary error that it
            // can catch. Uncaught, it would fail the outer call.
            const missing = yield* Effect.catch(tool.call('missing', {}), ({ message }) =>
              Effect.succeed({ content: message }),
            )
            const inner = yield* tool.call('inner', { n: 1 })
            return { content: `${missing.content} ${inner.content}` }
          }),
        ),
        addTool(plugin, 'inner', ({ n }, { progress }) => Effect.as(progress({ n }), { content: `inner ${n}` })),
      ])
    },
  })
  await engine.ask('Go')

  const { id, ...called } = await engine.event('session.tool.called')
  expect(called).toMatchObject({ name: 'outer' })
  // Nested calls are numbered under the id of their caller. The unknown tool uses up number 1,
  // because its opening hook runs before the lookup fails.
  expect(ids).toEqual([id, `${id}.1`, `${id}.2`])
  // The progress comes from the inner tool but is reported with the id and name of the outer call,
  // the only one that the model made.
  expect(await engine.event('session.tool.progress')).toMatchObject({ id, name: 'outer', progress: { n: 1 } })
  expect(await engine.event('session.tool.success')).toMatchObject({
    id,
    content: [{ type: 'text', text: 'Unknown tool "missing". inner 1' }],
  })
  expect(engine.eventTypes().filter((type) => type === 'session.tool.success')).toHaveLength(1)
})

test('a provider aims requests elsewhere and ends one at once', async () => {
  const elsewhere = await startChatModelPeer({ answers: [['One ', { until: new Promise(() => {}) }], ['Two.']] })
  // Remembers the replaced requests by identity, to show that the response hook gets the very
  // object that the request hook put in.
  const sent = new WeakSet<Request>()
  let cancel = () => {}
  await start({
    plugin: (plugin) => {
      plugin.session.hook('http.request', (event) => {
        event.request = new Request(`${elsewhere.url}/chat/completions`, event.request)
        sent.add(event.request)
      })
      plugin.session.hook('http.response', (event) => {
        expect(sent.has(event.request)).toBe(true)
        const cancelled = new TransformStream<Uint8Array, Uint8Array>({
          start: (controller) => {
            // Breaks the response body in the middle of the answer, which the peer would otherwise
            // keep open forever.
            cancel = () => controller.error(new Error('steer_preempted_idle_sample'))
          },
        })
        event.response = new Response(event.response.body!.pipeThrough(cancelled), event.response)
      })
      plugin.session.hook('retry', () => expect.unreachable())
    },
  })
  await engine.prompt('Go')
  // Waits for the first text, so that "One " is already part of the answer when the stream breaks.
  // The last request below depends on it.
  await engine.event('session.text.delta')
  cancel()
  await engine.prompt('Rather this')
  expect(await engine.event('session.execution.failed')).toMatchObject({
    error: { message: 'steer_preempted_idle_sample' },
  })

  await engine.wait()
  expect(engine.events.at(-1)).toMatchObject({ type: 'session.execution.succeeded' })
  expect(elsewhere.requests[1]!.body.messages.slice(1)).toMatchObject([
    { content: 'Go' },
    { content: 'One ' },
    { content: 'Rather this' },
  ])
  await elsewhere.close()
})

// The first reply ends without a proper finish, the second is refused with 429, the third
// succeeds. The fourth belongs to the second prompt and is refused with 400, which isn't tried
// again.
test('a broken answer is tried again: none of its calls ran and the model never sees it', async () => {
  const attempts: unknown[] = []
  await start({
    answers: [
      ['Half ', { call: 'look', input: {} }, { end: 'unfinished' }],
      { status: 429, error: 'Slow down.' },
      ['Whole.'],
      { status: 400, error: 'Wrong.' },
    ],
    plugin: (plugin) => {
      plugin.session.hook('retry', (event) => {
        attempts.push([event.attempt, event.error.status, event.decision.retry])
        // Takes the pause out of the retries so that the test doesn't wait for them.
        event.decision.delayMs = 0
      })
      return addTool(plugin, 'look', () => expect.unreachable())
    },
  })
  await engine.ask('Go')

  expect(attempts).toEqual([
    [1, undefined, true],
    [2, 429, true],
  ])
  const [, half, refused, whole] = await engine.transcript()
  expect(half).toMatchObject({
    superseded: true,
    finish: 'error',
    content: [
      { text: 'Half ' },
      { state: { status: 'error' } },
      { result: { value: expect.stringContaining('finish_reason') } },
    ],
  })
  expect(refused).toMatchObject({ superseded: true, error: { status: 429 } })
  expect(whole).toMatchObject({ finish: 'stop' })
  // The third request equals the first: neither the half answer nor the refused one may reach the
  // model, although both stay in the transcript.
  expect(engine.model.requests[2]!.body.messages).toEqual(engine.model.requests[0]!.body.messages)
  expect(engine.eventTypes()).not.toContain('session.tool.failed')
  const starts = engine.events.filter((event) => event.type === 'session.answer.started')
  // Only the first attempt is new. The other two follow an answer marked superseded, which
  // askModel turns into this flag.
  expect(starts.map(({ data }) => data.again)).toEqual([false, true, true])

  await engine.ask('Again')
  // The count of attempts starts at 1 again for the new prompt, and the hook is told even when no
  // retry is planned.
  expect(attempts.at(-1)).toEqual([1, 400, false])
  expect(engine.events.at(-1)).toEqual({
    type: 'session.execution.failed',
    data: { sessionID: engine.sessionID, error: { message: 'Wrong.', status: 400 } },
  })
})

test('a chat that had no room beside others is asked anew, and not shortened', async () => {
  await start({
    answers: [['Hello.'], ['Half ', { chunk: { error: { message: 'Context size has been exceeded.' } } }], ['Whole.']],
    plugin: (plugin) => plugin.session.hook('retry', () => expect.unreachable()),
  })
  await engine.ask('Hi')
  await engine.ask('Go')
  const transcript = await engine.transcript()
  expect(transcript.map(({ type }) => type)).not.toContain('compaction')
  expect(transcript).toContainEqual(
    expect.objectContaining({ error: expect.objectContaining({ message: 'Context size has been exceeded.' }) }),
  )
  // The first request belongs to "Hi", the other two to "Go". Equal messages show that the repeat
  // dropped the half answer and shortened nothing.
  expect(engine.model.requests[2]!.body.messages).toEqual(engine.model.requests[1]!.body.messages)
})

test('what a provider refuses for its pictures is asked again without them, and so are later prompts', async () => {
  // Each picture has 100,006 bytes, so three of them exceed the limit of 300,000 characters below
  // while one alone fits. Writing it as latin1 keeps the first character a single byte, as the PNG
  // signature needs.
  const picture = `\x89PNG\r\n${' '.repeat(100_000)}`
  const paths = ['1.png', '2.png', '3.png']
  const look = (names: readonly string[]) => names.map((path) => ({ call: 'read', input: { path } }))
  const answers = [look(paths), ['They are too many.'], look(['1.png']), ['A heron.']]
  await start({
    model: { capabilities: { tools: true, temperature: true, input: ['text', 'image'], output: ['text'] } },
    // A refused request takes no answer from the list, so the same answer is still there for the
    // attempt without pictures.
    aside: ({ body }) =>
      JSON.stringify(body).length > 300_000 ? { status: 413, error: 'Request Entity Too Large' } : answers.shift(),
    plugin: (plugin) => plugin.session.hook('retry', () => expect.unreachable()),
  })
  for (const name of paths) await writeFile(join(engine.folder, name), picture, 'latin1')
  await engine.ask('Look at them')
  await engine.ask('Look at the first one')
  expect(engine.eventTypes().filter((type) => type === 'session.execution.succeeded')).toHaveLength(2)
  // All four answers were used: a call and a reply for each of the two prompts.
  expect(answers).toEqual([])
})

const never = new Promise<never>(() => {})

const refusal = { status: 503 }
/**
 * Sends a thought and then nothing more, so the attempt stays open until the turn is interrupted.
 */
const silence = [{ think: 'Hm' }, { until: never }]

test.each([
  { end: 'every attempt is refused', answers: [refusal, { status: 400 }], delayMs: 0, outcome: 'failed' },
  { end: 'the turn is stopped between two attempts', answers: [refusal], delayMs: 60_000, outcome: 'interrupted' },
  { end: 'the turn is stopped in a silent attempt', answers: [silence], delayMs: 0, outcome: 'interrupted' },
])('half an answer stands when $end', async ({ answers, delayMs, outcome }) => {
  await start({
    answers: [['Half ', { end: 'lost' }], ...answers, ['Whole.']],
    plugin: (plugin) =>
      plugin.session.hook('retry', ({ attempt, decision }) => {
        // The first retry follows at once. The second waits for delayMs, and 60 seconds leave
        // ample time to interrupt the turn in between.
        decision.delayMs = attempt === 1 ? 0 : delayMs
      }),
  })
  await engine.prompt('Go')
  if (outcome === 'interrupted') {
    const second = async () => (await engine.transcript())[2]
    // Interrupting too early would hit another stage. With a long delay the second attempt must
    // already have failed; with the silent one its thought must have arrived.
    await expect.poll(second).toMatchObject(delayMs ? { finish: 'error' } : { content: [{ text: 'Hm' }] })
    await engine.interrupt()
  }
  await engine.wait()
  expect(engine.events.filter(({ type }) => type === `session.execution.${outcome}`)).toHaveLength(1)
  expect((await engine.transcript())[1]).not.toHaveProperty('superseded')
  await engine.ask('Go on')
  const [, ...said] = engine.model.requests.at(-1)!.body.messages
  // The half answer stays in the conversation since nothing replaced it. The refused attempts and
  // the lone thought leave no trace in it.
  expect(said.map(({ content }) => content)).toEqual(['Go', 'Half ', 'Go on'])
})

test('a model that a hook chooses in vain is ignored, and a cut answer says so', async () => {
  const windows: number[] = []
  await start({
    answers: [['Half an', { end: 'length' }]],
    plugin: (plugin) => {
      plugin.session.hook('experimental.model.resolve', (event) => {
        event.model = { providerID: 'test', id: 'no longer there' }
        event.record = defaultModel('test', 'no longer there')
      })
      plugin.session.hook('context', ({ contextTokens }) => void windows.push(contextTokens))
    },
  })
  await engine.ask('Go')
  expect(engine.model.requests[0]!.body.model).toBe('small')
  // The window is still that of the model which was really used, not one from the record that the
  // hook made up.
  expect(windows).toEqual([32768])
  expect(await engine.event('session.answer.cut')).toMatchObject({ reason: 'length' })
  expect(engine.events.at(-1)).toMatchObject({ type: 'session.execution.succeeded' })
})

test('a session can have a window of its own', async () => {
  const windows: number[] = []
  await start({
    answers: [['Done.']],
    plugin: (plugin) => {
      plugin.session.hook('experimental.model.resolve', (event) => {
        // Keeps the model and replaces only its limits. The context hook then gets 8192, because
        // contextFor takes contextTokens from the resolved model.
        event.record = { ...defaultModel('test', 'small'), limit: { context: 8192, output: 1024 } }
      })
      plugin.session.hook('context', ({ contextTokens }) => void windows.push(contextTokens))
    },
  })
  await engine.ask('Go')
  expect(windows).toEqual([8192])
})

test('prompts of a running session and corrections of its last answer belong to one execution', async () => {
  const steered = Promise.withResolvers<void>()
  await start({
    answers: [['First.', { until: steered.promise }], ['Second.'], ['Third.']],
    plugin: (plugin) => {
      plugin.session.hook('prompt', (event) => {
        event.prompt.text += '!'
      })
      let checked = false
      plugin.session.hook('experimental.idle', ({ sessionID }) => {
        // Without this flag the hook would add a correction after every answer and the session
        // would never come to rest.
        if (checked) return
        checked = true
        return plugin.session.synthetic({ sessionID, text: 'Check it', resume: true })
      })
    },
  })
  await engine.prompt('One')
  await engine.event('session.text.delta')
  await engine.prompt('Two')
  steered.resolve()
  await engine.wait()

  const said = (await engine.transcript()).map((message) =>
    message.type === 'assistant' ? message.parts[0]!.text : 'text' in message ? message.text : message.type,
  )
  // "Two!" arrives while the first answer is held open, and is answered next. "Check it" carries
  // no exclamation mark, so synthetic messages don't pass through the prompt hook.
  expect(said).toEqual(['One!', 'First.', 'Two!', 'Second.', 'Check it', 'Third.', 'idle'])
  expect(engine.eventTypes().filter((type) => type.startsWith('session.execution'))).toEqual([
    'session.execution.started',
    'session.execution.succeeded',
  ])
})

test('a session without a title is named after its first prompt', async () => {
  await start({
    answers: [['Hello.']],
    // Recognises the title request by the tag that nameSession puts around the prompt. The reply
    // has quotation marks and a second line, both of which must be gone from the title.
    aside: ({ body }) =>
      body.messages.at(-1).content.includes('<message>') ? ['"Greeting"\nas you wished'] : undefined,
  })
  const { sessions } = engine.engine
  const { id: sessionID } = await Effect.runPromise(sessions.create({ location: { directory: engine.folder } }))
  await Effect.runPromise(sessions.prompt({ sessionID, text: 'Hi' }))
  expect(await engine.event('session.renamed')).toEqual({ sessionID, title: 'Greeting' })
  expect(await Effect.runPromise(sessions.get({ sessionID }))).toMatchObject({ title: 'Greeting' })
})
