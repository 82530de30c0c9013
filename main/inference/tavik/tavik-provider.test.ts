/*
 * Runs the provider inside a test engine against a scripted model server, and checks both what the
 * model is sent and what the person gets to see. Each test gives the answers in the order in which
 * requests will use them up, then prompts and looks at the recorded requests, events or
 * transcript. The engine is held in one shared variable that the start helper fills and the hook
 * after each test closes, so a test that starts two has to close the first itself.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import type { ChatModelOptions } from '#test/peers/chat-model.ts'
import type { InferenceRoute } from '../../exec/routing/route.ts'
import type { InferenceTelemetry } from '../../host/ipc/telemetry.ts'
import { parseQwen4Health } from '../../local-servers/qwen4/health.ts'
import { servedModel } from '../../local-servers/qwen4/served-model.ts'
import type { TavikProviderOptions } from './options.ts'
import { TavikLocalProvider } from './tavik-provider.ts'

let run: Awaited<ReturnType<typeof startTestEngine>>
afterEach(() => run.close())

async function start(answers: ChatModelOptions['answers'], options: Partial<TavikProviderOptions> = {}, script = {}) {
  // The address is read only when the provider asks for it, because the engine is assigned two
  // lines further down. Options of a test come last and replace this default, even with undefined.
  const provider = TavikLocalProvider({ ensureQwen4ServerBaseUrl: async () => run.model.url, ...options })
  const config = { model: 'agent-tavik/agent-tavik' }
  run = await startTestEngine({ answers, config, plugin: provider.effect, ...script })
}

/**
 * A part that is not text appears as the name of its type. "reasoningDone." therefore means a
 * thought followed by the text "Done."
 */
const lastText = async () => {
  const answer = (await run.transcript()).findLast((message) => message.type === 'assistant')
  return answer?.content.map((part) => (part.type === 'text' ? part.text : part.type)).join('')
}

test('a call in the text is made, and its result goes back', async () => {
  const telemetry: InferenceTelemetry[] = []
  const onTurnStatus = vi.fn()
  const call = '<tool_call><function=read>\n<parameter=path>\nnotes.md\n</parameter>\n</function></tool_call>'
  await start([['I look.\n', call], ['It says hello.']], {
    onTelemetry: (record) => telemetry.push(record),
    onTurnStatus,
    getQwen4ModelDisplayName: () => 'llama3',
  })
  await writeFile(path.join(run.folder, 'notes.md'), 'hello')
  await run.ask('What do my notes say?')

  const [first, second] = run.model.requests
  expect(first!.headers).toMatchObject({ 'x-vantrel-client': 'agent-tavik-quorlix-v1' })
  expect(first!.headers).not.toHaveProperty('authorization')
  expect(first!.body).toMatchObject({ model: 'qwen4-35b-a3b', temperature: 0, reasoning_effort: 'low' })
  // The second request ends with the call that was read out of the text, now in structured form,
  // and the result of that call. The line breaks around the parameter are not part of its value.
  const [{ tool_calls }, result] = second!.body.messages.slice(-2)
  expect(tool_calls[0].function).toEqual({ name: 'read', arguments: '{"path":"notes.md"}' })
  expect(result.content).toContain('hello')
  expect(await lastText()).toBe('It says hello.')
  // The list has to match in length too, so each of the two requests leaves exactly one record.
  expect(telemetry).toMatchObject([
    { sessionId: run.sessionID },
    { completionTokens: 5, promptTokens: 20, servedName: 'llama3' },
  ])
})

test('a call that lacks a brace is made, and of one that makes no sense the model hears', async () => {
  // The outer closing brace is left out here. Input that ends in one brace thus makes a call that
  // lacks one, and input that ends in two makes a complete call.
  const call = (name: string, input: string) => [`<tool_call>{"name": "${name}", "arguments": ${input}</tool_call>`]
  // The braces are right here, but the bare quotes around "hi" end the string too early, so it
  // can't be told for certain what was meant.
  const unclear = call('write', '{"path": "b.md", "content": "Say "hi"."}}')
  await start([call('read', '{"path": "notes.md"}'), unclear, call('raed', '{"path": "notes.md"}}'), ['Done.']])
  await writeFile(path.join(run.folder, 'notes.md'), 'hello')
  await run.ask('What do my notes say?')
  // The last request carries the whole conversation, so the results stand in the order of the
  // calls: a file that was read, arguments that were refused, and a tool name that doesn't exist.
  const results = run.model.requests.at(-1)!.body.messages.filter(({ role }) => role === 'tool')
  expect(results.map(({ content }) => content)).toEqual([
    expect.stringContaining('hello'),
    expect.stringContaining('Invalid arguments for write'),
    expect.stringContaining('raed'),
  ])
  expect(await lastText()).toBe('Done.')
})

