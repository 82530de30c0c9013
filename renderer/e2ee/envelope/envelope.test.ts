/*
 * Runs sealing, opening, header parsing and suite admission against real keys made by the pure
 * provider. The tests share one set of keys and one random text, and most seal an envelope, then
 * change a byte, a field or an option and expect a particular error. Which error appears matters,
 * because it shows how far opening got: header, unwrapping, commitment, signature or chunk. Byte
 * offsets are written out as numbers, so a change to the format has to be followed here.
 */
import { beforeAll, expect, test } from 'vitest'
import { concatBytes } from '#shared/text/bytes.ts'
import { encodeU16be } from '../primitives/big-endian.ts'
import { setDefaultVx3eCryptoProvider } from '../primitives/provider.ts'
import { createPurePqcProvider } from '../primitives/pure-pqc-provider.ts'
import { randomBytes } from '../primitives/secret-bytes.ts'
import { admitVx3eSuite } from './admission.ts'
import { parseVx3eHeader } from './header.ts'
import { openVx3e, type Vx3eOpenOptions } from './open.ts'
import { sealVx3e } from './seal.ts'

const provider = createPurePqcProvider()
/**
 * Serves as epoch base key, as direct data key and, in the orthogonal test, as the wrong shared
 * secret.
 */
const key = randomBytes(32)
const text = randomBytes(10_000)
const recipient = provider.generateKemKeyPair('x25519-ml-kem-768')
const other = provider.generateKemKeyPair('x25519-ml-kem-768')
const sender = provider.generateSigKeyPair('ed25519-ml-dsa-65')
// Lets the calls below leave out their provider option.
beforeAll(() => setDefaultVx3eCryptoProvider(provider))

/**
 * Flips the lowest bit of one byte in a copy, so the shared envelope stays intact for later
 * checks. A negative position counts from the end: -1 is the last byte.
 */
const changed = (bytes: Uint8Array, at: number) => {
  const copy = bytes.slice()
  copy[at < 0 ? copy.length + at : at]! ^= 1
  return copy
}
/** Puts a number of two bytes into a header. */
const withField = (envelope: Uint8Array, at: number, value: number) =>
  concatBytes(envelope.subarray(0, at), encodeU16be(value), envelope.subarray(at + 2))

test.for([0x0201, 0x0202, 0x0203, 0x0301])('suite %i seals for those with the key of an epoch', (suiteId) => {
  const epoch = { epochBaseKey: key, aad: 'conversation' }
  // With chunks of 4096 bytes, an empty text still makes one chunk, 8192 fills exactly two without
  // an empty third, and 8193 puts its last byte into a third.
  for (const [length, chunkCount] of [[0, 1] as const, [8192, 2] as const, [8193, 3] as const]) {
    const plain = text.subarray(0, length)
    const envelope = sealVx3e(plain, { ...epoch, suiteId, epochId: 7, chunkSize: 4096 })
    const opened = openVx3e(envelope, epoch)
    expect(opened).toMatchObject({ chunkCount, senderVerified: false, senderKid: null })
    // With no recipients the chunks begin after 39 header bytes and 32 commitment bytes, at 71.
    // The epoch id is given as a number and comes back as a bigint.
    expect(opened.header).toMatchObject({ epochId: 7n, suiteId, streamOffset: 71 })
    expect(opened.plaintext).toEqual(plain)

    const failure = (attempt: Partial<Vx3eOpenOptions>, sealed = envelope) =>
      expect(() => openVx3e(sealed, { ...epoch, ...attempt }))
    // A wrong key is caught by the commitment, before any chunk is opened.
    failure({ epochBaseKey: randomBytes(32) }).toThrow('VX3E key commitment verification failed')
    // Associated data goes into the chunks but not into the commitment, so a wrong one shows up
    // only here.
    failure({ aad: 'another' }).toThrow('AEAD authentication failed')
    // The last byte belongs to the tag of the final chunk. The cut below keeps the first chunk
    // whole, 4096 + 16 = 4112 bytes, yet it fails because that chunk was sealed as not being the
    // last.
    failure({}, changed(envelope, -1)).toThrow('AEAD authentication failed')
    // The last chunk was cut off.
    if (chunkCount > 1) failure({}, envelope.subarray(0, 71 + 4112)).toThrow('AEAD authentication failed')
  }
})

