import { afterEach, expect, test, vi } from 'vitest'
import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'
import { rendererOrigin, resolveRendererUrl } from './renderer-address.ts'

afterEach(() => vi.unstubAllEnvs())

const server = 'http://127.0.0.1:5173'

test.for<[env: Record<string, string>, url: string]>([
  [{}, 'vantrel://app/index.html?mode=popout'],
  [{ VX_RENDERER_URL: `${server}/` }, `${server}/index.html?mode=popout`],
  [{ VX_RENDERER_URL: `${server}/app?mode=main&a=1` }, `${server}/app?mode=popout&a=1`],
  [{ VX_WEB_ORIGIN: server, VX_DESKTOP_LIVE_WEB: '1' }, `${server}/index.html?mode=popout`],
  [{ VX_DESKTOP_LIVE_WEB: '1' }, `${CLOUD_ORIGIN}/app?mode=popout`],
  [{ VX_DESKTOP_LIVE_WEB: 'true' }, 'vantrel://app/index.html?mode=popout'],
  [{ VX_DESKTOP_LIVE_WEB: '1', VX_DESKTOP_OFFLINE: '1' }, 'vantrel://app/index.html?mode=popout'],
  [{ VX_RENDERER_URL: 'localhost:5173' }, 'vantrel://app/index.html?mode=popout'],
])('from source with %j a window loads %s', ([env, url]) => {
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  expect(resolveRendererUrl('index.html?mode=popout')).toBe(url)
  expect(url.startsWith(rendererOrigin('index.html'))).toBe(true)
})
