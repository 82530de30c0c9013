/*
 * Checks the provider against a test engine whose model server plays back a list of answers in
 * order. `start` points every backend at that server, so a test chooses the backend by model id
 * alone and overrides only the options it is about. The number and order of the answers matter:
 * retries and summaries use them up just as prompts do. What was sent is read from the server's
 * `requests`, and what a person would see from mocked callbacks.
 */
import { Effect } from 'effect'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import type { ChatModelOptions } from '#test/peers/chat-model.ts'
import { makes, startForeignServer } from '#test/peers/foreign-servers.ts'
import { servedModel } from '../../local-servers/qwen4/served-model.ts'
import { probeErgoEndpoint } from '../status/ergo-status.ts'
import type { QuorlixProviderOptions } from './options.ts'
import { QuorlixLocalProvider } from './quorlix-provider.ts'
import { assertErgoServerUrl, assertQuorlixLoopbackUrl, ergoHealthUrl } from './server-urls.ts'

/**
 * One engine at a time, shared with `start` and closed after each test. A test that starts a
 * second one has to close the first by itself.
 */
let run: Awaited<ReturnType<typeof startTestEngine>> | undefined
afterEach(async () => {
  await run?.close()
  run = undefined
})

async function start(
  model: string,
  answers: ChatModelOptions['answers'],
  options: Partial<QuorlixProviderOptions> = {},
) {
  // Reads `run` only when called, because the address isn't known until the engine has started.
  // The provider has to exist before that, as it is the engine's plugin.
  const here = async () => run!.model.url
  const provider = QuorlixLocalProvider({
    ensureServerBaseUrl: here,
    ensureQwen4ServerBaseUrl: here,
    ensureErgoLocalServerBaseUrl: here,
    resolveErgoServerBaseUrl: () => run!.model.url,
    ...options,
  })
  run = await startTestEngine({ answers, config: { model: `quorlix/${model}` }, plugin: provider.effect })
  return run
}

// Each row gives the model, the phase told when the request is sent, and the fields that its
// shaper must have set. No effort is configured, so they follow from the default "medium": Qwen4
// gets "high", Zuzurav "medium".
test.each([
  ['qwen4-35b-a3b', 'Sending prompt…', { temperature: 0, reasoning_effort: 'high' }],
  ['ergo-e32-maya-s', 'Prefilling prompt…', {}],
  ['ergo-1.1t', 'Waiting for response…', {}],
  ['zuzurav-2-mini', 'Prefilling prompt…', { temperature: 0.6, reasoning_effort: 'medium' }],
])('%s is asked as it likes it', async (model, phase, body) => {
  const onTurnStatus = vi.fn()
  const { ask, model: server } = await start(model, [['Hello.']], { onTurnStatus, getErgoApiKey: () => 'bearer mine' })
  await ask('Hi')
  const [request] = server.requests
  expect(request!.body).toMatchObject({ model, ...body })
  // A key is configured in all four cases, but only the remote Ergo backend has a `getApiKey`. The
  // others must send no authorization at all.
  expect(request!.headers.authorization).toBe(model === 'ergo-1.1t' ? 'bearer mine' : undefined)
  // Two statuses in all: one for the start, whose words don't matter here, and one for the
  // sending.
  expect(onTurnStatus.mock.calls.map(([status]) => status.phase)).toEqual([expect.any(String), phase])
})

