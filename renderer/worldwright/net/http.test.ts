/*
 * Runs the page's HTTP client against a started server fixture, through both `askServer` and the
 * promise boundary beneath it. The single test depends on its order: the server answers, is
 * stopped, then starts again for a page of another origin.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { type GameServer, openPage, startServer } from '../client/playing.fixture.ts'
import { askServer, worldwrightHttpBoundary } from './http.ts'

let server: GameServer | undefined
afterEach(async () => {
  await server?.close()
  vi.unstubAllGlobals()
})

it("asks the page's own server, or another one", async () => {
  server = await startServer()
  openPage(server.url)
  expect(await askServer('/api/invites/none')).toEqual({ ok: false, status: 404, body: { error: 'Unknown invite.' } })
  const sent = { method: 'POST', body: '{"stop":true}' } // JSON, though no header says so
  await worldwrightHttpBoundary.fetch('api/lan/host', sent)
  expect(server.requests.at(-1)).toEqual({ route: 'POST /api/lan/host', body: { stop: true } })

  await server.stop()
  // An answered 404 resolves with `ok: false`, but with the server stopped no response exists, so
  // the call rejects and `status` is null.
  await expect(askServer('/api/lan/info')).rejects.toMatchObject({
    _tag: 'WorldwrightHttpError',
    method: 'GET',
    url: '/api/lan/info',
    status: null,
  })
  await server.start()
  openPage('https://app.vantrel.localhost/worldwright/index.html')
  await expect(askServer('/api/lan/worlds')).rejects.toThrow('This page has no game server.')
  // A full origin skips the check for the page's own server, and its trailing slash is cut before
  // the path is appended.
  expect(await askServer('/api/lan/worlds', { origin: `${server.url}/` })).toMatchObject({ body: { worlds: [] } })
})
