/*
 * Drives the cloud provider through a test engine and a model service with scripted answers, and
 * checks what went over the wire, what the person is told and which callbacks were called. Every
 * test starts its own engine through `start`, whose options can replace the account, the address
 * or the callbacks. Many tests count requests, because repairs and retries show there as
 * additional ones.
 */
import { once } from 'node:events'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Effect } from 'effect'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import type { ChatModelOptions } from '#test/peers/chat-model.ts'
import { type CloudProviderOptions, createNeonCloudProvider } from './cloud-provider.ts'

let run: Awaited<ReturnType<typeof startTestEngine>> | undefined
afterEach(() => run?.close())

/**
 * The given options are spread last and so replace the defaults. The address is a function because
 * the model service has its URL only after the engine has started, which is later than the
 * provider is made.
 */
async function start(answers: ChatModelOptions['answers'], options: Partial<CloudProviderOptions> = {}) {
  const provider = createNeonCloudProvider({
    getApiOrigin: () => '',
    getInferenceUrl: () => `${run!.model.url}/chat/completions`,
    getAuthHeader: () => 'Bearer old',
    ...options,
  })
  run = await startTestEngine({
    answers,
    config: { model: 'vantrel/google/gemini-4-neon' },
    plugin: provider.effect,
  })
  return run
}

/**
 * Header values in the order of the names, with `undefined` for one that wasn't sent.
 */
const sentWith = (request: { headers: object }, ...names: string[]) =>
  names.map((name) => (request.headers as Record<string, string | undefined>)[name])

// Three requests: the first question takes two, as the glob result has to go back, and the third
// comes after the model was switched. The signature returns in the second request but not in the
// third, though it is still in the transcript. There it carries the model's name and `MEDIUM`, the
// level for a request that names no known effort.
test('signatures go back only to the model that has written them', async () => {
  const extras = { extra_content: { google: { thought_signature: 'sealed' } } }
  const onTelemetry = vi.fn()
  const { ask, model, engine, sessionID } = await start(
    [
      [
        { chunk: { choices: [{ delta: { content: 'I think.', extra_content: { google: { thought: true } } } }] } },
        { call: 'glob', input: { pattern: '*' }, extras },
      ],
      ['Nothing there.'],
      ['Still nothing.'],
    ],
    { onTelemetry, getPinnedContext: () => ' Speak Latin. ' },
  )
  await ask('What is here?')
  const [first, second] = model.requests
  expect(sentWith(first!, 'authorization', 'x-vantrel-client')).toEqual(['Bearer old', 'vantrel-engine/1'])
  expect(first!.body.messages[0].content).toMatch(
    /# Vantrel Runtime\n.*\n\n# Pinned Workspace Context\nSpeak Latin\.$/s,
  )
  const names = first!.body.tools.map((tool: { function: { name: string } }) => tool.function.name)
  expect(names).toEqual(names.toSorted())
  // The first message of the assistant, which is the one with the tool call in either request.
  // Without an argument it looks in the second request.
  const answerIn = (request = second) => request!.body.messages.find(({ role }) => role === 'assistant')
  expect(answerIn().tool_calls).toMatchObject([extras])
  expect(answerIn()).not.toHaveProperty('extra_content')
  expect(answerIn()).not.toHaveProperty('reasoning_content')
  expect(onTelemetry.mock.calls[0]).toMatchObject([{ modelId: 'google/gemini-4-neon', requestEncoding: 'identity' }])

  const other = { providerID: 'vantrel', id: 'google/gemini-4-carbon' }
  await Effect.runPromise(engine.sessions.switchModel({ sessionID, model: other }))
  await ask('And now?')
  expect(answerIn(model.requests[2]).tool_calls[0]).not.toHaveProperty('extra_content')
  const transcript = JSON.stringify(await run!.transcript())
  expect(transcript).toContain('{"type":"reasoning","text":"I think."}')
  expect(transcript).toContain('vx_tsig_v1|google/gemini-4-neon|MEDIUM|sealed')
})

test('a session that has expired is renewed once', async () => {
  const onAuthLost = vi.fn()
  // Gives nothing unless forced. So requests start with the old header from `getAuthHeader`, and a
  // new one comes only after a 401.
  const refreshAuthHeader = vi.fn(async ({ force }: { force: boolean }) => (force ? 'Bearer new' : null))
  // The first question uses up a 401 and the text. The second gets a 401 for the old header and
  // another for the new one, and that ends the session.
  const { ask, model, event } = await start([{ status: 401 }, ['Hello.'], { status: 401 }, { status: 401 }], {
    onAuthLost,
    refreshAuthHeader,
  })
  await ask('Hi')
  expect(model.requests.map((request) => sentWith(request, 'authorization')[0])).toEqual(['Bearer old', 'Bearer new'])
  expect(onAuthLost).not.toHaveBeenCalled()

  await ask('Are you there?')
  const { error } = await event('session.execution.failed')
  expect(error.message).toBe('Your session expired. Log in again.')
  expect(onAuthLost).toHaveBeenCalledExactlyOnceWith({
    status: 401,
    reason: 'retry_unauthorized',
    sessionId: run!.sessionID,
  })
})