test('whoever steers cuts the answer short, and nobody asks again', async () => {
  const cancellers: ((() => void) | null)[] = []
  // A promise that never settles keeps the answer open after its first word, so only the canceller
  // can end it.
  await start([['Half ', { until: new Promise(() => {}) }]], {
    registerActiveStreamCanceller: (_, cancel) => cancellers.push(cancel),
  })
  await run.prompt('Tell me a story.')
  await run.event('session.text.delta')
  cancellers.at(-1)!()
  const { error } = await run.event('session.execution.failed')
  expect(error.message).toContain('steer_preempted_idle_sample')
  // One canceller was registered and then withdrawn with null. A second request would have
  // registered another.
  expect(cancellers.map(Boolean)).toEqual([true, false])
  expect(await lastText()).toBe('Half ')
})

test('a server that has failed is started again, and the person sees it', async () => {
  const restartQwen4Server = vi.fn(async () => run.model.url)
  const onTurnStatus = vi.fn()
  const getQwen4StartupStatus = () => ({ phase: 'Starting…' })
  const refusal = { status: 400, error: 'Roles must alternate.' } // counts for itself
  // Three failures in a row: a refusal, a server that is unavailable, and an answer whose
  // connection is lost midway.
  const failures = [refusal, { status: 503 }, [{ end: 'lost' }]] as const
  await start([...failures, ['Here.'], [{ end: 'lost' }]], { restartQwen4Server, onTurnStatus, getQwen4StartupStatus })
  await run.ask('Are you there?')
  expect(await lastText()).toBe('Here.')
  // Two restarts for three failures: the refused request is tried again without one, since the
  // server itself was working.
  expect(restartQwen4Server.mock.calls).toEqual([[run.sessionID], [run.sessionID]])
  expect(onTurnStatus).toHaveBeenCalledWith({ phase: 'Starting…', sessionId: run.sessionID })

  // The fifth answer is lost as well, and this time the restart fails. The person then reads the
  // reason of the restart and not that of the lost connection.
  restartQwen4Server.mockRejectedValue(new Error('The GPU is full.'))
  await run.ask('And now?')
  expect((await run.event('session.execution.failed')).error.message).toBe('The GPU is full.')
})

test('a model that thinks for too long has to act', async () => {
  const long = { think: 'x'.repeat(2000) }
  // The first answer never ends by itself, so the test can only go on if the thought is cut off.
  const answers = [[long, { until: new Promise(() => {}) }], ['Done.'], ['Again.']]
  const getServedModel = () => servedModel({ architecture: 'qwen4exp', thinkingControl: 'always' })
  await start(answers, { getServedModel }, { packetSize: 99 })
  await run.ask('Think hard.')
  expect(await lastText()).toBe('reasoningDone.')
  await run.ask('And now?')
  // Three requests for two questions: the second one takes the place of the cut answer and turns
  // thinking off in both ways.
  const [, recovery, next] = run.model.requests.map(({ body }) => body)
  expect(recovery).toMatchObject({ reasoning_effort: 'off', enable_thinking: false })
  expect(recovery!.messages.at(-1).content).toContain('<thinking_cap_carry_forward>')
  // The carried thought belongs to the recovery request alone. It must not stay in the
  // conversation, where later turns would read it again.
  expect(next!.messages.map(({ content }: { content: string }) => content).join()).not.toContain('carry_forward')
})

const imported = { status: 'ok', engine: 'quorlix', architecture: 'llama', thinking_control: 'always' }
test.each([
  ['a server of another make', servedModel({}, { contextTokens: 16_384, takesTools: true })],
  ['an imported model without a switch', servedModel(parseQwen4Health(imported)!)],
])('%s may think: told to stop it would only begin anew', async (_, model) => {
  // The thought is four times as long as the one that is cut above, yet it runs on to "Done." Only
  // one answer is scripted, so a cut would have left the next request without any.
  await start([[{ think: 'x'.repeat(8000) }, 'Done.']], { getServedModel: () => model })
  await run.ask('Think hard.')
  expect(await lastText()).toBe('reasoningDone.')
})

test('a template that refuses what follows long thoughts gets it in plain form', async () => {
  const long = { think: 'x'.repeat(2000) }
  const refusal = { status: 400, error: 'Conversation roles must alternate.' }
  // The second entry refuses the recovery request, and the third answers its plainer repetition.
  await start([[long, { until: new Promise(() => {}) }], refusal, ['Done.']])
  await run.ask('Think hard.')
  expect(await lastText()).toBe('reasoningDone.')
  // The note is now joined to the person's own words in one message, instead of following them as
  // a message of its own.
  expect(run.model.requests.at(-1)!.body.messages.at(-1).content).toMatch(/^Think hard\.\n\n<thinking_cap/)
})

