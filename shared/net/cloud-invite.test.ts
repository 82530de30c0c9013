/*
 * Checks that a tunnel's address is built and recognized strictly, and that invites disappear from
 * text while near misses stay.
 */
import { expect, test } from 'vitest'
import { isTunnelVirtualHost, redactCloudTunnelInvites, tunnelVirtualOrigin } from './cloud-invite.ts'

const session = '0123456789abcdef'.repeat(2)

test('a tunnel session has an address that leads nowhere else', () => {
  const origin = tunnelVirtualOrigin(` ${session.toUpperCase()} `)
  expect(origin).toBe(`https://${session}.vx-tunnel.invalid`)
  expect(isTunnelVirtualHost(`${new URL(origin).hostname}.`)).toBe(true)
  expect(isTunnelVirtualHost(`a.${new URL(origin).hostname}`)).toBe(false)
  // Dropping one character leaves 31, so the length check throws.
  expect(() => tunnelVirtualOrigin(session.slice(1))).toThrow('must be 32 lowercase hex characters')
})

test('invites are hidden wherever they stand', () => {
  expect(redactCloudTunnelInvites('/infer connect vxt1_abcDEF-_12345, again')).toBe(
    '/infer connect [REDACTED_CLOUD_INVITE], again',
  )
  // The first has 11 characters after the prefix, one too few; the second starts inside a word.
  expect(redactCloudTunnelInvites('vxt1_12345678901 myvxt1_1234567890123')).toBe(
    'vxt1_12345678901 myvxt1_1234567890123',
  )
})
