/*
 * Checks sealing and opening against each other, first through the general sealVx3e and openVx3e,
 * then through the VXCI functions directly. One random text and one hardware key pair serve all
 * tests, while each test makes its own recipient. The failing cases change one input at a time, so
 * that the expected message shows which check has stopped them.
 */
import { expect, test } from 'vitest'
import { concatBytes } from '#shared/text/bytes.ts'
import { p256GenerateKeyPair } from '../primitives/p256.ts'
import { createPurePqcProvider, splitHybridSecretKey } from '../primitives/pure-pqc-provider.ts'
import { randomBytes } from '../primitives/secret-bytes.ts'
import { openVx3e } from './open.ts'
import { sealVx3e } from './seal.ts'
import { openVx3eVxci } from './vxci-open.ts'
import { sealVx3eVxci } from './vxci-seal.ts'

const provider = createPurePqcProvider()
/**
 * Longer than one default chunk of 4096 bytes, so that the body has to be split.
 */
const text = randomBytes(5000)
const hardware = p256GenerateKeyPair()
const hwPskPublicKey = hardware.publicKey
const atOpener = { hwPskPublicKey, hwPskSecretKey: hardware.secretKey }

// Runs once per suite, and the recipient's key pair has to match: ML-KEM-1024 for 0x0202,
// ML-KEM-768 for 0x0201.
test.for([0x0201, 0x0202])('suite %i: only the recipient with their hardware opens it', (suiteId) => {
  const recipientKeyPair = provider.generateKemKeyPair(suiteId === 0x0202 ? 'x25519-ml-kem-1024' : 'x25519-ml-kem-768')
  const recipientPublicKeys = [recipientKeyPair.publicKey]
  const envelope = sealVx3e(text, { suiteId, recipientPublicKeys, hwPskPublicKey, aad: 'a', provider })
  const recipient = { recipientKeyPair, ...atOpener, aad: 'a' }
  // The envelope must open with the given provider and also with whatever the opener uses when it
  // gets none.
  for (const by of [provider, undefined]) {
    const opened = openVx3e(envelope, { ...recipient, provider: by })
    expect(opened.plaintext).toEqual(text)
    expect(opened).not.toHaveProperty('subkeys')
  }
  // The two halves of the secret key, simply joined, are accepted in place of a key pair.
  const recipientSecretKeyRaw = concatBytes(...splitHybridSecretKey(recipientKeyPair.secretKey))
  expect(openVx3e(envelope, { ...atOpener, aad: 'a', recipientSecretKeyRaw }).plaintext).toEqual(text)

  // Another hardware key and other associated data both change the derived keys, so they fail at
  // the same check and with the same message.
  const wrong = 'key commitment verification failed (wrong z_hw, AAD, or key)'
  const otherHardware = p256GenerateKeyPair().secretKey
  expect(() => openVx3e(envelope, { ...recipient, hwPskSecretKey: otherHardware })).toThrow(wrong)
  expect(() => openVx3e(envelope, { ...recipient, aad: 'b' })).toThrow(wrong)
  const zero = { ...recipient, hwPskSharedSecret: new Uint8Array(32) }
  expect(() => openVx3e(envelope, zero)).toThrow('refuses all-zero z_hw')
  expect(() => openVx3e(envelope, { ...recipient, recipientSecretKeyRaw: text })).toThrow('Invalid raw x25519-ml-kem')
  const stranger = provider.generateKemKeyPair(recipientKeyPair.algorithm)
  expect(() => openVx3e(envelope, { ...recipient, recipientKeyPair: stranger })).toThrow('recipient key ID mismatch')
  // Thirty bytes are too few for even the first part of the secret key, so decoding fails before
  // any agreement.
  const cut = { ...recipientKeyPair, secretKey: recipientKeyPair.secretKey.subarray(0, 30) }
  const truncated = 'Malformed recipient hybrid secret key encoding (part A truncated)'
  expect(() => openVx3e(envelope, { ...recipient, recipientKeyPair: cut, provider: undefined })).toThrow(truncated)
})

test('both sides get the same keys for an answer, and the same envelope from the same secrets', () => {
  const recipientKeyPair = provider.generateKemKeyPair('x25519-ml-kem-768')
  const senderSigKeyPair = provider.generateSigKeyPair('ed25519-ml-dsa-65')
  // Everything that is otherwise random is fixed here: the object id, the P-256 secret key and the
  // KEM seed. Leaving one out would make the two envelopes below differ.
  const fixed = {
    recipientPublicKey: recipientKeyPair.publicKey,
    hwPskPublicKey,
    objectId: randomBytes(16),
    ephemeralP256SecretKey: p256GenerateKeyPair().secretKey,
    ephemeralKemSeed64: randomBytes(64),
  }
  const sealed = sealVx3eVxci(text, fixed)
  expect(sealVx3eVxci(text, fixed)).toEqual(sealed)
  const opened = openVx3eVxci(sealed.envelope, { recipientKeyPair, ...atOpener })
  // The opener arrives at the sealer's own subkeys, which is what an answer can be encrypted with.
  // The 5000 bytes make two chunks, 4096 and 904.
  expect(opened).toMatchObject({ subkeys: sealed.subkeys, transcriptHash: sealed.transcriptHash, chunkCount: 2 })

  const { recipientPublicKey } = fixed
  const soft = sealVx3eVxci(text, { recipientPublicKey, useHwPsk: false, senderSigKeyPair, provider })
  const check = { recipientKeyPair, provider, senderSigPublicKey: senderSigKeyPair.publicKey }
  expect(openVx3eVxci(soft.envelope, check)).toMatchObject({ plaintext: text, senderVerified: true })
  // Without useHwPsk the hardware is required, so leaving out its key fails instead of sealing
  // without it.
  expect(() => sealVx3eVxci(text, { recipientPublicKey })).toThrow('requires a valid 65-byte uncompressed SEC1 hwPsk')
  expect(() => sealVx3eVxci(text, { ...fixed, useHwPsk: false })).toThrow('forbids supplying hwPskPublicKey')
  expect(() => sealVx3eVxci(text, { ...fixed, suiteId: 0x0301 })).toThrow('requires XChaCha20-Poly1305 suite')
})
