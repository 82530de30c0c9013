/*
 * Checks prewarming against a small HTTP server that logs what it is asked. Each test starts a
 * host of its own, chooses a model, and compares the result of the prewarm with the requests that
 * really arrived. Log and server are shared, so the log is emptied and connections are closed
 * after each test.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { startTestHost } from '../engine-host.fixture.ts'
import { abortLocalPrefixPrewarm, prewarmInferenceConnection } from './prewarm.ts'

const asked: string[] = []
/** A server that knows no prewarm of its own and takes its time with prompts that say so. */
const server = createServer(async (request, response) => {
  const body = Buffer.concat(await request.toArray()).toString()
  asked.push(`${request.method} ${request.url} ${request.headers.authorization ?? ''}`.trim())
  // Left without an answer, the request stays open until the client aborts it or the connections
  // are closed after the test.
  if (body.includes('slow')) return
  response.writeHead(request.url === '/v1/chat/completions' ? 200 : 404).end()
})
  .listen(0, '127.0.0.1')
  .unref()

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(async () => {
  asked.length = 0
  server.closeAllConnections()
  await host.close()
})

/**
 * Port 0 lets the system choose, so the address is read only when a test asks for it.
 */
const origin = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`
const startLocal = async (baseUrl: string, system = 'You are …') => {
  host = await startTestHost({
    host: {
      quorlix: {
        ensureQwen4ServerBaseUrl: async () => baseUrl,
        getQwen4PromptPrefix: () => ({ system, reasoningEffort: 'high' }),
      },
    },
  })
  host.ctx.selectedModel = 'qwen4'
}

test('a local server reads the beginning of the prompt, once for a while', async () => {
  await startLocal(`${origin()}/v1`)
  // The second call finds the first one under the same goal in `running` and shares its result, so
  // the log below holds two requests and not four. The 404 for the first path is followed by the
  // second.
  const both = await Promise.all([prewarmInferenceConnection(host.ctx), prewarmInferenceConnection(host.ctx)])
  expect(both).toMatchObject([{ warmed: true, status: 200 }, { warmed: true }])
  expect(await prewarmInferenceConnection(host.ctx)).toMatchObject({ skippedReason: 'cooldown' })
  expect(asked).toEqual(['POST /v1/prefix/prewarm', 'POST /v1/chat/completions'])
  expect(await prewarmInferenceConnection(host.ctx, { force: true })).toMatchObject({ warmed: true })
})

test('nobody starts a server that the person does not want yet', async () => {
  let started = 0
  const quorlix = {
    ensureQwen4ServerBaseUrl: async () => `${origin()}/${++started}`,
    getQwen4PromptPrefix: () => ({ system: '', reasoningEffort: 'high' }) as const,
    // This is looked at before the server's address is asked for, so the counter stays at 0.
    mayStartQwen4: () => false,
  }
  host = await startTestHost({ host: { quorlix } })
  host.ctx.selectedModel = 'qwen4'
  expect(await prewarmInferenceConnection(host.ctx)).toMatchObject({ skippedReason: 'local_model' })
  expect(started).toBe(0)
})

test('it gives way to a prompt, and never sends the prompt elsewhere', async () => {
  await startLocal(origin(), 'slow')
  const prewarm = prewarmInferenceConnection(host.ctx)
  // The controller is put in `ctx.prewarms.local` only once the server's address is known. An
  // abort before that would find nothing to stop.
  await expect.poll(() => asked).toHaveLength(1)
  abortLocalPrefixPrewarm(host.ctx)
  expect(await prewarm).toMatchObject({ skippedReason: 'in_flight' })
  // The next start overwrites `host`, and `afterEach` closes only the latest one.
  await host.close()

  // This host is not loopback, so `localServerRoot` gives null and nothing is sent.
  await startLocal('http://192.0.2.1/v1')
  expect(await prewarmInferenceConnection(host.ctx)).toMatchObject({ skippedReason: 'offline' })
})

test('the cloud only has to answer, but wants to know who asks', async () => {
  host = await startTestHost({
    host: { apiOrigin: origin(), requireAuth: true, refreshAuthHeader: async () => header },
  })
  host.ctx.selectedModel = 'auto'
  // Trimmed, this is empty, which counts as no login where one is required.
  let header = ' '
  expect(await prewarmInferenceConnection(host.ctx)).toMatchObject({ skippedReason: 'unauthenticated' })
  header = 'Bearer 1'
  expect(await prewarmInferenceConnection(host.ctx)).toMatchObject({ warmed: true, status: 404 })
  // It steps in for an agent without a model.
  host.ctx.selectedModel = 'agent-tavik'
  Object.assign(host.ctx.options, { quorlix: { hasAgentModel: () => false } })
  host.ctx.authHeader = header
  // Without `force` the success just before, for the same endpoint, would end this in the
  // cooldown.
  expect(await prewarmInferenceConnection(host.ctx, { force: true })).toMatchObject({ warmed: true })
  expect(asked).toEqual(['OPTIONS /api/v1/inference Bearer 1', 'OPTIONS /api/v1/inference Bearer 1'])
})
