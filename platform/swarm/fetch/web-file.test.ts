/*
 * Lets a local server send three of six bytes and fall silent, and expects `read` to get the rest
 * with a second, ranged request.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test, vi } from 'vitest'
import { Pace } from '../pace.ts'
import { WebFile } from './web-file.ts'

test('a connection that has died without a sign is left for a new one', async () => {
  const server = createServer(({ headers }, response) => {
    if (!headers.range) return response.writeHead(200, { 'content-length': 6 }).write('abc')
    response.writeHead(206, { 'content-range': 'bytes 3-5/6' }).end('def')
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // Only these timers are faked, so the real connection goes on working.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const begun = Promise.withResolvers<void>()
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const file = new WebFile(address, { pace: new Pace(), onBytes: () => begun.resolve() })
  const read = file.read(0, 6, new AbortController().signal)
  // The first bytes have to be here before the clock is moved.
  await begun.promise
  // Covers the 30 seconds of silence and the short wait before the retry.
  await vi.advanceTimersByTimeAsync(60_000)
  vi.useRealTimers()
  expect(`${await read}`).toBe('abcdef')
  server.closeAllConnections()
  server.close()
})