test('whoever steers also cuts short the answer that has taken the place of long thoughts', async () => {
  const cancellers: ((() => void) | null)[] = []
  const forever = { until: new Promise(() => {}) }
  await start(
    [
      [{ think: 'x'.repeat(2000) }, forever],
      ['Half ', forever],
    ],
    {
      registerActiveStreamCanceller: (_, cancel) => cancellers.push(cancel),
    },
  )
  await run.prompt('Think hard.')
  // The first answer has only thoughts, so a piece of text shows that the second one is already
  // being streamed.
  await run.event('session.text.delta')
  cancellers.at(-1)?.()
  expect((await run.event('session.execution.failed')).error.message).toContain('steer_preempted_idle_sample')
})

test('another computer gets signed requests without secrets, and is told to stop', async () => {
  const cancelRequest = vi.fn(async () => true)
  const onRouteTelemetry = vi.fn()
  // This is a function because the address of the model exists only once the engine has started.
  const route = () =>
    ({
      kind: 'remote_tailnet',
      hostId: 'studio',
      hostLabel: 'Studio',
      baseUrl: run.model.url,
      sessionCacheKey: 'cache',
      secretEgressPolicy: 'scrub_secrets',
      failoverPolicy: 'ask',
      // The length of the body serves as the signature. Comparing it with content-length below
      // shows that the signed text is the one that was sent, which works as long as the body is
      // plain ASCII.
      signRequest: async (_method, _path, body) => ({ requestId: 'r1', headers: { 'x-signed': `${body.length}` } }),
      cancelRequest,
    }) as Partial<InferenceRoute> as InferenceRoute
  const ensureQwen4ServerBaseUrl = vi.fn()
  await start([['Half', { until: new Promise(() => {}) }]], {
    resolveInferenceRoute: async () => route(),
    onRouteTelemetry,
    ensureQwen4ServerBaseUrl,
  })
  await run.prompt('My password=hunter2 does not work.')
  await run.event('session.text.delta')
  await run.interrupt()

  const { headers, body } = await run.model.request(1)
  expect(headers).toMatchObject({
    'x-vantrel-client': 'agent-tavik-quorlix-split-v1',
    'x-vx-session-key': 'cache',
    'x-signed': headers['content-length'],
  })
  // The secret is replaced before the request leaves, and the telemetry counts that one
  // replacement.
  expect(body.messages.at(-1).content).toBe('My password=[REDACTED] does not work.')
  expect(onRouteTelemetry.mock.calls[0]![0]).toMatchObject({ location: 'remote_tailnet', scrubbedSecretsCount: 1 })
  // The id is the one that the signer gave out, so the other computer can tell which request to
  // stop.
  expect(cancelRequest).toHaveBeenCalledWith('r1')
  // With a route to another computer the server on this one isn't even started.
  expect(ensureQwen4ServerBaseUrl).not.toHaveBeenCalled()
})

test('a subagent asks where its conversation does', async () => {
  const resolveInferenceRoute = vi.fn(async () => null)
  const input = { agent: 'general', description: 'Look', prompt: 'Look around.' }
  await start([[{ call: 'subagent', input }], ['One.'], ['Two.'], ['Three.']], { resolveInferenceRoute })
  await run.ask('Let somebody look.')
  // The subagent's answer wakes the conversation once more.
  await run.model.request(4)
  await run.wait()
  // All four requests ask with the id of the root session, the subagent's included, so a
  // conversation and its helpers go to the same computer.
  expect(resolveInferenceRoute.mock.calls).toEqual(Array(4).fill([run.sessionID]))
})

test('an echo answers where nobody has a model, or while it does not start', async () => {
  // Undefined takes the default away. With neither a server nor a route, the mode `auto` chooses
  // the echo.
  await start([], { ensureQwen4ServerBaseUrl: undefined })
  for (const [prompt, answer] of [
    ['Ping!', 'pong'],
    ['pong', 'ping'],
    ['<context_delta>x</context_delta> hello', 'pong: hello'],
    ['x'.repeat(300), `pong: ${'x'.repeat(240)}…`],
  ] as const) {
    await run.ask(prompt)
    expect(await lastText()).toBe(answer)
  }
  // The hook after the test closes only the engine that was started last.
  await run.close()

  // Here a server is configured but fails to start, so the echo answers only because the fallback
  // option is set.
  const ensureQwen4ServerBaseUrl = () => Promise.reject(new Error('No model is installed.'))
  await start([], { ensureQwen4ServerBaseUrl, fallbackToScaffoldOnUnavailable: true })
  await run.ask('hello')
  expect(await lastText()).toBe('pong: hello')
})
