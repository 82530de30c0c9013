/*
 * Runs the outbox on its default storage against a scripted backend, and checks numbering,
 * repeated ids, retries, sealing anew for a later epoch and revocation. The helpers fix the clock
 * at 5, enqueue operations whose id is also their text, and open stored envelopes to see what they
 * say. Each test has an outbox of its own, so its numbers start at 1.
 */
import { expect, test, vi } from 'vitest'
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { openVx3e } from '../envelope/open.ts'
import { sealVx3e } from '../envelope/seal.ts'
import { randomBytes } from '../primitives/secret-bytes.ts'
import { E2eeOfflineOutbox, type E2eeSendResult, type ReSeal } from './offline-outbox.ts'
import type { E2eeOutboxEntry } from './outbox-storage.ts'

const epochBaseKey32 = randomBytes(32)
const ok: E2eeSendResult = { kind: 'ok', replayed: false }
const open = () => new E2eeOfflineOutbox({ deviceId: 'dev', now: () => 5 })
/**
 * `more` is spread last, so a test can add or replace fields, such as `keyEpoch`.
 */
const say = (outbox: E2eeOfflineOutbox, opId: string, more: object = {}) =>
  outbox.enqueue({ opId, conversationId: 'c', plaintext: opId, epochBaseKey32, ...more })
const textOf = ({ ciphertextEnvelopeB64, aad }: E2eeOutboxEntry) => {
  // Opens with the entry's own associated data, so this also shows that what is stored matches
  // what was sealed.
  const { plaintext } = openVx3e(base64Decode(ciphertextEnvelopeB64), { epochBaseKey: epochBaseKey32, aad })
  return new TextDecoder().decode(plaintext)
}
/** Takes the answers one by one, and then takes everything. */
const backend = (...answers: E2eeSendResult[]) => vi.fn(async (_: E2eeOutboxEntry) => answers.shift() ?? ok)
const sent = (send: ReturnType<typeof backend>) => send.mock.calls.map(([{ opId }]) => opId)

test('operations are sealed once and sent in their order, the failed one first', async () => {
  const outbox = open()
  // All four start without waiting for each other. The repeated `a` must not use up a number.
  const [first, again] = await Promise.all([say(outbox, 'a'), say(outbox, 'a'), say(outbox, 'b'), say(outbox, 'c')])
  // The very same object: the second call seals nothing.
  expect(again).toBe(first)
  // Nothing stands between the two colons because the operation has no turn.
  expect(first).toMatchObject({ aad: 'c::1:dev:1', deviceOpSeq: 1, status: 'pending', createdAtMs: 5 })
  expect(textOf(first!)).toBe('a')

  // `a` is taken as a repeat, `b` is turned down and ends the flush, and `c` isn't tried: one
  // flushed, two remaining.
  const send = backend({ kind: 'ok', replayed: true }, { kind: 'retryable_error', message: 'Busy.' })
  expect(await outbox.flush(send)).toMatchObject({ flushed: 1, replayed: 1, remaining: 2, lastError: 'Busy.' })
  expect(await outbox.listPending()).toMatchObject([{ opId: 'b', status: 'failed', attempts: 1 }, { opId: 'c' }])
  expect(await outbox.flush(send)).toMatchObject({ flushed: 2, remaining: 0, lastError: null })
  // `b` stands twice, as it is tried again before `c`.
  expect(sent(send)).toEqual(['a', 'b', 'b', 'c'])
  // Three operations took the numbers 1 to 3. The second attempt at `b` took none.
  expect(await outbox.getMetadata()).toMatchObject({ nextDeviceOpSeq: 4, lastAckedDeviceOpSeq: 3 })
})

test('what stands under an old epoch is sealed anew when the account has moved on', async () => {
  const outbox = open()
  await say(outbox, 'old')
  await say(outbox, 'new', { keyEpoch: 4 })
  const reSeal: ReSeal = (entry, epochId) => {
    const sealed = sealVx3e(new TextEncoder().encode('anew'), { epochBaseKey: epochBaseKey32, epochId, aad: 'x' })
    // An id that isn't empty gives `x`, the same associated data as in the sealing above. `textOf`
    // couldn't open the envelope otherwise.
    return { ciphertextEnvelopeB64: base64Encode(sealed), aad: entry.opId && 'x' }
  }
  const stale: E2eeSendResult = { kind: 'epoch_stale', minWriteEpoch: 2, currentEpoch: 3 }
  const onEpochStale = async () => reSeal
  const expected = { epochStale: { minWriteEpoch: 2, currentEpoch: 3 }, lastError: 'EPOCH_STALE:2', remaining: 2 }
  // With no retries allowed, the callback isn't asked and both entries stay.
  expect(await outbox.flush(backend(stale), { onEpochStale, maxEpochRetries: 0 })).toMatchObject(expected)

  const send = backend(stale)
  expect(await outbox.flush(send, { onEpochStale })).toMatchObject({ flushed: 2, remaining: 0, epochStale: null })
  // Three calls: `old` turned down, `old` sealed anew, then `new`. The first is skipped.
  const [, resealed, untouched] = send.mock.calls.map(([entry]) => entry)
  expect(resealed).toMatchObject({ opId: 'old', keyEpoch: 3, deviceOpSeq: 1 })
  // `new` was sealed for epoch 4, later than the target 3, so it keeps its text.
  expect([textOf(resealed!), textOf(untouched!), untouched!.keyEpoch]).toEqual(['anew', 'new', 4])
})

test('a revoked device neither takes nor sends anything any more', async () => {
  const outbox = open()
  await say(outbox, 'a')
  const revoked = await outbox.flush(backend({ kind: 'device_revoked', reason: 'Lost.' }))
  expect(revoked).toMatchObject({ deviceRevoked: true, remaining: 1, lastError: 'Lost.' })
  const send = backend()
  // The mark in the metadata ends this flush before anything is sent. The backend's reason isn't
  // kept there, so the constant stands in its place.
  expect(await outbox.flush(send)).toMatchObject({ deviceRevoked: true, lastError: 'DEVICE_REVOKED' })
  expect(send).not.toHaveBeenCalled()
  await expect(say(outbox, 'b')).rejects.toThrow('Device dev is revoked')
})
