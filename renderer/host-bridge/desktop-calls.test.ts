/*
 * Plays the host by putting a fake bridge or a fake message function on the page's globals, then
 * calls the desktop functions through them. Effects are run as promises, and for failures the
 * error is flipped into the result so that its message can be compared. The cases cover links,
 * failure messages, renamed calls and the retry for a sync token.
 */
import { Effect } from 'effect'
import { afterEach, expect, test, vi } from 'vitest'
import { callDesktopBridge, fetchDesktopSyncToken, openExternalUrl } from './desktop-calls.ts'
import { hostGlobals } from './host-globals.ts'

// The globals outlive a test, so a bridge left behind would make the next one see a desktop.
afterEach(() => {
  vi.unstubAllGlobals()
  delete hostGlobals.__vxIdeBridge
  delete hostGlobals.__vxDesktopPostMessage
})

// The address that opens is the parsed one, with scheme and host in lower case. The tab must be
// refused before parsing, since the URL parser would silently drop it.
test.each([
  [' HTTPS://Example.com/a ', 'https://example.com/a'],
  ['https://example.com/\tb', null],
  ['ftp://example.com', null],
  ['https://', null],
  ['javascript:alert(1)', null],
])('opens only pages of the web: %j', (url, opened) => {
  const open = vi.fn()
  vi.stubGlobal('open', open)
  expect(openExternalUrl(url)).toBe(opened !== null)
  expect(open.mock.calls).toEqual(opened === null ? [] : [[opened, '_blank', 'noopener,noreferrer']])
})

test('a failed call says why', async () => {
  const failure = (method: string, withinMs?: number) =>
    Effect.runPromise(Effect.map(Effect.flip(callDesktopBridge(method, {}, withinMs)), ({ message }) => message))
  expect(await failure('app.x')).toBe('DesktopBridge unavailable for app.x')
  const invokeIde = vi.fn(async (method: string) => ({ ok: false, error: `Unknown IDE method: ${method}` }))
  // A bridge alone isn't enough: the platform `web` doesn't count as a desktop, so `invokeIde`
  // isn't reached.
  hostGlobals.__vxIdeBridge = { platform: 'web', invokeIde }
  expect(await failure('app.x')).toBe('DesktopBridge unavailable for app.x')
  hostGlobals.__vxIdeBridge = { platform: 'desktop-shell', invokeIde }
  expect(await failure('app.x')).toBe('Unknown IDE method: app.x')
  expect(await failure('shell.openExternal')).toBe('Invalid external URL for shell.openExternal')
  // This promise doesn't settle, so the limit of 1 ms has to end the call.
  invokeIde.mockReturnValue(new Promise(() => {}))
  expect(await failure('app.x', 1)).toBe('DesktopBridge timeout calling app.x')
})

test('calls go by the names that the desktop has for them', async () => {
  // Says `ok` just for the desktop's own name, so the call passes only if `workspace.pickFolder`
  // was renamed on the way.
  const invokeIde = async (method: string) => ({ ok: method === 'idePickDirectory', cwd: '/work', branch: 'main' })
  hostGlobals.__vxIdeBridge = { platform: 'desktop-shell', invokeIde }
  expect(await Effect.runPromise(callDesktopBridge('workspace.pickFolder'))).toEqual({
    folder: '/work',
    branch: 'main',
  })
})

test('a token without an end is asked for again, and one that seems old by this clock is not', async () => {
  const asked: unknown[] = []
  const grants = [
    { token: 'endless', expiresAtMs: 0, accountId: 'acct_1' },
    { token: 'new', expiresAtMs: 1, accountId: 'acct_1' },
    { ok: false, message: 'Not logged in.' },
    { ok: false, message: 'Could not mint Convex sync token.' },
  ]
  hostGlobals.__vxDesktopPostMessage = ({ id, forceRefresh }) => {
    asked.push(forceRefresh)
    queueMicrotask(() => hostGlobals.__vxAppRpc?.(id!, grants.shift()))
  }
  expect(await fetchDesktopSyncToken()).toMatchObject({ kind: 'token', token: { token: 'new' } })
  // The array awaits its items in order, so the first call takes the third grant and the second
  // the fourth.
  expect([await fetchDesktopSyncToken(), await fetchDesktopSyncToken()]).toEqual([
    { kind: 'signed_out' },
    { kind: 'fallback' },
  ])
  // The first fetch asks twice: `endless` ends at 0 and forces a refresh, while `new` ends at 1,
  // long past, and is still taken.
  expect(asked).toEqual([false, true, false, false])
})
