/*
 * Checks both roads a request can take to the cloud, and the text that a failure turns into. A spy
 * stands in for `fetch`, and globals play the desktop host, so no request leaves the test.
 */
import { Effect } from 'effect'
import { beforeEach, expect, test, vi } from 'vitest'
import { extractErrorText } from '../base/error-text.ts'
import { hostGlobals } from '../host-bridge/host-globals.ts'
import { detectPlatform } from './client/platform-capabilities.ts'
import { sendCloudWrite } from './client/write.ts'
import { type FailureStyle, failureText } from './failure-text.ts'
import { cloudRequest, HttpJsonError } from './http-json.ts'

// The first test leaves a desktop bridge in the globals. Unless it is removed, the write in the
// last test would go to that host and not to the spied `fetch`.
beforeEach(() => {
  delete hostGlobals.__vxIdeBridge
  delete hostGlobals.__vxDesktopPostMessage
})

test('a request has its key on every road to the cloud', async () => {
  const asked = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({ by: 'the page' }))
  const ask = () => Effect.runPromise(cloudRequest('POST', '/api/teams', { name: 'A' }, { idempotencyKey: 'k' }))
  // A page of the web may have a workspace of its own.
  hostGlobals.__vxIdeBridge = { platform: 'web', invokeIde: async () => ({ ok: false, error: 'Not for the cloud.' }) }
  // A bridge alone doesn't make a desktop: with the platform `web` the request still goes through
  // `fetch`, and the bridge's refusal is never seen.
  expect(await ask()).toEqual({ by: 'the page' })
  // `Headers` makes the lookup independent of how the name is capitalised.
  expect(new Headers(asked.mock.calls[0]![1]?.headers).get('idempotency-key')).toBe('k')
  expect(detectPlatform()).toMatchObject({ surface: 'web', local: { quorlix: false } })

  hostGlobals.__vxIdeBridge = { ...hostGlobals.__vxIdeBridge, platform: 'linux' }
  // The host sends back the call it got, without `id` and `method`, so the test can compare what
  // crossed the bridge. The answer waits for a microtask, so it comes only after the posting has
  // returned.
  hostGlobals.__vxDesktopPostMessage = ({ id = '', method, ...call }) => {
    queueMicrotask(() => hostGlobals.__vxAppRpc?.(id, { ok: true, data: call }))
  }
  const call = { httpMethod: 'POST', path: '/api/teams', payload: { name: 'A' }, idempotencyKey: 'k' }
  expect(await ask()).toEqual(call)
})

const page = '<html>Bad gateway'
test.each<[FailureStyle, string | undefined, string]>([
  ['plain', '{"error":" No credits. "}', 'No credits.'],
  ['plain', '{"error":" ","message":"Later"}', 'Later'],
  ['plain', '{"code":"c"}', 'HTTP 500'],
  ['plain', page, 'HTTP 500'],
  ['status', page, 'Failed (HTTP 500)'],
  ['body', page, 'HTTP 500'],
  ['code', '{"error":"No."}', 'HTTP 500'],
  ['any', '{"detail":"Why"}', 'Why'],
  ['any', undefined, 'What the host says'],
])('a failure says in the style %s of %j: %s', (style, body, text) => {
  // In the last row the body is undefined and the message isn't the standard one for 500, so the
  // message comes back before the style is looked at.
  const error = new HttpJsonError({ message: 'What the host says', status: 500, body })
  // Without a fallback, `plain` ends at the bare code.
  expect(failureText(error, style, style === 'status' ? 'Failed' : '')).toBe(text)
})

test('a failed write tells all that is known of it, and people find the sentence', async () => {
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({ error: 'Taken.' }, { status: 409 }))
  const outcome = await Effect.runPromise(sendCloudWrite('POST', '/api/teams', {}))
  const message = outcome._tag === 'Failed' ? outcome.message : ''
  // This compares a piece of the JSON text, so the order of the keys in `failureRecord` matters.
  expect(message).toContain('"status":409,"method":"POST","url":"/api/teams"')
  expect(extractErrorText(message)).toBe('Taken.')
})
