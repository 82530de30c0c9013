/*
 * Runs a key ring through one change of keys in three ways: proposed here and settled, followed
 * from the host, and proposed here when the host's own proposal arrives. Each has to end in the
 * same state, which is probed with frames sealed under the old and new keys.
 */
import { expect, test } from 'vitest'
import { encryptTunnelFrame, type TunnelPath } from './frames.ts'
import { KeyRing } from './key-ring.ts'
import { deriveRekeyKeys } from './session-keys.ts'

const sessionId = 's'.repeat(32)
/**
 * Makes new buffers at each call, because the ring zeroes keys that it replaces.
 */
const first = () => ({ send: Buffer.alloc(32, 1), receive: Buffer.alloc(32, 2) })
const next = deriveRekeyKeys(first(), sessionId, 1)

const changes = {
  'this computer': (ring: KeyRing) => {
    ring.propose(() => {})
    expect([ring.canRekey, ring.settle(2, 'direct'), ring.settle(1, 'direct')]).toEqual([false, false, true])
  },
  'the host': (ring: KeyRing) => {
    expect([ring.follow(2, 'direct', () => {}), ring.follow(1, 'direct', () => {})]).toEqual([false, true])
  },
  'both at once': (ring: KeyRing) => {
    ring.propose(() => {})
    expect(ring.follow(1, 'direct', () => {})).toBe(true)
  },
}

test.for(Object.entries(changes))('late frames of the other path still open after a change by %s', ([, change]) => {
  const ring = new KeyRing(first(), sessionId)
  const opens = (key: Buffer, path: TunnelPath, number: bigint) =>
    Boolean(
      ring.open(
        path,
        number,
        encryptTunnelFrame(key, path, number, { streamId: 0, type: 7, payload: Buffer.alloc(0) }),
      ),
    )
  change(ring)
  expect(ring.keys).toEqual(next)
  expect(opens(first().receive, 'direct', 1n)).toBe(false)
  expect(opens(first().receive, 'relay', 1n)).toBe(true)
  // The first relay frame under the new key drops the old one there, so number 3 fails and 2 stays
  // the last received.
  expect(opens(next.receive, 'relay', 2n)).toBe(true)
  expect(opens(first().receive, 'relay', 3n)).toBe(false)
  expect([ring.lastReceived('relay'), ring.lastReceived('direct')]).toEqual([2n, 0n])
})