test('a person reads what answers, and after a step that the work goes on', async () => {
  const onTurnStatus = vi.fn()
  // The tool call makes the turn take two requests, so that the second one counts as a step.
  const answers = [[{ call: 'glob', input: { pattern: '*' } }], ['Nothing is there.']]
  const served = servedModel({}, { name: 'llama3', contextTokens: null, takesTools: true })
  const names = { getQwen4ModelDisplayName: () => 'llama3', getServedModel: () => served }
  const { ask } = await start('qwen4-35b-a3b', answers, { onTurnStatus, ...names })
  await ask('Look around.')
  // No " · Local" between name and size, as this is the person's own server.
  const size = expect.stringMatching(/^llama3 \(~\d+ KB\)$/)
  // The start is told once. The second step keeps the detail with the size, but its phase becomes
  // "Working". The served name comes only with the sending, as it isn't part of the starting
  // status.
  expect(onTurnStatus.mock.calls.map(([{ phase, detail, servedName }]) => [phase, detail, servedName])).toEqual([
    ['Preparing llama3…', 'Checking your own server', undefined],
    ['Sending prompt…', size, 'llama3'],
    ['Working', size, 'llama3'],
  ])
})

test('a server that holds less than it has told goes on answering', async () => {
  const served = servedModel({}, { name: 'llama3', contextTokens: 131_072, takesTools: true })
  // The server has told 131,072 tokens, but refuses with a limit of 8193 when the request asks for
  // 16,384 of output.
  const error = '`inputs` tokens + `max_tokens` must be <= 8193. Given: 300 `inputs` tokens and 16384 `max_tokens`'
  const answers = [{ status: 422, error }, ['A summary.'], ['Hello.'], ['Yes.']]
  const options = { getQwen4ContextLimit: () => 131_072, getServedModel: () => served }
  const { ask, model } = await start('qwen4-35b-a3b', answers, options)
  for (const prompt of ['Hi', 'Are you there?']) await ask(prompt)
  // Four requests for two prompts: the refused one, the summary, the first prompt again and the
  // second prompt. After the refusal `max_tokens` is left out, and stays out in the next turn.
  expect(model.requests.map(({ body }) => 'max_tokens' in body)).toEqual([true, false, false, false])
})

test('only servers of this program are started again', async () => {
  const restartQwen4Server = vi.fn(async () => {})
  // The first prompt uses two answers, a lost connection and, after the restart, "Hello.". The
  // second prompt meets the last lost connection.
  const local = await start('qwen4-35b-a3b', [[{ end: 'lost' }], ['Hello.'], [{ end: 'lost' }]], { restartQwen4Server })
  await local.ask('Hi')
  expect(restartQwen4Server).toHaveBeenCalledOnce()
  // From now on the restart itself fails, and its message must replace that of the lost
  // connection.
  restartQwen4Server.mockRejectedValue(new Error('The GPU is full.'))
  await local.ask('And now?')
  expect((await local.event('session.execution.failed')).error.message).toBe('The GPU is full.')
  // The next `start` overwrites `run`, so `afterEach` would close only the second engine.
  await local.close()

  const askErgoServer = vi.fn(async () => {})
  // Ergo has no restart. The 503 is tried again after a pause, while the lost connection, which
  // has no status, ends the turn: two requests in all.
  const remote = await start('ergo-1.1t', [{ status: 503 }, [{ end: 'lost' }]], { askErgoServer })
  await remote.ask('Hi')
  expect(remote.model.requests).toHaveLength(2)
  // Once and not twice: a 503 still is an answer from the server, so only the lost connection
  // leads to a new look.
  expect(askErgoServer).toHaveBeenCalledOnce() // it is no longer shown as connected
})

test('what a template refuses is sent again in a form that it takes', async () => {
  const refusal = { status: 400, error: 'Conversation roles must alternate user/assistant/…' }
  // The bare 400 ends the first turn without an answer. The second turn therefore holds two user
  // messages in a row, which the second refusal complains of.
  const { ask, model } = await start('qwen4-35b-a3b', [{ status: 400 }, refusal, ['Hello.']])
  await ask('Hi')
  await ask('Are you there?')
  // Leaves out the first message of each request, so that only the conversation is compared.
  const said = model.requests.map(({ body }) => body.messages.slice(1).map(({ content }) => content))
  // The refused form and the one that follows it: both prompts are joined into one user message,
  // with an empty line between them.
  expect(said.slice(1)).toEqual([['Hi', 'Are you there?'], ['Hi\n\nAre you there?']])
})

