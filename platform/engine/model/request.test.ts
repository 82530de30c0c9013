/*
 * Runs the model request code against a peer that plays the model's server, and checks what
 * reaches that server, which pieces come out and how the answer or failure ends. A test first
 * calls `start` with the peer's answers, because `send` takes the base URL from that peer and the
 * cleanup closes it. `send` gathers what it receives in `pieces`, which is emptied before each
 * test, as the hooks are made anew.
 */
import { Effect, Fiber } from 'effect'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Answer, type ChatModelOptions, type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { defaultModel, emptyProvider } from '../contract/plugin.ts'
import { makeHooks } from '../hooks/hooks.ts'
import type { AnswerPiece, FailedRequest, ModelRequest } from '../parts.ts'
import { makeModelRequests } from './request.ts'

let model: ChatModelPeer
let hooks: ReturnType<typeof makeHooks>
let pieces: AnswerPiece[]

beforeEach(() => {
  hooks = makeHooks()
  pieces = []
})
afterEach(() => model.close())

const start = async (options: ChatModelOptions) => {
  model = await startChatModelPeer({ apiKey: 'key', ...options })
}

/**
 * The prices are per million tokens. `more` is spread last, so a test can replace any field of the
 * request.
 */
const send = (more: Partial<ModelRequest> = {}) =>
  makeModelRequests({ hooks }).send(
    {
      sessionID: 'ses_1',
      messageID: 'msg_00000001',
      kind: 'primary',
      to: {
        provider: { ...emptyProvider('test'), settings: { baseURL: model.url, apiKey: 'key' } },
        model: { ...defaultModel('test', 'small'), cost: [{ input: 1, output: 10, cache: { read: 0.1, write: 0 } }] },
      },
      system: [],
      tools: {},
      messages: [{ role: 'user', content: 'Hello' }],
      ...more,
    },
    (piece) => pieces.push(piece),
  )

test('a streamed answer with two calls, cut anywhere', async () => {
  const usage = {
    prompt_tokens: 1000,
    completion_tokens: 50,
    prompt_tokens_details: { cached_tokens: 900 },
    completion_tokens_details: { reasoning_tokens: 20 },
  }
  // Packets this small split the stream within its lines, yet the pieces expected below hold whole
  // characters.
  await start({
    packetSize: 7,
    answers: [
      [
        { think: 'Zwei Dateien…' },
        'Ich lese ',
        'beide 📖',
        { call: 'read', input: { path: 'ä' }, extras: { extra_content: { signature: 'x' } } },
        { call: 'read', input: { path: 'b' } },
        { end: 'stop', usage },
      ],
    ],
  })
  // The peer ends with `stop`, but an answer with calls is expected to finish as `tool_calls`.
  // Output is 50 less the 20 of reasoning. The cost is 100 fresh tokens × 1 + 900 cached × 0.1 +
  // 50 × 10 = 690 millionths, and the window holds 1000 + 30 + 20 = 1050.
  expect(await Effect.runPromise(send())).toEqual({
    finish: 'tool_calls',
    callMetadata: { call_0_00000001: { extra_content: { signature: 'x' } } },
    usage: { tokens: { input: 1000, output: 30, reasoning: 20, cache: { read: 900, write: 0 } }, cost: 0.00069 },
    contextTokens: 1050,
  })
  // Call ids join the call's position with the end of the message's id. A `call` piece comes
  // before its arguments, whose deltas join to the JSON text, here `{"path":"ä"}`.
  expect(pieces).toEqual([
    { type: 'reasoning', delta: 'Zwei Dateien…' },
    { type: 'text', delta: 'Ich lese ' },
    { type: 'text', delta: 'beide 📖' },
    { type: 'call', id: 'call_0_00000001', name: 'read' },
    { type: 'arguments', id: 'call_0_00000001', delta: '{"path' },
    { type: 'arguments', id: 'call_0_00000001', delta: '":"ä"}' },
    { type: 'call', id: 'call_1_00000001', name: 'read' },
    { type: 'arguments', id: 'call_1_00000001', delta: '{"path' },
    { type: 'arguments', id: 'call_1_00000001', delta: '":"b"}' },
  ])
})

test('half a character is neither sent nor handed to plugins', async () => {
  await start({ answers: [['Hi.']] })
  hooks.register('plugin', 'http.request', ({ body, request }) =>
    Effect.promise(async () => {
      expect(body).toMatchObject({ model: 'small', messages: [{ content: 'Hello \uFFFD' }] })
      // The request's stream turns the body into JSON only when it is read. Reading a clone leaves
      // the request itself unread.
      expect(await request.clone().json()).toEqual(body)
    }),
  )
  // The emoji takes two UTF-16 units, so the slice leaves its first half alone. `wellFormed`
  // replaces that with U+FFFD before the hooks run.
  await Effect.runPromise(send({ messages: [{ role: 'user', content: 'Hello \u{1F600}'.slice(0, -1) }] }))
  expect(model.requests[0]!.body.messages).toEqual([{ role: 'user', content: 'Hello \uFFFD' }])
})

