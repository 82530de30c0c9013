/*
 * Seals a plaintext for a single recipient with a body key that comes out of the key agreement
 * itself. An X25519 and ML-KEM encapsulation, joined by a P-256 agreement with the recipient's
 * hardware unless that is switched off, yields the shared secrets. These are combined with a hash
 * of the header, the capsule and the associated data into one master secret, and its subkeys
 * encrypt the body and commit to the key. The header has to be encoded first, because both the
 * hash and the body take its bytes.
 */
import { concatBytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { isValidP256Point, p256Ecdh, p256GenerateKeyPair, p256PublicKey } from '../primitives/p256.ts'
import type { KemAlgorithm, SigKeyPair, Vx3eCryptoProvider } from '../primitives/provider.ts'
import { createPurePqcProvider } from '../primitives/pure-pqc-provider.ts'
import { randomBytes, zeroize } from '../primitives/secret-bytes.ts'
import { type AssociatedData, bytesOfAad, sealBody } from './body.ts'
import {
  assertKemPublicKey,
  assertSigAlgorithm,
  DEFAULT_SUITE,
  hex,
  keyIdOf,
  lookupVx3eSuite,
  OBJECT_ID_BYTES,
  VX3E_FLAG_HW_PSK,
  VX3E_FLAG_SENDER_SIGNATURE,
  WRAPPED_DEK_BYTES,
} from './common.ts'
import { encodeVx3eHeader } from './header.ts'
import {
  deriveVxciSubkeys,
  type VxciSubkeys,
  vxciCombineSecrets,
  vxciTranscriptHash,
  wipeVxciSubkeys,
} from './vxci-keys.ts'

export interface VxciSealOptions {
  readonly suiteId?: number
  /** Only false leaves the recipient's hardware out. */
  readonly useHwPsk?: boolean
  readonly epochId?: number | bigint
  readonly objectId?: Uint8Array
  readonly chunkSize?: number
  readonly aad?: AssociatedData
  readonly recipientPublicKey: Uint8Array
  readonly hwPskPublicKey?: Uint8Array
  /** With these two and an object id, the same text gives the same envelope. */
  readonly ephemeralP256SecretKey?: Uint8Array
  readonly ephemeralKemSeed64?: Uint8Array
  readonly senderSigKeyPair?: SigKeyPair
  readonly provider?: Vx3eCryptoProvider
}

export interface VxciSealResult {
  readonly envelope: Bytes
  readonly headerBytes: Bytes
  readonly headerHash: Bytes
  readonly commitTag: Bytes
  readonly recipientEntry: Bytes
  readonly transcriptHash: Bytes
  /** The caller wipes them. */
  readonly subkeys: VxciSubkeys
  /**
   * Null when the hardware was left out, in which case the envelope has no P-256 key either.
   */
  readonly ephemeralP256PublicKey: Bytes | null
}

/**
 * Unless the caller sets another size, a text of 5000 bytes makes two chunks, of 4096 and 904
 * bytes.
 */
const CHUNK_BYTES = 4096

/** Seals for one recipient without wrapping a key. */
export function sealVx3eVxci(plaintext: Uint8Array, options: VxciSealOptions): VxciSealResult {
  const { epochId = 1, chunkSize = CHUNK_BYTES, recipientPublicKey, senderSigKeyPair } = options
  const suite = lookupVx3eSuite(options.suiteId ?? DEFAULT_SUITE)
  // The lookup knows further suites, for instance 0x0301, so passing it is not enough to get here.
  if (suite.id !== 0x0201 && suite.id !== 0x0202) {
    throw new Error(`VXCI VX3E requires XChaCha20-Poly1305 suite 0x0201 or 0x0202 (got ${hex(suite.id)})`)
  }
  const objectId = options.objectId?.slice() ?? randomBytes(OBJECT_ID_BYTES)
  assertKemPublicKey(recipientPublicKey, suite)
  assertSigAlgorithm(senderSigKeyPair, suite)

  const hardware = agreeWithHardware(options)
  // Collects each secret as it arises, so that the finally block wipes whatever exists even when a
  // later step throws. The subkeys stay off this list because the caller gets them.
  const secrets: Uint8Array[] = hardware ? [hardware.sharedSecret] : []
  try {
    const flags = (senderSigKeyPair ? VX3E_FLAG_SENDER_SIGNATURE : 0) | (hardware ? VX3E_FLAG_HW_PSK : 0)
    const fields = { suiteId: suite.id, epochId, objectId, chunkSize, flags, recipientCount: 1 }
    const headerBytes = encodeVx3eHeader(fields)
    const { capsule, ...agreed } = encapsulate(suite.kem, options)
    secrets.push(agreed.x25519SharedSecret, agreed.mlkemSharedSecret)
    const ephemeralP256PublicKey = hardware?.publicKey ?? null
    // The end of the entry carries the ephemeral P-256 key, which the hardware needs for its half
    // of the agreement. Without hardware, WRAPPED_DEK_BYTES zeros fill the place.
    const last = ephemeralP256PublicKey ?? new Uint8Array(WRAPPED_DEK_BYTES)
    const recipientEntry = concatBytes(keyIdOf(recipientPublicKey), capsule, last)
    // The capsule splits at byte 32: bytes 0 to 31 are the ephemeral X25519 key and the rest is
    // the ML-KEM ciphertext. The two P-256 keys enter the hash only when the hardware took part.
    const transcriptHash = vxciTranscriptHash({
      headerBytes,
      recipientPublicKey,
      aad: bytesOfAad(options.aad),
      ephemeralX25519Pub: capsule.subarray(0, 32),
      mlkemCiphertext: capsule.subarray(32),
      ...(hardware && { hwPskPublicKey: options.hwPskPublicKey, ephemeralP256Pub: hardware.publicKey }),
    })
    // The requirement follows the same value as the flag in the header, so the two can't disagree
    // about whether the hardware took part.
    const master = vxciCombineSecrets({
      ...agreed,
      transcriptHash,
      hwPskSharedSecret: hardware?.sharedSecret,
      requireHwPsk: Boolean(hardware),
    })
    secrets.push(master)
    const subkeys = deriveVxciSubkeys(master)
    // If the body can't be sealed, nobody receives the subkeys, so they are wiped here before the
    // error goes on. After a success they must survive, since they are part of the result.
    try {
      const sealed = sealBody(plaintext, {
        suite,
        headerBytes,
        recipientsBytes: recipientEntry,
        chunkSize,
        senderSigKeyPair,
        dek: subkeys.kReq,
        commitKey: subkeys.kCommit,
        aad: options.aad,
        provider: options.provider,
      })
      return { ...sealed, headerBytes, recipientEntry, transcriptHash, subkeys, ephemeralP256PublicKey }
    } catch (error) {
      wipeVxciSubkeys(subkeys)
      throw error
    }
  } finally {
    zeroize(...secrets)
  }
}

/** The page's own agreement on both secrets. The same seed gives the same ones. */
export const hybridEncapsulateRaw = (kem: KemAlgorithm, recipientPublicKey: Uint8Array, seed64?: Uint8Array) =>
  createPurePqcProvider().encapsulateRaw(kem, recipientPublicKey, seed64)

/** A provider may not take a seed. */
const encapsulate = (kem: KemAlgorithm, { provider, recipientPublicKey, ephemeralKemSeed64 }: VxciSealOptions) =>
  provider?.encapsulateRaw && !ephemeralKemSeed64
    ? provider.encapsulateRaw(kem, recipientPublicKey)
    : hybridEncapsulateRaw(kem, recipientPublicKey, ephemeralKemSeed64)

/** Nothing when the recipient has no such hardware. */
function agreeWithHardware({ useHwPsk, hwPskPublicKey, ephemeralP256SecretKey }: VxciSealOptions) {
  if (useHwPsk === false) {
    // Giving a key and refusing its use contradict each other, so this throws instead of ignoring
    // the key. An empty array counts as no key.
    if (hwPskPublicKey?.length) throw new Error('useHwPsk=false forbids supplying hwPskPublicKey')
    return undefined
  }
  // An unset option gets here just like true, so a missing key is an error and never leads to an
  // envelope without hardware.
  if (!hwPskPublicKey || !isValidP256Point(hwPskPublicKey)) {
    throw new Error('VX3E_FLAG_HW_PSK requires a valid 65-byte uncompressed SEC1 hwPskPublicKey on P-256')
  }
  // A given secret key stays with the caller and is not wiped, unlike the one generated below,
  // which is of no use once the shared secret exists.
  if (ephemeralP256SecretKey) {
    const publicKey = p256PublicKey(ephemeralP256SecretKey)
    return { publicKey, sharedSecret: p256Ecdh(ephemeralP256SecretKey, hwPskPublicKey) }
  }
  const { secretKey, publicKey } = p256GenerateKeyPair()
  const sharedSecret = p256Ecdh(secretKey, hwPskPublicKey)
  zeroize(secretKey)
  return { publicKey, sharedSecret }
}