test('each recipient opens an envelope on their own, whatever happens to the entries of others', () => {
  // One key is listed twice, so its owner has the second and third entries and can fall back on
  // the third.
  const recipientPublicKeys = [other.publicKey, recipient.publicKey, recipient.publicKey]
  const envelope = sealVx3e(text, { recipientPublicKeys })
  for (const recipientKeyPair of [recipient, other]) {
    expect(openVx3e(envelope, { recipientKeyPair }).plaintext).toEqual(text)
  }
  const stranger = provider.generateKemKeyPair('x25519-ml-kem-768')
  expect(() => openVx3e(envelope, { recipientKeyPair: stranger })).toThrow('recipient key ID not found')
  expect(() => openVx3e(envelope, {})).toThrow('recipientKeyPair is required to open')

  // Key id, capsule and wrapped data key make 1176 bytes in the default suite.
  const entry = 8 + 1120 + 48
  // Hits the end of the second entry's wrapped key, at 39 + 2352 - 1 = 2390. The third entry still
  // yields the data key, but the header hash covers the whole table, so the commitment no longer
  // matches.
  const ownBroken = changed(envelope, 39 + 2 * entry - 1)
  expect(() => openVx3e(ownBroken, { recipientKeyPair: recipient })).toThrow('key commitment verification failed')
  // Now neither entry of this recipient unwraps, and opening stops before the commitment.
  const bothBroken = changed(ownBroken, 39 + 3 * entry - 1)
  expect(() => openVx3e(bothBroken, { recipientKeyPair: recipient })).toThrow('unable to unwrap DEK')
  // The first entry is untouched, yet its owner is refused too, for the same reason: the table as
  // a whole is bound.
  expect(() => openVx3e(ownBroken, { recipientKeyPair: other })).toThrow('key commitment verification failed')

  const many = Array<Uint8Array>(65).fill(recipient.publicKey)
  expect(() => sealVx3e(text, { recipientPublicKeys: many })).toThrow('Too many VX3E recipients: 65 > 64')
  expect(() => sealVx3e(text, { recipientPublicKeys, directDek: key })).toThrow('not both')
  expect(() => sealVx3e(text, {})).toThrow('requires epochBaseKey, directDek, or at least one recipientPublicKey')
})

test('the orthogonal suite mixes in a secret that both sides know', () => {
  // Suite 0x0301 takes ML-KEM-1024 keys, so the shared 768 pair wouldn't fit.
  const strong = provider.generateKemKeyPair('x25519-ml-kem-1024')
  const oobPsk32 = randomBytes(32)
  const sealed = { suiteId: 0x0301, oobPsk32 }
  const forOne = sealVx3e(text, { ...sealed, recipientPublicKeys: [strong.publicKey] })
  expect(openVx3e(forOne, { recipientKeyPair: strong, oobPsk32 }).plaintext).toEqual(text)
  // For a recipient the secret takes part in unwrapping the data key, so a wrong one fails there.
  // With a direct key, below, nothing is unwrapped and the commitment fails instead.
  expect(() => openVx3e(forOne, { recipientKeyPair: strong, oobPsk32: key })).toThrow('unable to unwrap DEK')
  expect(() => openVx3e(forOne, { recipientKeyPair: strong })).toThrow('requires 32-byte oobPsk32')

  const direct = sealVx3e(text, { ...sealed, directDek: key })
  expect(openVx3e(direct, { directDek: key, oobPsk32 }).plaintext).toEqual(text)
  expect(() => openVx3e(direct, { directDek: key, oobPsk32: key })).toThrow('key commitment verification failed')
  expect(() => sealVx3e(text, { directDek: key, oobPsk32 })).toThrow('only supported on suite 0x0301')

  // An orthogonal entry starts with 8 bytes of key id and 2 of suite id, and the capsule length
  // follows. Writing 1 into the upper half of its four bytes claims at least 65,536 bytes, more
  // than the envelope has.
  const capsuleLengthAt = 39 + 10
  const tooLong = withField(forOne, capsuleLengthAt, 1)
  expect(() => parseVx3eHeader(tooLong)).toThrow('truncated in orthogonal recipient capsule/wrappedDek')
})

test('a sender is who they should be', () => {
  const signHashSender = (digest: Uint8Array) => ({ hashSigAlg: 2, signature: hashSignature(digest) })
  // The digest padded with zeros to 659 bytes, so checking a signature means building it again
  // from the digest.
  const hashSignature = (digest: Uint8Array) => concatBytes(digest, new Uint8Array(659 - 32))
  const verifyHashSender = (digest: Uint8Array, { signature }: { signature: Uint8Array }) =>
    hashSignature(digest).every((byte, index) => byte === signature[index])
  const envelope = sealVx3e(text, { directDek: key, senderSigKeyPair: sender, signHashSender, chunkSize: 4096 })
  const open = (options: Vx3eOpenOptions, sealed = envelope) => openVx3e(sealed, { directDek: key, ...options })

  const senderSigPublicKey = sender.publicKey
  const checked = open({ senderSigPublicKey, verifyHashSender, requireHashSenderSignature: true })
  expect(checked).toMatchObject({ senderVerified: true, hashSenderVerified: true, chunkCount: 3 })
  expect(checked.plaintext).toEqual(text)
  // Opening without any check succeeds, and the key id is still reported. It is what the sender
  // claims, not proof.
  expect(open({})).toMatchObject({ senderVerified: false, hashSenderVerified: false, senderKid: checked.senderKid })

  expect(() => open({ requireSenderSignature: true })).toThrow('requires senderSigPublicKey')
  const another = provider.generateSigKeyPair('ed25519-ml-dsa-65').publicKey
  expect(() => open({ senderSigPublicKey: another })).toThrow('sender_kid mismatch')
  // The hash trailer has 3 bytes before its signature, 662 in all, so the byte just before it is
  // the last of the hybrid trailer.
  const hashBytes = 3 + 659
  const forged = changed(envelope, -hashBytes - 1)
  expect(() => open({ senderSigPublicKey }, forged)).toThrow('sender signature verification failed')
  expect(() => open({ verifyHashSender: () => false })).toThrow('hash-based sender signature verification failed')
  // The length field sits one byte into the hash trailer, 661 bytes from the end.
  const oddLength = withField(envelope, envelope.length - 661, 660)
  expect(() => open({}, oddLength)).toThrow('unsupported hash sender signature trailer')

  const unsigned = sealVx3e(text, { directDek: key })
  expect(() => open({ requireSenderSignature: true }, unsigned)).toThrow('missing required PQ sender signature')
  expect(() => open({ requireHashSenderSignature: true }, unsigned)).toThrow('(code=5)')
  // Flags 3 announce a sender signature in an envelope of 87 bytes, where 3381 more would be
  // needed.
  const short = withField(sealVx3e(new Uint8Array(0), { directDek: key }), 35, 3)
  expect(() => parseVx3eHeader(short)).toThrow('truncated in recipient wraps or commitment tag')
})

