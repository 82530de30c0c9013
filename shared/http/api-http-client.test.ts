/*
 * Checks the client against real HTTP servers on this machine, so that bodies, waits, time limits
 * and refused connections are met as they occur. Each test scripts the answers with `serve`, asks
 * the returned address through the client and compares the result, in some cases with the number
 * of requests that arrived. `serve` also sets the shared `close`, which runs after each test.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Effect, Schema } from 'effect'
import { afterEach, expect, test } from 'vitest'
import { ApiHttpClient, apiHttpClientFacade } from './api-http-client.ts'

let close = () => {}
afterEach(() => close())

/** A server that gives its answers one after the other, and the last one from then on. */
async function serve(...answers: ((request: IncomingMessage, response: ServerResponse) => void)[]) {
  const seen: number[] = []
  const server = createServer((request, response) => {
    seen.push(Date.now())
    // With two answers the third request gets index min(3, 2) - 1 = 1, the last again. With none
    // the index is -1, and the request stays unanswered.
    const answer = answers[Math.min(seen.length, answers.length) - 1]
    answer?.(request, response)
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  close = () => {
    // An answer left half written would otherwise hold its connection, and the server, open.
    server.closeAllConnections()
    server.close()
  }
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1?key=abc`, seen }
}

const status =
  (code: number, body = '') =>
  (_: IncomingMessage, response: ServerResponse) => {
    response.writeHead(code).end(body)
  }
const echo = async (request: IncomingMessage, response: ServerResponse) => {
  const body = Buffer.concat(await request.toArray()).toString()
  response.end(JSON.stringify({ method: request.method, type: request.headers['content-type'], body }))
}

// Only an undefined `jsonBody` counts as absent, so null goes out as the text `null`. A given
// content type wins over the default for `textBody`.
test.each([
  [{ jsonBody: null }, 'application/json', 'null'],
  [{ textBody: 'a' }, 'text/plain', 'a'],
  [{ textBody: 'a', headers: { 'Content-Type': 'text/csv' } }, 'text/csv', 'a'],
  [{ rawBody: new URLSearchParams({ a: '1 2' }) }, 'application/x-www-form-urlencoded', 'a=1+2'],
  [{ rawBody: new Uint8Array([97]) }, 'application/octet-stream', 'a'],
  [{ rawBody: null }, undefined, ''],
])('sends %j', async (options, type, body) => {
  const { url } = await serve(echo)
  const response = await apiHttpClientFacade.request({ method: 'POST', url, ...options })
  expect(response.json()).toEqual({ method: 'POST', type, body })
})

test('what passes is asked again, with longer waits, and fails in the end', async () => {
  const { url, seen } = await serve(status(503, 'busy'))
  const asked = apiHttpClientFacade.request({ url, retries: 2, retryBaseDelayMs: 40 })
  await expect(asked).rejects.toMatchObject({
    _tag: 'HttpApiError',
    status: 503,
    body: 'busy',
    message: `Transient HTTP 503 for GET ${url.replace('abc', '[REDACTED]')}`,
  })
  expect(seen).toHaveLength(3)
  // The waits are 40 and then 80 ms; one less is allowed, as the clock counts whole milliseconds.
  expect(seen[1]! - seen[0]!).toBeGreaterThanOrEqual(39)
  expect(seen[2]! - seen[1]!).toBeGreaterThanOrEqual(79)
})

test('every other status is an answer', async () => {
  const { url, seen } = await serve(status(500))
  expect(await apiHttpClientFacade.request({ url, retries: 3 })).toMatchObject({ status: 500, ok: false })
  expect(seen).toHaveLength(1)
  expect((await apiHttpClientFacade.fetch((await serve(status(503))).url)).status).toBe(503)
})

test('an attempt that takes too long is given up and repeated', async () => {
  // Sends a part of the body but never ends it, so the limit must cover reading the body too.
  const halfAnAnswer = (_: IncomingMessage, response: ServerResponse) => void response.write('half')
  const { url, seen } = await serve(halfAnAnswer, status(200, 'whole'))
  expect((await apiHttpClientFacade.request({ url, timeoutMs: 200, retries: 1 })).text).toBe('whole')
  expect(seen).toHaveLength(2)

  const slow = await serve(halfAnAnswer)
  // `fetch` puts the method in capitals. The status is null even if 200 had arrived, since a
  // timeout reports none.
  await expect(apiHttpClientFacade.fetch(slow.url, { method: 'put', timeoutMs: 50 })).rejects.toMatchObject({
    status: null,
    message: expect.stringMatching(/^HTTP PUT http.* timed out after 50ms$/),
  })
})

test('a server that is not there is a failure that says why', async () => {
  const { url } = await serve()
  close()
  await expect(apiHttpClientFacade.request({ url })).rejects.toMatchObject({
    status: null,
    message: expect.stringContaining('ECONNREFUSED'),
  })
})

test('JSON is decoded, or the failure tells what was wrong', async () => {
  // Each run of `ask` sends a new request. The empty body parses to null, which doesn't fit the
  // struct; the 404 fails before any decoding.
  const { url } = await serve(status(200, '{"n":1}'), status(200, ''), status(404, 'gone'))
  const ask = Effect.gen(function* () {
    const client = yield* ApiHttpClient
    return yield* client.requestJson({ url }, Schema.Struct({ n: Schema.Number }))
  }).pipe(Effect.provide(ApiHttpClient.layer))
  expect(await Effect.runPromise(ask)).toEqual({ n: 1 })
  await expect(Effect.runPromise(ask)).rejects.toThrow('Schema decode failed for')
  await expect(Effect.runPromise(ask)).rejects.toMatchObject({ status: 404, body: 'gone' })
})

test('a response without content has no body', async () => {
  const response = await apiHttpClientFacade.fetch((await serve(status(204))).url)
  // `Response` refuses even an empty body for 204, so the client must pass null.
  expect([response.status, response.body]).toEqual([204, null])
})