test('an answer that is not streamed, without usage', async () => {
  const completion = { choices: [{ message: { role: 'assistant', content: 'Hi.' }, finish_reason: 'length' }] }
  await start({ answers: [{ status: 200, body: completion }] })
  // Without usage the window is estimated: the prompt counts 32 bytes with its keys, which is 8
  // tokens, and the 3 bytes of the answer round up to 1.
  expect(await Effect.runPromise(send())).toMatchObject({ finish: 'length', contextTokens: 9 })
  expect(pieces).toEqual([{ type: 'text', delta: 'Hi.' }])
})

/**
 * The test's name, what the peer answers, and the fields that the failure must have; other fields
 * aren't compared.
 */
const failures: [string, Answer, Partial<FailedRequest>][] = [
  [
    'an error status',
    { status: 429, error: 'Slow down.', headers: { 'retry-after': '2' } },
    { message: 'Slow down.', status: 429, retryAfterMs: 2000 },
  ],
  ['a status without a message', { status: 502, body: 'Bad gateway' }, { message: 'Bad gateway', status: 502 }],
  ['an error in a list', { status: 400, body: [{ error: { message: 'No.' } }] }, { message: 'No.', status: 400 }],
  ['a status without a word', { status: 500, body: {} }, { message: 'HTTP 500', status: 500 }],
  [
    'an error in the middle of an answer',
    ['Half a ', { chunk: { error: { message: 'Overloaded.', code: 503 } } }],
    { message: 'Overloaded.', status: 503 },
  ],
  [
    'an answer without an end',
    ['Half a ', { end: 'unfinished' }],
    { message: 'Model stream ended without finish_reason.', type: 'incomplete-stream', network: true },
  ],
  [
    'an answer in an unknown form',
    { status: 200, body: { choices: [{ text: 'Hi.', finish_reason: 'stop' }] } },
    { message: expect.stringContaining(`The model's answer can't be read: {"text":"Hi."`) },
  ],
  [
    'a text that is none',
    [{ chunk: { choices: [{ delta: { content: { words: ['Hi'] } } }] } }],
    { message: expect.stringContaining(`can't be read: {"words":["Hi"]}`) },
  ],
  ['a fault that is told as the end', ['Half a ', { end: 'error' }], { type: 'error', network: true }],
  ['a lost connection', ['Half a ', { end: 'lost' }], { message: 'terminated: other side closed', network: true }],
]
test.each(failures)('%s is a failure', async (_, answer, failure) => {
  await start({ answers: [answer] })
  // `Effect.flip` turns the failure into the result, so a request that succeeds would reject here
  // and fail the test.
  expect(await Effect.runPromise(Effect.flip(send()))).toMatchObject(failure)
})

test('a plugin aims the request elsewhere, knows its answer by it, and cancels it', async () => {
  // The promise never resolves, so the answer stays open until the plugin cancels it.
  await start({ answers: [['Hel', { until: new Promise(() => {}) }]] })
  const cancel = new AbortController()
  const cancelled = new WeakMap<Request, AbortController>()
  hooks.register('plugin', 'http.request', (event) => {
    const { method, headers, signal } = event.request
    // As this isn't the engine's own request, its body is sent as written here. The joined signal
    // keeps the engine's interrupt working beside the plugin's cancel.
    const request = new Request(`${model.url}/elsewhere/chat/completions`, {
      method,
      headers,
      body: JSON.stringify({ stream: true, messages: [{ role: 'user', content: 'Shaped' }] }),
      signal: AbortSignal.any([signal, cancel.signal]),
    })
    // The response hook finds the controller only if it is given this very object, not a copy of
    // it.
    cancelled.set(request, cancel)
    event.request = request
  })
  hooks.register('plugin', 'http.response', (event) => {
    const controller = cancelled.get(event.request)
    // The delay lets the hook return first, so the abort strikes while the answer is being read.
    // It isn't counted as a network failure.
    setTimeout(() => controller?.abort(new Error('Enough.')), 10)
  })
  expect(await Effect.runPromise(Effect.flip(send()))).toMatchObject({ message: 'Enough.', network: undefined })
  expect(model.requests[0]?.body.messages).toEqual([{ role: 'user', content: 'Shaped' }])
})

test('a plugin refuses the request', async () => {
  // No answer is needed, since a refusing hook ends the effect before anything is fetched.
  await start({})
  hooks.register('plugin', 'http.request', () => Effect.fail(new Error('Log in first.')))
  expect(await Effect.runPromise(Effect.flip(send()))).toMatchObject({ message: 'Log in first.', refused: true })
})

test('an interrupt hangs up', async () => {
  await start({ answers: [['Hel', { until: new Promise(() => {}) }]] })
  const fiber = Effect.runFork(send())
  // Interrupting earlier could stop the effect before it had a connection to close.
  const request = await model.request(1)
  await Effect.runPromise(Fiber.interrupt(fiber))
  await request.closed
})
