/*
 * Runs whole chats through the provider and a test engine against imitated model services and
 * servers of other makes, all reached as the person's Ergo server. `chat` probes a server, hands
 * the result to the provider through getters, and lets a test move to another address in
 * mid-session. `work` plays the model and derives its next answer from the messages alone, so it
 * needs no state when servers change. The tests then look at refusals, requests and telemetry on
 * the server's side.
 */
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import { type Answer, type ChatRequest, startChatModelPeer } from '#test/peers/chat-model.ts'
import { makes, startForeignServer } from '#test/peers/foreign-servers.ts'
import { isPrompt, services, startModelService } from '#test/peers/model-services.ts'
import { type ErgoServer, probeErgoEndpoint } from '../status/ergo-status.ts'
import { QuorlixLocalProvider } from './quorlix-provider.ts'

/**
 * The same call is used for single and for parallel looks, so the answers differ only in number.
 */
const look = { call: 'glob', input: { pattern: '*.txt' } }

/** Looks twice at once, then once more, and then says something. */
function work({ body: { messages, tools } }: ChatRequest): Answer {
  // A request without tools is taken for the summary that `compact` asks for.
  if (!tools) return ['They have looked around.']
  // Counts the tool results since the last prompt, so each turn starts again at 0. The steps are 0
  // (two calls at once), 2 (one more call) and 3 (the closing words).
  const looks = messages.slice(messages.findLastIndex(isPrompt)).filter(({ role }) => role === 'tool').length
  return looks === 0 ? [{ think: 'Where is it?' }, look, look] : looks === 2 ? [look] : ['Nothing is there.']
}

/** A chat with the server that the person has named under "Ergo server", who may name another one. */
async function chat(first: { readonly url: string }) {
  // Shared by all getters below. `moveTo` replaces it, and the provider sees the new server at its
  // next request without being created again.
  let server: ErgoServer
  const moveTo = async ({ url }: typeof first) => {
    // The earlier result goes into the next probe; on the first call it is still undefined.
    server = await probeErgoEndpoint(url, 'mine', server)
    expect(server).toMatchObject({ error: null, reachable: true })
  }
  await moveTo(first)
  const here = async () => server.url
  const onTelemetry = vi.fn()
  const provider = QuorlixLocalProvider({
    ensureServerBaseUrl: here,
    ensureQwen4ServerBaseUrl: here,
    ensureErgoLocalServerBaseUrl: here,
    resolveErgoServerBaseUrl: () => server.url,
    getErgoApiKey: () => 'mine',
    getErgoContextLimit: () => server.maxCtx ?? undefined,
    getErgoModel: () => server.served,
    onTelemetry,
  })
  const run = await startTestEngine({
    config: { model: 'quorlix/ergo-1.1t' },
    plugin(engine) {
      // Adds a user message after the real prompt or the tool results, so the servers also have to
      // take a history that doesn't end with either.
      const reminder = { role: 'user', content: '<system-reminder>It is late.</system-reminder>' } as const
      engine.session.hook('context', ({ messages }) => void messages.push(reminder))
      return provider.effect(engine)
    },
  })
  onTestFinished(run.close)
  const ask = async (text: string) => {
    await run.ask(text)
    const last = run.events.at(-1)
    // Compares the error itself when the turn has failed, so that a broken test shows the reason
    // and not just another event type.
    expect(last?.type === 'session.execution.failed' ? last.data.error : last?.type).toBe('session.execution.succeeded')
  }
  return { ...run, ask, moveTo, onTelemetry }
}

test.each([
  ...services.map((name) => [name, () => startModelService(name, work)] as const),
  ...makes.map((make) => [make, () => startForeignServer(make, { answer: work })] as const),
])('%s answers all day', async (_, start) => {
  const server = await start()
  onTestFinished(server.close)
  const { ask, engine, sessionID, wait } = await chat(server)
  await ask('Look around.')
  await ask('And now?')
  // Refusals are allowed while the provider learns which form a server takes. From here on the
  // number must stay the same, through the summary and another turn.
  const { length } = server.refusals
  await Effect.runPromise(engine.sessions.compact({ sessionID }))
  await wait()
  await ask('Once more.')
  expect(server.refusals).toHaveLength(length)
  // Exactly one request came without tools: the summary was accepted at once and not asked a
  // second time.
  expect(server.asked.filter(({ tools }) => !tools)).toHaveLength(1)
})

test('who goes from one service to another and back is answered', async () => {
  const [deepSeek, groq, gemini] = await Promise.all(
    (['DeepSeek', 'Groq', 'Gemini'] as const).map((name) => startModelService(name, work)),
  )
  for (const { close } of [deepSeek!, groq!, gemini!]) onTestFinished(close)
  const { ask, moveTo } = await chat(gemini!)
  await ask('Look around.')
  // Goes back to DeepSeek and Groq after others have answered, so each gets a history with the
  // tool calls of another service in it.
  for (const next of [deepSeek!, groq!, deepSeek!, gemini!, groq!]) {
    await moveTo(next)
    await ask('And now?')
  }
})

test('a turn outlives what passes, and each kind of failure is counted by itself', async () => {
  // Five failures in a row within one turn. They are of different kinds, and the turn survives
  // because no kind uses up the tries of another.
  const faults: Answer[] = [
    { status: 500 },
    { status: 400, error: "Failed to call a function. See 'failed_generation' for more details." },
    ['I ', { end: 'function_call_filter: MALFORMED_FUNCTION_CALL' }],
    { status: 503 },
    ['I ', { end: 'lost' }],
  ]
  const routes = {
    'GET /v1/models': [
      { id: 'flux', type: 'image' },
      { id: 'a', context_length: 400_000 },
    ],
  }
  // The first turn takes 7 answers: the look, five faults and "Done.". The three 500s are left for
  // the second turn.
  const server = await startChatModelPeer({
    answers: [[look], ...faults, ['Done.'], ...Array(3).fill({ status: 500 })],
    routes,
  })
  onTestFinished(server.close)
  const { ask, event, onTelemetry } = await chat(server)
  await ask('Look around.')
  // The image model that is listed first is passed over. Half of 400,000 would be 200,000 tokens,
  // so the ceiling of 16,384 applies.
  expect(server.requests.at(-1)!.body).toMatchObject({ model: 'a', max_tokens: 16_384 })
  expect(onTelemetry).toHaveBeenLastCalledWith(expect.objectContaining({ servedName: 'a', duzezeActive: false }))
  await expect(ask('And now?')).rejects.toThrow()
  expect((await event('session.execution.failed')).error.status).toBe(500)
  // 7 requests of the first turn and 3 of the second, which gives up after its third 500.
  expect(server.requests).toHaveLength(10)
})