test('only the answer of a turn tells how it comes along', async () => {
  const [onStreamProgress, onTelemetry] = [vi.fn(), vi.fn()]
  const answers = [['Hello.'], ['They greeted each other.'], ['A pear.']]
  // Read through the closure at each request, so a change takes effect for the next prompt.
  let isAside = false
  const { ask, engine, model, sessionID, wait } = await start('qwen4-35b-a3b', answers, {
    isAside: () => isAside,
    onStreamProgress,
    onTelemetry,
  })
  await ask('Hi')
  expect(onStreamProgress).toHaveBeenCalledOnce()
  await Effect.runPromise(engine.sessions.compact({ sessionID }))
  await wait()
  // The turn and the summary are both counted, but only the turn has reported progress.
  expect(onTelemetry).toHaveBeenCalledTimes(2)
  expect(onStreamProgress).toHaveBeenCalledOnce()
  isAside = true
  await ask('What is that?')
  // The turn carries no mark. The summary gets it because it isn't a turn, the last prompt because
  // `isAside` says so.
  expect(model.requests.map(({ headers }) => headers['x-vantrel-aside'])).toEqual([undefined, '1', '1'])
})

test.each(makes)('a server that the person has named is asked for its own model: %s', async (make) => {
  const server = await startForeignServer(make)
  onTestFinished(server.close)
  const { maxCtx, reachable, served } = await probeErgoEndpoint(server.url, null)
  expect(reachable).toBe(true)
  // The answers are empty as the engine's own model server isn't used here: the override leads to
  // the foreign one.
  const { ask, events } = await start('ergo-1.1t', [], {
    resolveErgoServerBaseUrl: () => server.url,
    getErgoContextLimit: () => maxCtx ?? undefined,
    getErgoModel: () => served,
  })
  await ask('Hi')
  expect(events.at(-1)?.type).toBe('session.execution.succeeded')
})

test('without an Ergo server nothing is sent', async () => {
  const { ask, event, model } = await start('ergo-1.1t', [], { resolveErgoServerBaseUrl: () => '' })
  await ask('Hi')
  const { error } = await event('session.execution.failed')
  // The error comes from turning the address into an endpoint, which happens before a request is
  // built. So the turn fails and the list of requests stays empty.
  expect(error.message).toBe('Quorlix Zozi 1.1R requires a configured server URL (e.g. http://127.0.0.1:8091/v1).')
  expect(model.requests).toEqual([])
})

test('addresses', () => {
  // Spaces and the last slash are dropped, and `/v1` isn't added a second time.
  expect(assertErgoServerUrl(' https://ergo.corp/v1/ ')).toBe('https://ergo.corp/v1/chat/completions')
  expect(assertErgoServerUrl('http://ergo.corp')).toBe('http://ergo.corp/v1/chat/completions')
  // Only the `/v1` at the end gives way to `/health`; a path before it stays.
  expect(ergoHealthUrl('http://ergo.corp/api/v1')).toBe('http://ergo.corp/api/health')
  expect(ergoHealthUrl('http://ergo.corp')).toBe('http://ergo.corp/health')
  expect(() => assertErgoServerUrl('ftp://ergo.corp')).toThrow('must use http:// or https:// (got ftp:).')
  expect(assertQuorlixLoopbackUrl('http://localhost:1/v1')).toBe('http://localhost:1/v1/chat/completions')
  // An address in a private network isn't this computer. The next line shows that the right host
  // isn't enough either: it has to be plain http.
  expect(() => assertQuorlixLoopbackUrl('http://10.0.0.1/v1')).toThrow('got "10.0.0.1".')
  expect(() => assertQuorlixLoopbackUrl('https://127.0.0.1/v1')).toThrow('(got https:).')
})
