/*
 * Runs the real server and calls it with `fetch`, as a browser would. One test follows a sign-in
 * up to the server's end, the other has two servers ask for the same port.
 */
import { expect, test } from 'vitest'
import { startLoopbackCallback } from './loopback-callback.ts'

test('answers the browser, and the request that ends the wait too', async () => {
  const received: string[] = []
  const callback = await startLoopbackCallback({
    answer(url) {
      if (url.pathname !== '/callback') return { status: 404, text: 'Not found.' }
      received.push(url.searchParams.get('code') ?? '')
      // Closing before the answer is returned is the point: the page must still arrive.
      callback.close()
      return { status: 200, html: '<h1>Done</h1>' }
    },
  })
  // Browsers ask for an icon too.
  expect((await fetch(`${callback.origin}/favicon.ico`)).status).toBe(204)
  expect(await (await fetch(`${callback.origin}/other`)).text()).toBe('Not found.')

  const done = await fetch(`${callback.origin}/callback?code=c1`)
  expect(done.headers.get('content-type')).toBe('text/html; charset=utf-8')
  expect(await done.text()).toBe('<h1>Done</h1>')
  expect(received).toEqual(['c1'])
  // The port no longer listens, so the connection itself fails.
  await expect(fetch(callback.origin)).rejects.toThrow()
})

test('takes another port when the preferred one is in use', async () => {
  const answer = () => ({ status: 200, text: '' })
  const first = await startLoopbackCallback({ answer })
  // The first server still holds this port.
  const second = await startLoopbackCallback({ answer, preferredPort: first.port })
  expect(second.port).not.toBe(first.port)
  first.close()
  second.close()
})
