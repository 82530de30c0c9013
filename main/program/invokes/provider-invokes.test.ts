/*
 * Checks how model servers and keys of the person's own are set, asked and kept apart. Calls go
 * through `dispatchIdeInvoke` into a runtime whose fixture also plays the model server; what pages
 * hear is read from `page.told`, what is kept from the runtime's secrets. `askErgoServer` and
 * `completeAddress` are also used directly, the first as a source for `findFallback`.
 */
import { expect, test, vi } from 'vitest'
import { NO_LOCAL_MODEL } from '#shared/contracts/local-model.ts'
import { ERGO_API_KEY_SECRET_NAME } from '../../inference/provider-keys.ts'
import { findFallback } from '../fallback-model.ts'
import { startTestRuntime } from '../runtime.fixture.ts'
import { dispatchIdeInvoke } from './dispatch-ide-invoke.ts'
import { askErgoServer, completeAddress } from './provider-invokes.ts'

test('a server of the person is asked as soon as it is named, and steps in for the local one', async () => {
  const routes = { 'GET /health': { ok: true, model: 'big', max_ctx: 65_536 } }
  const { model, page, runtime } = await startTestRuntime({ routes })
  const invoke = (method: string, params = {}) => dispatchIdeInvoke(runtime, { method, params })
  const ergoStatus = expect.objectContaining({ url: model.url, reachable: true, model: 'big', hasApiKey: true })
  const models = expect.arrayContaining([
    expect.objectContaining({ id: 'quorlix/ergo-1.1t', ready: true, contextLimit: 65_536 }),
  ])
  // The spaces around the address must be gone from the prefs. One call has to bring the same
  // status and models to three places: its answer, the event for pages and the state read
  // afterwards.
  const answer = await invoke('ergoSetEndpoint', { url: ` ${model.url} `, apiKey: 'mine' })
  expect(answer).toMatchObject({ ok: true, ergoStatus, models, prefs: { ergoEndpointUrl: model.url } })
  expect(page.told).toContainEqual({ kind: 'ergo_status', ergoStatus, models })
  expect(await invoke('ideGetState')).toMatchObject({ ergoStatus, models })

  const failure = { sessionId: '', localError: 'No model here. Get one.' }
  const sources = { ...runtime, askErgoServer: () => askErgoServer(runtime) }
  const fallback = (header: string | null) =>
    findFallback(failure, { ...sources, getCloudAuthHeader: async () => header })
  // Of `No model here. Get one.` the reason keeps the first sentence.
  expect(await fallback(null)).toEqual({
    fallbackModelId: 'quorlix/ergo-1.1t',
    routeLabel: 'Ergo',
    reason: 'No model here.',
  })
  // With a header for the cloud, the cloud's model goes before the person's own server, though
  // that one still answers.
  expect(await fallback('Bearer x')).toMatchObject({ fallbackModelId: 'vantrel/google/gemini-4-neon' })

  // Plays a server that has gone away: its last status, with `reachable` turned off.
  const isAway = async () => ({ ...runtime.providers.ergo.current, reachable: false })
  const away = { ...runtime, askErgoServer: isAway, getCloudAuthHeader: async () => null }
  expect(await findFallback(failure, away)).toBeNull()
  // There is nothing else to wait for.
  const withoutModel = { ...failure, localError: `${NO_LOCAL_MODEL}: get one` }
  expect(await findFallback(withoutModel, away)).toMatchObject({ routeLabel: 'Ergo' })

  // What isn't named stays, and nothing typed is no key.
  await invoke('ergoSetEndpoint')
  // The call without params has changed nothing: a key that is absent is told apart from a blank
  // one, which clears what is saved.
  expect(runtime.secret(ERGO_API_KEY_SECRET_NAME).load()).toBe('mine')
  await invoke('ergoSetEndpoint', { url: '', apiKey: ' ' })
  expect(runtime.secret(ERGO_API_KEY_SECRET_NAME).load()).toBeNull()
  expect(await fallback(null)).toBeNull()
})

test('whoever comes back to the window reads that their server has started', async () => {
  // The route reads this at each request, so one server can be down at first and up later.
  let ok = false
  const { model, page, runtime } = await startTestRuntime({ routes: { 'GET /health': () => ({ ok, model: 'big' }) } })
  const params = { url: model.url }
  expect(await dispatchIdeInvoke(runtime, { method: 'ergoSetEndpoint', params })).toMatchObject({
    ergoStatus: { reachable: false },
  })
  ok = true
  // Focus asks again just when a server is configured and was last found unreachable, hence the
  // failed check before. It runs in the background, so the event has to be waited for.
  runtime.features.tell('onFocus')
  const ergoStatus = expect.objectContaining({ reachable: true })
  await vi.waitFor(() => expect(page.told).toContainEqual(expect.objectContaining({ kind: 'ergo_status', ergoStatus })))
})

test('another server does not get the key of the last one', async () => {
  const { runtime } = await startTestRuntime()
  const key = runtime.secret(ERGO_API_KEY_SECRET_NAME)
  const setEndpoint = (params: object) =>
    dispatchIdeInvoke(runtime, { method: 'ergoSetEndpoint', params: { ...params } })
  await setEndpoint({ url: 'http://127.0.0.1:1', apiKey: 'mine' })
  await setEndpoint({ url: 'http://127.0.0.1:2/v1' })
  expect(key.load()).toBe('mine')
  for (const typed of ['http://localhost:2', 'http://127.0.0.1:x']) {
    await setEndpoint({ url: 'http://127.0.0.1:2', apiKey: 'mine' })
    await setEndpoint({ url: typed })
    expect(key.load()).toBeNull()
  }
})

test('what is typed without a scheme is a service by its name, or a server nearby', () => {
  // Parsing drops `:443`, the default port of https, so it counts as no port. It also lowers the
  // case of the host, but the address keeps the spelling that was typed.
  const services = ['api.corp.com/v1', 'API.corp.com', 'api.corp.com.', 'api.corp.com:443', 'llm.corp.рф/v1']
  // Port 8080 alone turns `api.corp.com` into a server nearby. The dot in `box/v1.2` belongs to
  // the path and doesn't make `box` a service.
  const nearby = ['127.0.0.1:8080', '192.168.0.7/v1', '[::1]:80', 'box', 'box/v1.2', 'api.corp.com:8080']
  nearby.push('box.local', 'box.lan:1/v1', 'box.Home/v1', 'llm.corp.internal', 'vllm.localhost')
  expect(services.map(completeAddress)).toEqual(services.map((address) => `https://${address}`))
  expect(nearby.map(completeAddress)).toEqual(nearby.map((address) => `http://${address}`))
  expect(['', ' http://api.corp.com '].map(completeAddress)).toEqual(['', 'http://api.corp.com'])
})

test('without a key nobody is asked', async () => {
  // Stubbed so that a key in the environment of whoever runs the tests can't decide the outcome.
  vi.stubEnv('FIREWORKS_API_KEY', '')
  const { runtime } = await startTestRuntime()
  const { fireworksStatus } = await dispatchIdeInvoke(runtime, { method: 'fireworksSetApiKey', params: { apiKey: '' } })
  expect(fireworksStatus).toMatchObject({ configured: false, keySource: 'none', checkedAtMs: expect.any(Number) })
})
