/*
 * Checks key derivation, the npub text and event signing against fixed values, then alters a
 * signed event in two ways to see which check refuses it.
 */
import { expect, test } from 'vitest'
import { encodeNpub, nostrIdentity, signNostrEvent, validateNostrEvent } from './nostr.ts'

// Published examples of the signature and of the text form.
test('keys and signatures are those that others compute', () => {
  expect(encodeNpub('7e7e9c42a91bfef19fa929e5fda1b72e0ebc1a4c1141673e2794234d86addf4e')).toBe(
    'npub10elfcs4fr0l0r8af98jlmgdh9c8tcxjvz9qkw038js35mp4dma8qzvjptg',
  )
  const three = '3'.padStart(64, '0')
  const { pubkeyHex } = nostrIdentity(three)
  expect(pubkeyHex).toBe('f9308a019258c31049344f85f89d5229b531c845836f99b08601f113bce036f9')
  // Both keys are well-formed hex, so they pass the length check and fail only in the curve
  // library.
  for (const key of ['0'.repeat(64), 'f'.repeat(64)]) expect(() => nostrIdentity(key)).toThrow('scalar range')

  const event = signNostrEvent({ created_at: 1.9, kind: 1, tags: [['t', 'x']], content: 'Hi "you"' }, three)
  expect(event).toMatchObject({ pubkey: pubkeyHex, created_at: 1 })
  expect(validateNostrEvent(event)).toEqual({ ok: true })
  expect(validateNostrEvent({ ...event, content: 'Hi' })).toMatchObject({ reason: expect.stringContaining('SHA-256') })
  // Changing the last digit keeps the signature valid hex and the id correct, so only the Schnorr
  // check can refuse it.
  const forged = { ...event, sig: event.sig.replace(/.$/, (digit) => (digit === '0' ? '1' : '0')) }
  expect(validateNostrEvent(forged)).toMatchObject({ reason: 'Invalid BIP-340 Schnorr signature.' })
})
