/*
 * Runs both own-key providers inside a test engine against a model service that gives the listed
 * answers in order, then checks the requests that arrived and the errors and statuses that were
 * told. `start` builds the provider first and the engine after it, and leaves the engine in `run`,
 * from which the provider reads its address later on. The last two tests need no engine: they call
 * the functions that shape requests and addresses directly.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import type { ChatModelOptions } from '#test/peers/chat-model.ts'
import { FireworksProvider } from './fireworks-provider.ts'
import { assertFireworksBaseUrl, fireworksModelsUrl } from './fireworks-urls.ts'
import { SubqProvider } from './subq-provider.ts'
import { shapeSubqRequest } from './subq-request.ts'
import { subqModelsUrl } from './subq-urls.ts'

/**
 * Shared with `afterEach`, so that an engine is closed even when its test fails halfway. It is
 * cleared after closing because some tests start none, and would otherwise close the engine of an
 * earlier test again.
 */
let run: Awaited<ReturnType<typeof startTestEngine>> | undefined
afterEach(async () => {
  await run?.close()
  run = undefined
})

/**
 * The keys are full model ids: `start` uses one both to pick the provider and as the model that
 * the engine is configured with.
 */
const services = {
  'subq/subq-savant-1.4': SubqProvider,
  'fireworks/deepseek-v4p1-flash-1017-ultrafast': FireworksProvider,
}

async function start(
  model: keyof typeof services,
  answers: ChatModelOptions['answers'],
  apiKey: string | null = 'mine',
) {
  const [onTelemetry, onTurnStatus] = [vi.fn(), vi.fn()]
  // Read at each request and not here: the provider is built before `startTestEngine` has
  // returned, so `run` doesn't hold this test's engine yet.
  const getBaseUrl = () => run!.model.url
  const provider = services[model]({ getApiKey: () => apiKey, getBaseUrl, onTelemetry, onTurnStatus })
  run = await startTestEngine({ answers, apiKey: 'mine', config: { model }, plugin: provider.effect })
  return { ...run, onTelemetry, onTurnStatus }
}

test.each([
  ['subq/subq-savant-1.4', { model: 'subq-savant-1.4' }],
  [
    'fireworks/deepseek-v4p1-flash-1017-ultrafast',
    { model: 'accounts/fireworks/routers/deepseek-v4p1-flash-1017-ultrafast', top_k: 40 },
  ],
] as const)('%s answers with the key of the person', async (id, body) => {
  // One question takes all three answers: the 503 is asked again, the tool call leads to a further
  // request with its result, and that one gets the text. So `requests[2]` is the request after the
  // tool call.
  const answers = [{ status: 503 }, [{ think: 'Hm.' }, { call: 'glob', input: { pattern: '*' } }], ['Hello.']] as const
  const { ask, model, onTelemetry } = await start(id, answers)
  await ask('Hi')
  expect(model.requests).toHaveLength(3)
  expect(model.requests[2]!.body).toMatchObject({ ...body, stream_options: { include_usage: true } })
  // Telemetry keeps the engine's id even where the service gets a longer model name, because
  // `prepare` takes the id from the body before it is shaped.
  expect(onTelemetry).toHaveBeenLastCalledWith(expect.objectContaining({ modelId: id, promptTokens: 20 }))
})

// Four requests for three questions: the first question is asked twice, the other two once each.
// An hour's wait and a spent quota both end the turn, although they have status 429 like the short
// wait.
test('a busy service is asked again when it says so, unless that is much later', async () => {
  const busy = (seconds: number) =>
    ({ status: 429, error: 'Try later.', headers: { 'retry-after': `${seconds}` } }) as const
  const spent = { status: 429, body: { error: { message: 'Pay first.', type: 'insufficient_quota' } } }
  const answers = [busy(1), ['Hello.'], busy(3600), spent]
  const { ask, event, model, onTurnStatus, sessionID } = await start(
    'fireworks/deepseek-v4p1-flash-1017-ultrafast',
    answers,
  )
  const asked = performance.now()
  await ask('Hi')
  // The service asks for 1 second, but the status tells of 4, so the wait is longer than the
  // header alone. The limit of 3900 ms leaves a little room for timers.
  expect(performance.now() - asked).toBeGreaterThan(3900)
  expect(onTurnStatus).toHaveBeenCalledExactlyOnceWith({
    phase: 'Provider is busy',
    detail: 'Next try in 4 s',
    sessionId: sessionID,
  })
  await ask('Hi')
  const { message } = (await event('session.execution.failed')).error
  expect(message).toBe('Try later. (The provider can be asked again in 60 minutes.)')
  await ask('Hi')
  // The second failure is meant; the first belongs to the question before.
  expect((await event('session.execution.failed', 2)).error.message).toBe('Pay first.')
  expect(model.requests).toHaveLength(4)
})