// No `refreshAuthHeader` is given, so the person is asked to log in and isn't told of an expired
// session.
test('without an account nothing is sent', async () => {
  const { ask, event, model } = await start([], { getAuthHeader: () => null })
  await ask('Hi')
  const { error } = await event('session.execution.failed')
  expect(error.message).toBe('Log in to Vantrel to run Gemini 4 Neon inference.')
  expect(model.requests).toEqual([])
})

test('a prompt waits until the cloud can be reached', async () => {
  // Port 0 lets the system choose a free port. Once this server is closed nobody listens there,
  // and the test can open the same port later.
  const address = createServer().listen(0, '127.0.0.1')
  await once(address, 'listening')
  const { port } = address.address() as AddressInfo
  address.close()
  const onTurnStatus = vi.fn()
  const getInferenceUrl = () => `http://127.0.0.1:${port}/chat/completions`
  const { ask, model } = await start([['Hello.']], { getInferenceUrl, onTurnStatus })
  const asked = ask('Hi')
  // More than two statuses mean that the provider is still waiting after several tries, so the
  // cloud appears in the middle of the wait.
  await vi.waitFor(() => expect(onTurnStatus.mock.calls.length).toBeGreaterThan(2))
  // Stands at the awaited port and passes requests on to the model service, putting `/v1` before
  // the path.
  const cloud = createServer((asking, answer) => {
    const { headers, method, url } = asking
    const forwarded = request(`${new URL(model.url).origin}/v1${url}`, { headers, method }, (told) => {
      answer.writeHead(told.statusCode!, told.headers)
      told.pipe(answer)
    })
    asking.pipe(forwarded)
  }).listen(port, '127.0.0.1')
  onTestFinished(() => void cloud.close())
  await asked
  // The earlier attempts reached nobody, so the service sees just the one that got through.
  expect(model.requests).toHaveLength(1)
})

// Compression is asked for outright, since it is off by default for an address on this computer.
// The second question is sent compressed, refused with 415 and sent again plain; the third is
// plain from the start because the endpoint is remembered.
test('an endpoint that can not read compressed requests gets no more of them', async () => {
  const { ask, model } = await start([['One.'], { status: 415 }, ['Two.'], ['Three.']], {
    enableRequestCompression: true,
  })
  // The first question has 40,000 characters and stays in the conversation, so the short ones
  // after it make large requests too.
  for (const question of ['word '.repeat(8000), 'Again', 'And again']) await ask(question)
  const sent = model.requests.map((request) => sentWith(request, 'content-encoding')[0])
  expect(sent).toEqual(['zstd', 'zstd', undefined, undefined])
})

test('a medium that the model can not read is left out', async () => {
  const broken = { status: 400, error: 'INVALID_ARGUMENT: Provided file is malformed.' }
  const { engine, sessionID, model, wait } = await start([broken, ['What picture?']])
  const gif = `data:image/gif;base64,${Buffer.from('GIF89a\x01\x00\x01\x00\x00\x00\x00\x00;', 'latin1').toString('base64')}`
  const files = [{ uri: gif, source: { type: 'inline' }, name: 'a.gif' }] as const
  await Effect.runPromise(engine.sessions.prompt({ sessionID, text: 'Look', files }))
  await wait()
  // The text of the prompt comes first in the last message, the picture second. The second request
  // is the repair: the same message with a note in the picture's place.
  const parts = model.requests.map(({ body }) => body.messages.at(-1).content[1])
  expect(parts).toEqual([
    { type: 'image_url', image_url: { url: gif } },
    { type: 'text', text: expect.stringContaining('upstream model could not decode inline attachment') },
  ])
})

// The first question takes three requests, past a 503 and an answer that stops too early. The
// second takes one, as a 402 is final. The advice about credits comes before the cloud's own
// words.
test('a busy cloud is asked again, one that wants money is not, and the person reads where to add some', async () => {
  const unpaid = { status: 402, error: 'Pay first.' }
  const { ask, model, transcript } = await start([{ status: 503 }, [{ end: 'unfinished' }], ['Hello.'], unpaid])
  await ask('Hi')
  await ask('Hi')
  expect(model.requests).toHaveLength(4)
  expect(JSON.stringify(await transcript())).toMatch(/"No credits left\. Add some in Mesh.*Pay first\./)
})

// The 401 makes `CloudRequests` send the request again by itself. The canceller was registered for
// the first sending and still has to end the second.
test('steering ends also an answer that was asked for again', async () => {
  let cancel: (() => void) | null = null
  // This promise is never settled, so the answer can't end by itself and only cancelling closes
  // it.
  const { prompt, model, event, wait } = await start([{ status: 401 }, ['It ', { until: new Promise(() => {}) }]], {
    refreshAuthHeader: async () => 'Bearer new',
    registerActiveStreamCanceller: (_, canceller) => {
      cancel = canceller
    },
  })
  await prompt('Tell me all')
  await event('session.text.delta')
  cancel!()
  await model.requests[1]!.closed
  await wait()
  // The canceller is withdrawn once the stream is over, so a late call can't hit a later answer.
  expect(cancel).toBeNull()
})
