/*
 * Opens an envelope whose keys are agreed on rather than wrapped, with or without a hardware
 * secret. `openVx3eVxci` gathers the X25519, ML-KEM and, where the flag is set, P-256 secrets,
 * binds them to the transcript, checks the commit tag and only then opens the body with `kReq`.
 * Secrets that arise on the way go into one list that is wiped at the end, whatever happens. The
 * subkeys go to the caller on success and are wiped on failure.
 */
import { concatBytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { mlKemDecapsulate, mlKemSets } from '../primitives/ml-kem.ts'
import { isValidP256Point, p256Ecdh } from '../primitives/p256.ts'
import type { KemAlgorithm, KemKeyPair, RawSecrets } from '../primitives/provider.ts'
import { splitHybridSecretKey } from '../primitives/pure-pqc-provider.ts'
import { constantTimeEqual, zeroize } from '../primitives/secret-bytes.ts'
import { x25519PublicKey, x25519SharedSecret } from '../primitives/x25519.ts'
import { type AssociatedData, bytesOfAad, type OpenedBody, openBody } from './body.ts'
import { hex, keyIdOf } from './common.ts'
import { parseVx3eHeader, type Vx3eHeader, type Vx3eRecipient } from './header.ts'
import { commitTagOf } from './key-schedule.ts'
import type { SenderCheck } from './sender-signature.ts'
import {
  deriveVxciSubkeys,
  type VxciSubkeys,
  vxciCombineSecrets,
  vxciTranscriptHash,
  wipeVxciSubkeys,
} from './vxci-keys.ts'

export interface VxciOpenOptions extends SenderCheck {
  /**
   * Part of the transcript too, so a wrong value changes all keys and already fails at the
   * commitment.
   */
  readonly aad?: AssociatedData
  readonly recipientKeyPair?: KemKeyPair
  /** The X25519 secret and the ML-KEM key, without lengths. */
  readonly recipientSecretKeyRaw?: Uint8Array
  readonly hwPskPublicKey?: Uint8Array
  /** As the hardware has computed it; or `hwPskSecretKey`, where its key is known here. */
  readonly hwPskSharedSecret?: Uint8Array
  readonly hwPskSecretKey?: Uint8Array
}

export interface VxciOpenResult extends OpenedBody {
  readonly header: Vx3eHeader
  readonly transcriptHash: Bytes
  /** The caller wipes them. */
  readonly subkeys: VxciSubkeys
}

export function openVx3eVxci(envelope: Uint8Array, options: VxciOpenOptions): VxciOpenResult {
  const header = parseVx3eHeader(envelope)
  const { suiteId, recipients, headerBytes } = header
  // `openVx3e` sends envelopes here by their hardware flag alone, so the suite has to be checked
  // here.
  if (suiteId !== 0x0201 && suiteId !== 0x0202) {
    throw new Error(`VXCI VX3E requires suite 0x0201 or 0x0202 (got ${hex(suiteId)})`)
  }
  const [entry, ...others] = recipients
  // Both sides derive the keys from one agreement, and there is no wrapped key that a second entry
  // could carry. An empty table fails as well.
  if (!entry || others.length > 0) throw new Error(`VXCI VX3E requires n_recipients=1 (got ${recipients.length})`)
  if (options.requireSenderSignature && !header.hasSenderSignature) {
    throw new Error('VX3E envelope missing required PQ sender signature')
  }
  const hwPskSharedSecret = header.hasHwPsk ? hardwareSecretOf(entry, options) : undefined
  // A secret that the caller passed in stays the caller's and isn't wiped. One computed here from
  // `hwPskSecretKey` is.
  const secrets = [options.hwPskSharedSecret ? undefined : hwPskSharedSecret]
  try {
    const { publicKey, agreed } = decapsulate(header, entry, options)
    // Listed before anything else can throw, so that a failing transcript or combiner still leaves
    // them wiped.
    secrets.push(agreed.x25519SharedSecret, agreed.mlkemSharedSecret)
    const { kemCapsule } = entry
    // The first 32 bytes of the capsule are the sender's X25519 key, the rest the ML-KEM
    // ciphertext. The hardware points go in only with the flag, as `vxciTranscriptHash` refuses
    // them without it.
    const transcriptHash = vxciTranscriptHash({
      headerBytes,
      recipientPublicKey: publicKey,
      aad: bytesOfAad(options.aad),
      ephemeralX25519Pub: kemCapsule.subarray(0, 32),
      mlkemCiphertext: kemCapsule.subarray(32),
      ...(header.hasHwPsk && { hwPskPublicKey: options.hwPskPublicKey, ephemeralP256Pub: entry.ephP256Pk }),
    })
    const requireHwPsk = header.hasHwPsk
    const master = vxciCombineSecrets({ ...agreed, transcriptHash, hwPskSharedSecret, requireHwPsk })
    secrets.push(master)
    const subkeys = deriveVxciSubkeys(master)
    // Until the return the subkeys belong to this function, so a failed commitment or body wipes
    // them. Afterwards the caller has to.
    try {
      // The tag depends on all the agreed secrets and the transcript, so it can't tell which input
      // was wrong; the message names the likely ones.
      if (!constantTimeEqual(commitTagOf(subkeys.kCommit, header.headerHash), header.commitTag)) {
        throw new Error('VX3E HW-PSK key commitment verification failed (wrong z_hw, AAD, or key)')
      }
      // Envelopes of this kind never end in a hash signature.
      const body = openBody(envelope, { ...header, hasHashSenderSignature: false }, subkeys.kReq, options.aad, options)
      // The result has the header as parsed, not the copy with the hash signature flag cleared.
      return { ...body, header, transcriptHash, subkeys }
    } catch (error) {
      wipeVxciSubkeys(subkeys)
      throw error
    }
  } finally {
    zeroize(...secrets)
  }
}

/**
 * Finds the secret shared by the recipient's hardware key and the sender's ephemeral point. A
 * ready secret wins over `hwPskSecretKey` when both are given. The public key is needed in either
 * case, because the transcript includes it.
 */
function hardwareSecretOf({ ephP256Pk }: Vx3eRecipient, options: VxciOpenOptions): Uint8Array {
  const { hwPskPublicKey, hwPskSharedSecret, hwPskSecretKey } = options
  if (!hwPskPublicKey || !isValidP256Point(hwPskPublicKey)) {
    throw new Error('VX3E_FLAG_HW_PSK open requires a valid 65-byte uncompressed SEC1 hwPskPublicKey')
  }
  if (!ephP256Pk) throw new Error('VX3E_FLAG_HW_PSK envelope missing valid eph_p256_pk')
  if (hwPskSharedSecret) {
    // This is the caller's own array, not a copy, which is why `openVx3eVxci` keeps it off its
    // wipe list.
    if (hwPskSharedSecret.length === 32) return hwPskSharedSecret
    throw new Error(`VX3E_FLAG_HW_PSK requires 32-byte hwPskSharedSecret (got ${hwPskSharedSecret.length})`)
  }
  if (hwPskSecretKey) return p256Ecdh(hwPskSecretKey, ephP256Pk)
  throw new Error('VX3E_FLAG_HW_PSK open requires hwPskSharedSecret (from SE/TPM2/TEE) or hwPskSecretKey')
}

/**
 * Gives both shared secrets and the public key that the transcript needs. The key id is compared
 * before either secret is computed, so an envelope for somebody else ends with a clear error.
 */
function decapsulate({ suite }: Vx3eHeader, { recipientKid, kemCapsule }: Vx3eRecipient, options: VxciOpenOptions) {
  const { provider, recipientKeyPair, recipientSecretKeyRaw } = options
  const assertRecipient = (publicKey: Uint8Array) => {
    if (constantTimeEqual(keyIdOf(publicKey), recipientKid)) return
    throw new Error('VX3E HW-PSK open failed: recipient key ID mismatch')
  }
  // The provider is used only when it can return the two secrets separately and a key pair is
  // given. A raw secret key takes the local path, even if there is a provider.
  if (provider?.decapsulateRaw && recipientKeyPair && !recipientSecretKeyRaw) {
    const { publicKey, secretKey } = recipientKeyPair
    assertRecipient(publicKey)
    return { publicKey, agreed: provider.decapsulateRaw(suite.kem, secretKey, kemCapsule) }
  }
  const split = splitRecipientHybridSecretKey(suite.kem, recipientKeyPair, recipientSecretKeyRaw)
  const { x25519Secret, mlkemSecret, publicKey } = split
  assertRecipient(publicKey)
  const agreed: RawSecrets = {
    x25519SharedSecret: x25519SharedSecret(x25519Secret, kemCapsule.subarray(0, 32)),
    mlkemSharedSecret: mlKemDecapsulate(mlKemSetOf(suite.kem), mlkemSecret, kemCapsule.subarray(32)),
  }
  return { publicKey, agreed }
}

/**
 * Any algorithm but the 1024 one counts as ML-KEM-768.
 */
const mlKemSetOf = (kem: KemAlgorithm) => (kem === 'x25519-ml-kem-1024' ? 1024 : 768)

const MALFORMED = 'Malformed recipient hybrid secret key encoding'
const NO_PAIR = 'expected raw browser keypair or pass provider with decapsulateRaw'

/** Both halves of a recipient's secret key, and the public key that belongs to them. */
export function splitRecipientHybridSecretKey(
  kem: KemAlgorithm,
  keyPair: KemKeyPair | undefined,
  rawSecretKey: Uint8Array | undefined,
) {
  // For ML-KEM-768, `k` is 3, `ekBytes` 1184 and `dkBytes` 2400, so a raw key has 32 + 2400 = 2432
  // bytes.
  const { k, ekBytes, dkBytes } = mlKemSets[mlKemSetOf(kem)]
  if (rawSecretKey) {
    if (rawSecretKey.length !== 32 + dkBytes) {
      const [expected, got] = [32 + dkBytes, rawSecretKey.length]
      throw new RangeError(`Invalid raw ${kem} secret key length: expected ${expected}, got ${got}`)
    }
    // Both halves are views into the caller's array, so wiping them would wipe the caller's key.
    // With `k` = 3 the public key starts at 384 * 3 = 1152 in the ML-KEM half and ends at 2336.
    const [x25519Secret, mlkemSecret] = [rawSecretKey.subarray(0, 32), rawSecretKey.subarray(32)]
    // The ML-KEM key holds its public one.
    const ek = mlkemSecret.subarray(384 * k, 384 * k + ekBytes)
    // The X25519 public key is computed and the ML-KEM one read out, so a raw key needs no public
    // key beside it. The order, X25519 first, must be the one that the key id was made from.
    return { x25519Secret, mlkemSecret, publicKey: concatBytes(x25519PublicKey(x25519Secret), ek) }
  }
  if (!keyPair) throw new Error('VX3E HW-PSK open requires recipientKeyPair or recipientSecretKeyRaw')
  const { algorithm, publicKey, secretKey } = keyPair
  if (algorithm !== kem) throw new Error(`Recipient KEM algorithm ${algorithm} does not match suite ${kem}`)
  // Here the public key is taken from the pair as it is; `decapsulate` then compares its id with
  // the entry.
  const [x25519Secret, mlkemSecret] = splitHybridSecretKey(secretKey, MALFORMED, NO_PAIR)
  // The split alone doesn't show that the halves fit this suite: an ML-KEM-1024 key has 3168 bytes
  // and fails where 2400 are expected.
  if (x25519Secret.length !== 32 || mlkemSecret.length !== dkBytes) throw new Error(`${MALFORMED} (${NO_PAIR})`)
  return { x25519Secret, mlkemSecret, publicKey }
}