// Seven attempts, counted by the address lookups. Attempt 1 finds nobody and fails the turn, as
// nothing has answered yet. The second question gets a tool call (2) and a broken answer (3),
// waits while nobody is there (4 and 5), is refused with 503 (6) and gets its text (7).
test('a turn goes on by itself when the network comes back, if the service has answered before', async () => {
  const isAway = new Set([1, 4, 5])
  let asked = 0
  // `prepare` asks for the address once per attempt, retries included, so this counter can take
  // the network away for chosen attempts.
  const getBaseUrl = () => (isAway.has(++asked) ? 'http://127.0.0.1:2' : run!.model.url)
  const onTurnStatus = vi.fn()
  const provider = SubqProvider({ getApiKey: () => 'mine', getBaseUrl, onTurnStatus })
  run = await startTestEngine({
    answers: [[{ call: 'glob', input: { pattern: '*' } }], ['Half', { end: 'lost' }], { status: 503 }, ['Hello.']],
    apiKey: 'mine',
    config: { model: 'subq/subq-savant-1.4' },
    plugin: provider.effect,
  })
  await run.ask('Hi')
  expect((await run.event('session.execution.failed')).error.message).toMatch('ECONNREFUSED')
  await run.ask('Hi')
  await run.event('session.execution.succeeded')
  expect(asked).toBe(7)
  expect(onTurnStatus).toHaveBeenCalledWith(expect.objectContaining({ phase: 'No connection' }))
})

// The key is a single space, which is trimmed to nothing and so counts as no key.
test.each(Object.keys(services) as (keyof typeof services)[])('without a key %s gets no request', async (id) => {
  const { ask, event, model } = await start(id, [], ' ')
  await ask('Hi')
  expect((await event('session.execution.failed')).error.message).toContain('API key is not configured.')
  expect(model.requests).toEqual([])
})

// Trimming takes whitespace off the ends only, so a break in the middle is still there when the
// headers are built.
test('a key with a line break is refused and told to nobody', async () => {
  const { ask, event, model } = await start('subq/subq-savant-1.4', [], 'first\nsecond')
  await ask('Hi')
  expect((await event('session.execution.failed')).error.message).toMatch(/holds a line break/)
  expect(model.requests).toEqual([])
})

// The default key of `start` is `mine`, the very word that the refusal repeats.
test('a refusal that repeats the key is told without it', async () => {
  const { ask, event } = await start('subq/subq-savant-1.4', [{ status: 400, error: 'No such model for key mine.' }])
  await ask('Hi')
  expect((await event('session.execution.failed')).error.message).toBe('No such model for key [REDACTED].')
})

// Each row has what is given and what is left. `store` goes whatever its value, `logprobs` stays
// when false, a given `max_tokens` of 1 wins over 5000, and `reasoning` goes as a whole once it is
// switched off.
test.each([
  [{ temperature: 0.2, logprobs: false, store: true }, { logprobs: false }],
  [
    { temperature: 1, max_completion_tokens: 5000 },
    { temperature: 1, max_tokens: 5000 },
  ],
  [
    { max_tokens: 1, max_completion_tokens: 5000, reasoning_effort: 'none' },
    { max_tokens: 1, reasoning_effort: 'low' },
  ],
  [{ modalities: ['text', 'audio'], reasoning: { enabled: false } }, { modalities: ['text'] }],
])('SubQ gets of %j only what it takes', (body, expected) => {
  expect(shapeSubqRequest({ model: 'm', ...body })).toEqual({ model: 'm', ...expected })
})

test('addresses', () => {
  for (const end of ['', '/', '/v1', '/v1/models', '/v1/chat/completions']) {
    expect(subqModelsUrl(`https://subq.corp${end}`)).toBe('https://subq.corp/v1/models')
  }
  expect(assertFireworksBaseUrl('http://localhost:1')).toBe('http://localhost:1/inference/v1/chat/completions')
  expect(fireworksModelsUrl('https://corp/api/v1/')).toBe('https://corp/api/v1/models')
  expect(() => assertFireworksBaseUrl('http://corp')).toThrow('must use https:// (got http:).')
  expect(() => assertFireworksBaseUrl('corp')).toThrow('Invalid Fireworks API base URL: corp')
})
