/*
 * Tests the search provider that asks several services in turn, through a real engine, and beside
 * it the order of services and the reading of a retry time. The engine tests differ in what stands
 * behind the providers: a local peer that speaks for the services, nothing at all, or providers
 * that never answer under a test clock.
 */
import { Effect, Fiber } from 'effect'
import { TestClock } from 'effect/testing'
import { expect, onTestFinished, test } from 'vitest'
import type { PluginHandle, WebSearchProvider } from '#platform/engine/index.ts'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import { searchServices } from '#platform/engine/websearch/registry.ts'
import { providerOf } from '#platform/engine/websearch/search-service.ts'
import { startSearchPeer } from '#test/peers/search.ts'
import { parseRetryAfterMs } from './search-failure.ts'
import { orderWebSearchProviders, webSearchPlugin } from './web-search.ts'

/** A real engine with the plugin, whose search providers are the given ones. */
async function startSearching(env: NodeJS.ProcessEnv, providers: readonly WebSearchProvider[]) {
  // The engine hands this out only while it sets up the plugin, so it is kept for the queries that
  // follow.
  let websearch: PluginHandle['websearch'] | undefined
  const engine = await startTestEngine({
    answers: [],
    plugin(handle) {
      websearch = handle.websearch
      return Effect.andThen(
        handle.websearch.transform((registry) => providers.forEach(registry.add)),
        webSearchPlugin(env).effect(handle),
      )
    },
  })
  // Registered at once, so that the engine is closed even when an expectation fails.
  onTestFinished(engine.close)
  return (query: string) => websearch!.query({ providerID: 'vantrel', query })
}

test('a service that has enough is left alone, and the next one answers', async () => {
  const results = [{ title: 'Home', url: 'https://a.test/', text: 'Welcome.' }]
  const refuse = (service: string) =>
    service === 'exa' ? { status: 429, headers: { 'retry-after': '60' } } : undefined
  const peer = await startSearchPeer({ key: 'key', results, refuse })
  onTestFinished(peer.close)
  const env = { EXA_API_KEY: 'key', TAVILY_API_KEY: 'key' }
  const asked: string[] = []
  // The real providers stay in use, pointed at the peer; the wrapper just notes who was asked, and
  // in which order.
  const providers = searchServices.map((service) => {
    const provider = providerOf({ ...service, url: `${peer.url}/${service.id}` }, env)
    const execute: WebSearchProvider['execute'] = (search) => {
      asked.push(service.id)
      return provider.execute(search)
    }
    return { ...provider, execute }
  })
  const search = await startSearching(env, providers)
  expect(await Effect.runPromise(search('a'))).toEqual({ results })
  expect(await Effect.runPromise(search('b'))).toEqual({ results })
  // The first search meets the refusal of exa and goes on to tavily. In the second one exa still
  // has most of its 60 seconds to rest, so tavily stands first and answers alone.
  expect(asked).toEqual(['exa', 'tavily', 'tavily'])
})

test('without any key the search says which variables it looks for', async () => {
  // A key of blanks counts as no key.
  const search = await startSearching({ EXA_API_KEY: ' ' }, [])
  const failure = await Effect.runPromise(Effect.flip(search('a')))
  expect(failure).toMatchObject({ message: expect.stringContaining('EXA_API_KEY, PARALLEL_API_KEY, TAVILY_API_KEY') })
})

test('services that never answer cost a search 15 seconds, and the person reads what each did', async () => {
  const env = { EXA_API_KEY: 'key', PARALLEL_API_KEY: 'key', TAVILY_API_KEY: 'key' }
  const search = await startSearching(
    env,
    ['exa', 'parallel', 'tavily'].map((id) => ({ id, name: id, execute: () => Effect.never })),
  )
  const failure = Effect.gen(function* () {
    // The search must be waiting before the clock moves, or its time limits would not run out with
    // the step below.
    const searching = yield* Effect.forkChild(Effect.flip(search('a')), { startImmediately: true })
    // Exa uses 8000 ms, which leaves parallel 7000 of the 15000. Nothing is left for tavily, so it
    // is never asked and the message names two providers.
    yield* TestClock.adjust(15_000)
    return yield* Fiber.join(searching)
  })
  expect(await Effect.runPromise(Effect.provide(failure, TestClock.layer()))).toMatchObject({
    message:
      'Web search failed across 2 providers (exa: Web search provider "exa" timed out after 8000ms; ' +
      'parallel: Web search provider "parallel" timed out after 7000ms)',
  })
})

test('services stand in their order, and only those that have a key', () => {
  const env = { TAVILY_API_KEY: 'key', EXA_API_KEY: 'key' }
  // Parallel has no key here and `vantrel` would be asking itself, so both drop out. Names without
  // a known key variable follow in alphabetical order.
  expect(orderWebSearchProviders(['zeta', 'tavily', 'vantrel', 'alpha', 'parallel', 'exa'], env)).toEqual([
    ...['exa', 'tavily', 'alpha', 'zeta'],
  ])
})

// With the clock at 0, 2 seconds are raised to the least rest, 3600 seconds are cut to the
// longest, and the date lies 120 seconds ahead. A text that is neither number nor date gives
// nothing.
test.each([
  ['2', 5000],
  ['3600', 900_000],
  ['Thu, 01 Jan 1970 00:02:00 GMT', 120_000],
  ['soon', undefined],
])('a service that says "%s" gets a rest of %s ms', (retryAfter, restMs) => {
  expect(parseRetryAfterMs(retryAfter, 0)).toBe(restMs)
})
