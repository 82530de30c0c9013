/*
 * Runs the three endpoint probes against small HTTP servers on this computer, so that real
 * requests, refusals and timeouts are covered. Most servers come from `serve`, which gives one
 * fixed answer; those with several routes or a broken connection are built in place. Each server
 * is closed when its test finishes. The Ergo test goes through kinds of servers one after the
 * other, and some steps hand an earlier status back to the probe as what was known.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startChatModelPeer } from '#test/peers/chat-model.ts'
import { servedModel } from '../../local-servers/qwen4/served-model.ts'
import { makeDefaultErgoEndpointStatus, probeErgoEndpoint } from './ergo-status.ts'
import { probeFireworksEndpoint } from './fireworks-status.ts'
import { probeSubqEndpoint } from './subq-status.ts'

/** An endpoint that always answers the same to whoever has the right key. */
async function serve(body: unknown, status = 200, only = '') {
  const server = createServer(({ url, headers }, response) => {
    // With `only` given, other paths answer 404, like a server that has a model list but no health
    // address.
    if (!url!.endsWith(only)) return response.writeHead(404).end()
    // Any path but these two gets 403, even with the right key. So the question for
    // /health/liveliness fails first, and the probe has to go on to /health.
    const isRight = headers.authorization === 'Bearer mine' && /\/(models|health)$/.test(url!)
    response.writeHead(isRight ? status : 403).end(typeof body === 'string' ? body : JSON.stringify(body))
  })
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

const key = { apiKey: 'mine', source: 'env' } as const

test('an Ergo server', async () => {
  const told = { ok: true, backend: 'cuda', gpus: 8, spec_k: 4, max_ctx: 65_536 }
  const known = { reachable: true, model: 'ergo-1.1t', gpus: 8, specK: 4, maxCtx: 65_536, error: null }
  expect(await probeErgoEndpoint(`${await serve(told)}/v1`, 'mine')).toMatchObject(known)
  // The server answers with HTTP 200, yet its own `ok: false` makes it unreachable. What it says
  // of its model is kept.
  const busy = { ok: false, model: 'big' }
  expect(await probeErgoEndpoint(await serve(busy), 'mine')).toMatchObject({ reachable: false, model: 'big' })
  // No figures can be read from this text, so the usual model name stands in and the server still
  // counts as reachable.
  expect(await probeErgoEndpoint(await serve('fine'), 'mine')).toMatchObject({ reachable: true, model: 'ergo-1.1t' })

  // Health answers 404 here, so the model list alone decides whether the server is there.
  const listed = await serve({ data: [{ id: 'llama3' }] }, 200, 'models')
  const connected = await probeErgoEndpoint(listed, 'mine')
  expect(connected).toMatchObject({ reachable: true, model: 'llama3' })
  // A refused key changes whether the server is reachable, but what it served before is carried
  // over from `connected`.
  const refused = { reachable: false, refusesKey: true, served: connected.served }
  expect(await probeErgoEndpoint(listed, 'other', connected)).toMatchObject(refused)

  // Some tell everybody how they are, and their models only with the key.
  const routes = { 'GET /health': {}, 'GET /v1/models': () => ({ status: 401, body: {} }) }
  // Health succeeds without a key. Only the refused list can show that the key is wrong, so the
  // probe must not stop at the good health answer.
  const open = await startChatModelPeer({ routes })
  onTestFinished(open.close)
  const locked = { reachable: false, error: 'The server refuses the API key (HTTP 401).' }
  expect(await probeErgoEndpoint(open.url, 'other')).toMatchObject(locked)
  const keyless = { refusesKey: true, error: 'The server wants an API key (HTTP 401).' }
  expect(await probeErgoEndpoint(open.url, null)).toMatchObject(keyless)
  // The same port is asked with https. The failed handshake has to come out as advice, not as the
  // words of OpenSSL.
  const plain = { reachable: false, error: 'The server takes no https: begin its address with http://' }
  expect(await probeErgoEndpoint(open.url.replace('http:', 'https:'), null)).toMatchObject(plain)

  // The `architecture` field marks this as our own server, so the health answer is enough and
  // a.gguf is served under the name a.
  const imported = { status: 'ok', model: 'a.gguf', architecture: 'llama', ctx: 8192, takes_tools: false }
  const ours = { contextTokens: 8192, takesTools: false, served: { name: 'a', foreign: { writesCalls: true } } }
  expect(await probeErgoEndpoint(await serve(imported), 'mine')).toMatchObject(ours)

  // What a model can't do is remembered while its server is too busy to say.
  const gemma = { data: [{ id: 'gemma' }] }
  // Breaks the connection for /api/ps and answers every other path, health included, with the
  // model list.
  const hurried = createServer(({ url }, response) =>
    url === '/api/ps' ? response.destroy() : response.end(JSON.stringify(gemma)),
  )
  await once(hurried.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void hurried.close())
  const address = `http://127.0.0.1:${(hurried.address() as AddressInfo).port}`
  const served = servedModel({}, { name: 'gemma', contextTokens: 8192, takesTools: false })
  // The address must be the same as the one probed, or the earlier status is ignored. Its own
  // contextTokens is null, so the 8192 expected below can come only from `served`.
  const before = { ...makeDefaultErgoEndpointStatus(address, false), served }
  expect(await probeErgoEndpoint(address, null, before)).toMatchObject({ reachable: true, maxCtx: 8192, served })

  // Gateways with hundreds of models take seconds to list them.
  const patient = { 'GET /v1/models': () => setTimeout(3000, { data: [{ id: 'slow' }] }) }
  // The list takes 3000 ms: longer than the 2500 ms for a health question, but within the 10,000
  // ms for a list. As no context size is told, maxCtx is the assumed 32,768 while contextTokens
  // stays null.
  const gateway = await startChatModelPeer({ routes: patient })
  onTestFinished(gateway.close)
  const slow = { reachable: true, model: 'slow', maxCtx: 32_768, contextTokens: null }
  expect(await probeErgoEndpoint(gateway.url, null)).toMatchObject(slow)

  // LiteLLM would ask all its models how they are.
  const list = vi.fn(() => ({ data: [{ id: 'gpt-5' }] }))
  const costly = vi.fn(() => ({ status: 500, body: {} }))
  // The word "alive" in the first answer replaces the health question. Were /health asked all the
  // same, its 500 would make the proxy unreachable.
  const alive = { 'GET /health/liveliness': '"I\'m alive!"', 'GET /health': costly, 'GET /v1/models': list }
  const proxy = await startChatModelPeer({ routes: alive })
  onTestFinished(proxy.close)
  expect(await probeErgoEndpoint(proxy.url, 'mine')).toMatchObject({ reachable: true, model: 'gpt-5' })
  expect(costly).not.toHaveBeenCalled()
  expect(list).toHaveBeenCalledOnce()

  // Only a 404 from health leads on to the models. A 500 ends the probe, and the error names the
  // health address.
  const url = await serve({}, 500)
  const error = `HTTP 500 from ${url}/health`
  expect(await probeErgoEndpoint(url, 'mine')).toMatchObject({ configured: true, reachable: false, error })
  // The address is turned down before the clock starts, so there is no latency to report.
  const impossible = await probeErgoEndpoint('ftp://ergo', null)
  expect(impossible).toMatchObject({ latencyMs: null, error: expect.stringContaining('got ftp:') })
  // A blank address returns the default status before anything is asked, hence the check time of
  // 0.
  expect(await probeErgoEndpoint(' ', null)).toMatchObject({ configured: false, checkedAtMs: 0 })
})

test('Fireworks', async () => {
  const models = (context_length: number) => ({ data: [{ id: 'DeepSeek-v4p1-flash-x', context_length }] })
  const ask = async (body: unknown, status?: number) => probeFireworksEndpoint(key, await serve(body, status))
  // The id is written in mixed case on purpose: the probe compares it in lower case.
  expect(await ask(models(262_144))).toMatchObject({ reachable: true, maxCtx: 262_144, keySource: 'env' })
  // 2048 is below the 4096 that the probe accepts, so the usual limit remains.
  expect(await ask(models(2048))).toMatchObject({ reachable: true, maxCtx: 1_048_576 })
  expect(await ask({}, 401)).toMatchObject({ reachable: false, error: 'Invalid Fireworks API key (HTTP 401).' })
  // A bad address is reported as an error of the probe, while `configured` tells only that there
  // is a key.
  const open = await probeFireworksEndpoint(key, 'http://fireworks.corp')
  expect(open).toMatchObject({ configured: true, error: 'Fireworks API base URL must use https:// (got http:).' })
  const without = await probeFireworksEndpoint({ apiKey: null, source: 'none' })
  expect(without).toMatchObject({ configured: false, error: null, keySource: 'none' })
})

test('SubQ', async () => {
  // The wanted model comes second, so taking the first of the list would fail.
  const models = { data: [{ id: 'other' }, { id: 'subq-savant-1.4' }] }
  expect(await probeSubqEndpoint('mine', await serve(models))).toMatchObject({
    reachable: true,
    model: 'subq-savant-1.4',
  })
  const refused = { reachable: false, error: 'SubQ rejected the API key (HTTP 403).' }
  expect(await probeSubqEndpoint('other', await serve(models))).toMatchObject(refused)
  // Nothing is expected to listen on this port, so the connection itself fails and no HTTP status
  // exists.
  const away = await probeSubqEndpoint('mine', 'http://127.0.0.1:9')
  expect(away).toMatchObject({ reachable: false, error: expect.stringContaining('fetch failed') })
})
