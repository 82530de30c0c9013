import { sha3_256Hash } from '../primitives/hashes.ts'
import {
  getDefaultVx3eCryptoProvider,
  type KemAlgorithm,
  type SigAlgorithm,
  type Vx3eCryptoProvider,
} from '../primitives/provider.ts'

/** What the algorithms of an envelope are, and how long their keys. */
export interface Vx3eSuite {
  readonly id: number
  readonly name: string
  readonly kem: KemAlgorithm
  readonly sig: SigAlgorithm
  readonly aead: 'xchacha20-poly1305' | 'aes-256-gcm'
  readonly kemPublicKeyBytes: number
  readonly kemCapsuleBytes: number
  readonly ed25519SigBytes: number
  readonly mldsaSigBytes: number
  /** The signer's key id and both signatures. */
  readonly sigTrailerBytes: number
}

/** Serves wherever a caller names no suite. */
export const DEFAULT_SUITE = 0x0201
/** Its recipient entries describe themselves, and can mix in a secret that both sides know already. */
export const VX3E_SUITE_ORTHOGONAL_XCP = 0x0301

type Algorithms = Omit<Vx3eSuite, 'id' | 'name' | 'aead'>
const standard: Algorithms = {
  kem: 'x25519-ml-kem-768',
  kemPublicKeyBytes: 1216,
  kemCapsuleBytes: 1120,
  sig: 'ed25519-ml-dsa-65',
  ed25519SigBytes: 64,
  mldsaSigBytes: 3309,
  sigTrailerBytes: 3381,
}
const strong: Algorithms = {
  kem: 'x25519-ml-kem-1024',
  kemPublicKeyBytes: 1600,
  kemCapsuleBytes: 1600,
  sig: 'ed25519-ml-dsa-87',
  ed25519SigBytes: 64,
  mldsaSigBytes: 4627,
  sigTrailerBytes: 4699,
}

const suites: readonly Vx3eSuite[] = [
  { id: 0x0201, name: 'X25519+ML-KEM-768+XChaCha20-Poly1305-CTX', aead: 'xchacha20-poly1305', ...standard },
  { id: 0x0202, name: 'X25519+ML-KEM-1024+XChaCha20-Poly1305-CTX (CNSA 2.0)', aead: 'xchacha20-poly1305', ...strong },
  { id: 0x0203, name: 'X25519+ML-KEM-768+AES-256-GCM', aead: 'aes-256-gcm', ...standard },
  {
    id: VX3E_SUITE_ORTHOGONAL_XCP,
    name: 'X25519+ML-KEM-1024+HQC-256+XChaCha20-Poly1305-CTX (RFC-003 Orthogonal)',
    aead: 'xchacha20-poly1305',
    ...strong,
  },
]

export function lookupVx3eSuite(suiteId: number): Vx3eSuite {
  const suite = suites.find(({ id }) => id === suiteId)
  if (!suite) throw new Error(`Unsupported VX3E suite_id: ${hex(suiteId)}`)
  return suite
}

/** Bits of the header's flags. */
export const VX3E_FLAG_SENDER_SIGNATURE = 1
export const VX3E_FLAG_EPOCH_DERIVED_DEK = 2
/** For one recipient, whose hardware holds a second key. */
export const VX3E_FLAG_HW_PSK = 4
export const VX3E_FLAG_HASH_SENDER_SIGNATURE = 8
/** A secret that both sides got in another way is part of the keys. */
export const VX3E_FLAG_OOB_PSK = 16
export const VX3E_FLAG_PACED_STREAM = 32
export const VX3E_KNOWN_FLAGS = 63

export const HEADER_BYTES = 39
export const OBJECT_ID_BYTES = 16
export const KEY_ID_BYTES = 8
export const COMMIT_BYTES = 32
/** A data key and its tag. */
export const WRAPPED_DEK_BYTES = 48
export const P256_POINT_BYTES = 65
export const MOST_RECIPIENTS = 64

const SMALLEST_CHUNK = 4096
const LARGEST_CHUNK = 1_048_576
export const CHUNK_RANGE = `${SMALLEST_CHUNK}..${LARGEST_CHUNK}`
export const isChunkSize = (size: number): boolean =>
  Number.isInteger(size) && size >= SMALLEST_CHUNK && size <= LARGEST_CHUNK

/** As errors show numbers of the format. */
export const hex = (value: number): string => `0x${value.toString(16)}`

/** Short for a public key. */
export const keyIdOf = (publicKey: Uint8Array): Uint8Array<ArrayBuffer> =>
  sha3_256Hash(publicKey).slice(0, KEY_ID_BYTES)

export function assertKemPublicKey(publicKey: Uint8Array, { kem, kemPublicKeyBytes }: Vx3eSuite): void {
  if (publicKey.length === kemPublicKeyBytes) return
  throw new Error(`Recipient KEM public key must be ${kemPublicKeyBytes} bytes for ${kem} (got ${publicKey.length})`)
}

export function assertSigAlgorithm(keyPair: { readonly algorithm: SigAlgorithm } | undefined, { sig }: Vx3eSuite) {
  if (!keyPair || keyPair.algorithm === sig) return
  throw new Error(`Sender signature key algorithm ${keyPair.algorithm} does not match suite ${sig}`)
}

export function providerOr(given: Vx3eCryptoProvider | undefined): Vx3eCryptoProvider {
  const provider = given ?? getDefaultVx3eCryptoProvider()
  if (provider) return provider
  throw new Error(
    'VX3E hybrid KEM/signature operation requires an Vx3eCryptoProvider. Pass `{ provider }` or call ' +
      '`setDefaultVx3eCryptoProvider(createNodeVx3eCryptoProvider())`.',
  )
}
