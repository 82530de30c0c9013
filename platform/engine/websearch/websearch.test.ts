/*
 * Runs the search services against a test peer, first each by itself, then one through the
 * engine's tool. Each test must call `start` before `provider`, which reads the peer's address.
 */
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import { type SearchPeerOptions, startSearchPeer } from '#test/peers/search.ts'
import type { PluginHandle } from '../contract/plugin.ts'
import { startTestEngine } from '../test-engine.ts'
import { searchServices } from './registry.ts'
import { providerOf } from './search-service.ts'

let peer: Awaited<ReturnType<typeof startSearchPeer>>
afterEach(() => peer.close())

const results = [{ title: 'Home', url: 'https://a.test/', text: 'Welcome.' }]
const start = async (options?: Partial<SearchPeerOptions>) => {
  peer = await startSearchPeer({ key: 'secret', results, ...options })
}
/**
 * Replaces only the address, so the service's own `request` and `read` are what is tested.
 */
const provider = (service: (typeof searchServices)[number], env: NodeJS.ProcessEnv) =>
  providerOf({ ...service, url: `${peer.url}/${service.id}` }, env)

test.each(searchServices)('$name answers in its own way', async (service) => {
  await start()
  // The blanks around the key check that `search` trims it; the `ä` and `&` of the query must
  // survive both a JSON body and a URL.
  const { execute } = provider(service, { [`${service.id.toUpperCase()}_API_KEY`]: ' secret ' })
  expect(await Effect.runPromise(execute({ query: 'änderung & co' }))).toEqual(results)
  expect(peer.queries).toEqual([{ service: service.id, query: 'änderung & co' }])
})

test('a service that refuses says when to come back; one without a key is not asked', async () => {
  await start({ refuse: () => ({ status: 429, headers: { 'retry-after': '7' } }) })
  const [exa] = searchServices
  // Flipping makes the failure the value of the promise; an unexpected success would reject it.
  const ask = (env: NodeJS.ProcessEnv) => Effect.runPromise(Effect.flip(provider(exa!, env).execute({ query: 'a' })))
  expect(await ask({ EXA_API_KEY: 'secret' })).toMatchObject({
    message: 'Exa answered with HTTP 429: {"error":"Refused."}',
    response: { status: 429, headers: { 'retry-after': '7' } },
  })
  // Without a key `search` throws before it fetches, so the status is its own 401 and not the
  // peer's 429.
  expect(await ask({})).toMatchObject({ message: 'Exa needs a key in EXA_API_KEY.', response: { status: 401 } })
})

test('the tool asks the default provider and numbers what it finds', async () => {
  await start()
  const [exa] = searchServices
  const plugin = ({ websearch }: PluginHandle) =>
    websearch.transform((providers) => {
      // The ID is overridden after `providerOf`, so this one stands beside the built-in `exa`
      // instead of replacing it.
      providers.add({ ...provider(exa!, { EXA_API_KEY: 'secret' }), id: 'mine' })
      providers.default ??= 'mine'
    })
  // The model's first answer calls the tool, the second ends the turn.
  const engine = await startTestEngine({ answers: [[{ call: 'websearch', input: { query: 'a' } }], ['Ok.']], plugin })
  await engine.ask('Search')
  // The tool's output reaches the model as the last message of the second request.
  expect(engine.model.requests[1]!.body.messages.at(-1).content).toBe('1. Home\nhttps://a.test/\nWelcome.')
  await engine.close()
})
