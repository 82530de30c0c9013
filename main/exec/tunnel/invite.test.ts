/*
 * Builds invites as the parser expects them, a JSON record in base64url behind the prefix with
 * some fields changed, and checks what comes back. The tests cover the tidied result, the message
 * for each broken invite, and which relay origins pass.
 */
import { expect, test } from 'vitest'
import { parseCloudTunnelInvite } from './invite.ts'

const record = {
  v: 1,
  r: 'https://relay.example.org/',
  s: 'A'.repeat(32),
  h: 'b'.repeat(64),
  k: 'c'.repeat(64),
  exp: 5,
}
const write = (change: object = {}) =>
  `vxt1_${Buffer.from(JSON.stringify({ ...record, ...change })).toString('base64url')}`

test('an invite is read and put in order', () => {
  // The label loses its leading space before it is cut, so 128 letters are left and not 127. The
  // blank `pq` and the unknown `more` must both vanish.
  const given = { label: ` ${'x'.repeat(200)}`, pq: ' ', zdr: true, more: 1 }
  expect(parseCloudTunnelInvite(` ${write(given)}\n`)).toEqual({
    ...record,
    r: 'https://relay.example.org',
    s: 'a'.repeat(32),
    label: 'x'.repeat(128),
    zdr: true,
  })
})

test.for([
  ['vxt1_', 'cloud tunnel invite length'],
  [write().replace('vxt1', 'VXT1'), 'must start with "vxt1_"'],
  [`${write()}=`, 'Malformed base64url'],
  [write({ v: 2 }), "can't be read"],
  [write({ pqRequired: 'yes' }), "can't be read"],
  [write({ s: 'a'.repeat(31) }), 'sessionId'],
  [write({ k: 'x'.repeat(64) }), 'claimSecret'],
  [write({ exp: 1.5 }), 'expiration'],
])('refuses %s', ([text, reason]) => {
  expect(() => parseCloudTunnelInvite(text!)).toThrow(reason)
})

test('a relay is on the internet, in the tailnet or on this computer', () => {
  const isAllowed = (r: string) => {
    try {
      return Boolean(parseCloudTunnelInvite(write({ r })))
    } catch {
      return false
    }
  }
  const allowed = ['https://relay.example.org:8443', 'http://127.0.0.1:9', 'https://gpu.tail1.ts.net']
  const refused = [
    ...['http://relay.example.org', 'https://localhost', 'https://127.0.0.1', 'https://[::1]', 'https://gpu.local'],
    ...[
      'https://me@relay.example.org',
      'https://relay.example.org/a',
      'https://relay.example.org?a',
      'ws://a.example.org',
    ],
  ]
  // Comparing whole lists makes a failure show which origin was judged wrongly, which a plain true
  // or false wouldn't.
  expect([...allowed, ...refused].filter(isAllowed)).toEqual(allowed)
})
