/*
 * Seals a data key for a recipient's public key and recovers it with the matching key pair. Both
 * directions run through `withWrapKey`, which turns the KEM's shared secret into a wrap key with
 * its associated data, calls the cipher and wipes the secrets. Whether an entry has a multi-KEM
 * suite id decides which of two key schedules applies. Sealing and opening must therefore feed in
 * the same header bytes, key id, capsule and pre-shared secret.
 */
import { concatBytes } from '#shared/text/bytes.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { Bytes } from '../bytes.ts'
import { encodeU16be, encodeU32be } from '../primitives/big-endian.ts'
import { xchacha20Poly1305Open, xchacha20Poly1305Seal } from '../primitives/ciphers.ts'
import type { KemKeyPair, Vx3eCryptoProvider } from '../primitives/provider.ts'
import { constantTimeEqual, zeroize } from '../primitives/secret-bytes.ts'
import { assertKemPublicKey, keyIdOf, providerOr, VX3E_SUITE_ORTHOGONAL_XCP, type Vx3eSuite } from './common.ts'
import type { Vx3eHeader, Vx3eRecipient } from './header.ts'
import {
  combineMultiKem,
  DEFAULT_MULTI_KEM_SUITE,
  orthogonalTranscriptOf,
  orthogonalWrapKeyOf,
  wrapKeyOf,
} from './key-schedule.ts'

/** A wrap key seals one data key and no more. */
const NONCE = new Uint8Array(24)

interface WrapOptions {
  readonly suite: Vx3eSuite
  /**
   * The encoded header exactly as it stands in the envelope; one changed byte and the entry no
   * longer opens.
   */
  readonly headerBytes: Uint8Array
  readonly multiKemSuiteId?: number
  readonly oobPsk32?: Uint8Array
  readonly provider?: Vx3eCryptoProvider
}

/** An entry of the recipient table: the data key, sealed for whoever has this public key. */
export function wrapDek(dek: Uint8Array, publicKey: Uint8Array, options: WrapOptions): Bytes {
  const { suite, headerBytes, oobPsk32, multiKemSuiteId = DEFAULT_MULTI_KEM_SUITE } = options
  const provider = providerOr(options.provider)
  assertKemPublicKey(publicKey, suite)
  const kid = keyIdOf(publicKey)
  const { capsule, sharedSecret } = provider.encapsulate(suite.kem, publicKey)
  // The plain entry doesn't record the capsule's length, so a provider that gives another size
  // would shift the sealed key for the reader.
  if (capsule.length !== suite.kemCapsuleBytes || sharedSecret.length !== 32) {
    throw new Error(`Provider ${provider.name} returned invalid KEM capsule/secret sizes`)
  }
  // Outside the orthogonal suite a given `multiKemSuiteId` is ignored, and `undefined` selects the
  // plain schedule in `withWrapKey`.
  const isOrthogonal = suite.id === VX3E_SUITE_ORTHOGONAL_XCP
  const mkSuiteId = isOrthogonal ? multiKemSuiteId : undefined
  const entry = { recipientKid: kid, kemCapsule: capsule, mkSuiteId }
  const wrapped = withWrapKey(sharedSecret, entry, publicKey, headerBytes, oobPsk32, (key, aad) =>
    xchacha20Poly1305Seal(key, NONCE, aad, dek),
  )
  // The orthogonal entry is 6 bytes longer for the same capsule: 2 for the suite id and 4 for the
  // capsule's length.
  if (mkSuiteId === undefined) return concatBytes(kid, capsule, wrapped)
  return concatBytes(kid, encodeU16be(mkSuiteId), encodeU32be(capsule.length), capsule, wrapped)
}

/** The data key, from the first entry that opens: several may look as if they were for this key pair. */
export function unwrapDek(
  { suite, headerBytes, recipients, hasOobPsk }: Vx3eHeader,
  keyPair: KemKeyPair | undefined,
  options: { readonly oobPsk32?: Uint8Array; readonly provider?: Vx3eCryptoProvider },
): Bytes {
  if (!keyPair) throw new Error('VX3E envelope uses KEM wraps; recipientKeyPair is required to open')
  const { algorithm, publicKey, secretKey } = keyPair
  if (algorithm !== suite.kem) {
    throw new Error(`Recipient KEM key algorithm ${algorithm} does not match suite ${suite.kem}`)
  }
  const kid = keyIdOf(publicKey)
  const candidates = recipients.filter(({ recipientKid }) => constantTimeEqual(recipientKid, kid))
  if (candidates.length === 0) throw new Error('VX3E decryption failed: recipient key ID not found in envelope')
  const provider = providerOr(options.provider)
  // The header decides whether the pre-shared secret counts. One passed for an envelope sealed
  // without it would otherwise change the wrap key.
  const psk = hasOobPsk ? options.oobPsk32 : undefined
  for (const entry of candidates) {
    // A failed entry is logged and the next one tried. The key id only narrows the search; the
    // proof is that the cipher opens.
    try {
      const sharedSecret = provider.decapsulate(suite.kem, secretKey, publicKey, entry.kemCapsule)
      const dek = withWrapKey(sharedSecret, entry, publicKey, headerBytes, psk, (key, aad) =>
        xchacha20Poly1305Open(key, NONCE, aad, entry.wrappedDek),
      )
      if (dek.length === 32) return dek
    } catch (error) {
      logNonFatalError('e2ee-v3.tryUnwrapRecipient', error)
    }
  }
  throw new Error('VX3E decryption failed: unable to unwrap DEK for recipient')
}

/** Wipes the secret that both sides share and the keys that come from it. */
function withWrapKey(
  sharedSecret: Uint8Array,
  { recipientKid, kemCapsule, mkSuiteId }: Omit<Vx3eRecipient, 'wrappedDek'>,
  publicKey: Uint8Array,
  headerBytes: Uint8Array,
  oobPsk32: Uint8Array | undefined,
  use: (wrapKey: Uint8Array, aad: Uint8Array) => Bytes,
): Bytes {
  // The shared secret is in the list from the start, so it is wiped even when the first derivation
  // throws. Callers can't use it afterwards.
  const secrets = [sharedSecret]
  const kept = (secret: Bytes) => {
    secrets.push(secret)
    return secret
  }
  try {
    if (mkSuiteId === undefined) {
      // Header and key id go into the key itself, the capsule only into the associated data.
      // `oobPsk32` has no part in this branch.
      const key = kept(wrapKeyOf(sharedSecret, headerBytes, recipientKid))
      return use(key, concatBytes(headerBytes, recipientKid, kemCapsule))
    }
    // Here it is the other way round: capsule and public key reach the key through the transcript,
    // and the header is bound by the associated data. One secret goes into the combiner, so its
    // count byte is 1.
    const transcript = orthogonalTranscriptOf(kemCapsule, publicKey)
    const combined = kept(combineMultiKem(mkSuiteId, [sharedSecret], oobPsk32, transcript))
    const key = kept(orthogonalWrapKeyOf(combined))
    return use(key, concatBytes(headerBytes, recipientKid, encodeU16be(mkSuiteId)))
  } finally {
    zeroize(...secrets)
  }
}