test('headers that make no sense are refused before any key is used', () => {
  const envelope = sealVx3e(text, { epochBaseKey: key })
  const forOne = sealVx3e(text, { recipientPublicKeys: [recipient.publicKey], pacedStream: true })
  expect(parseVx3eHeader(forOne)).toMatchObject({ flags: 32, hasPacedStream: true, recipientCount: 1 })
  // Each row breaks one rule. The offsets are 4 for the version, 5 for the suite, 31 for the chunk
  // size, 35 for the flags and 37 for the recipient count. Flags 0x42 contain the unknown bit 64,
  // and 0x12 asks for a shared secret outside suite 0x0301. A count of 64 is allowed, but its
  // table would take 75,264 bytes.
  const refused: [header: Uint8Array, message: string][] = [
    [envelope.subarray(0, 86), 'shorter than minimum header'],
    [changed(envelope, 0), 'Invalid VX3E magic header'],
    [changed(envelope, 4), 'Unsupported VX3E version: 2'],
    [withField(envelope, 5, 0x0204), 'Unsupported VX3E suite_id: 0x204'],
    [withField(envelope, 31, 0), 'Invalid VX3E chunk_size 0 '],
    [withField(envelope, 35, 0x42), 'Unknown VX3E flags bit set: 0x42'],
    [withField(envelope, 35, 0x12), 'requires suite 0x0301 (got 0x201)'],
    [withField(envelope, 35, 0), 'n_recipients=0 (must be 1..64)'],
    [withField(envelope, 37, 1), 'epoch_derived_dek forbids HW-PSK and requires n_recipients=0'],
    [withField(forOne, 37, 65), 'n_recipients=65 (must be 1..64)'],
    [withField(forOne, 37, 64), 'truncated in recipient wraps'],
    [withField(forOne, 35, 4), 'ephemeral P-256 public key is not a valid SEC1 point'],
  ]
  for (const [header, message] of refused) expect(() => parseVx3eHeader(header)).toThrow(message)
  // The nearest sizes outside the range, refused when sealing as well.
  for (const chunkSize of [4095, 1_048_577]) {
    expect(() => sealVx3e(text, { epochBaseKey: key, chunkSize })).toThrow('must be an integer in 4096..1048576')
  }
})

test('a policy admits suites by what they rest on', () => {
  const code = (suiteId: number, flags: number, bannedFamilyMask: number, rest: object = {}) =>
    admitVx3eSuite({ suiteId, flags, bannedFamilyMask, requireOrthogonal: true, requireHashSig: false, ...rest })
  // Suite 0x0201 rests on lattices alone, so it lacks a second family. Suite 0x0301 adds codes;
  // banning those with mask 8 leaves one again, and the shared secret of flag 16 makes up for it.
  expect([code(0x0201, 0, 0), code(0x0301, 0, 0), code(0x0301, 0, 8), code(0x0301, 16, 8)]).toEqual([4, 0, 4, 0])
  const lenient = { requireOrthogonal: false }
  // In order: an unknown suite, a shared secret outside the orthogonal suite, a mask above 31, and
  // a ban on the single family in use.
  expect([code(1, 0, 0), code(0x0201, 16, 0), code(0x0201, 0, 32), code(0x0201, 0, 2, lenient)]).toEqual([1, 2, 3, 3])
  const hash = { ...lenient, requireHashSig: true }
  // In order: the hash signature is missing, it is there but mask 16 is banned, and both
  // conditions hold.
  expect([code(0x0201, 0, 0, hash), code(0x0201, 8, 16, hash), code(0x0201, 8, 0, hash)]).toEqual([5, 3, 0])
})
