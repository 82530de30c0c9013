import type { Bytes } from '../bytes.ts'

/** Names of key pairs that are made of a classical half and one that also withstands quantum computers. */
export type KemAlgorithm = 'x25519-ml-kem-768' | 'x25519-ml-kem-1024'
export type SigAlgorithm = 'ed25519-ml-dsa-65' | 'ed25519-ml-dsa-87'

export interface HybridKeyPair<Algorithm extends KemAlgorithm | SigAlgorithm> {
  readonly algorithm: Algorithm
  /** The classical half comes first. */
  readonly publicKey: Bytes
  readonly secretKey: Bytes
}
export type KemKeyPair = HybridKeyPair<KemAlgorithm>
export type SigKeyPair = HybridKeyPair<SigAlgorithm>

/** What travels to the owner of the public key, and what only they will know too. */
export interface Encapsulation {
  readonly capsule: Bytes
  readonly sharedSecret: Bytes
}

/** The two secrets before they become one. */
export interface RawSecrets {
  readonly x25519SharedSecret: Bytes
  readonly mlkemSharedSecret: Bytes
}

/** Holds only if both halves do. */
export interface HybridSignature {
  readonly ed25519Sig: Uint8Array
  readonly mldsaSig: Uint8Array
}

/** All that end-to-end encryption does with key pairs. A host may bring its own, with keys that never leave a chip. */
export interface Vx3eCryptoProvider {
  /** Names it in errors. */
  readonly name: string
  generateKemKeyPair(algorithm: KemAlgorithm): KemKeyPair
  encapsulate(algorithm: KemAlgorithm, recipientPublicKey: Uint8Array): Encapsulation
  decapsulate(algorithm: KemAlgorithm, secretKey: Uint8Array, publicKey: Uint8Array, capsule: Uint8Array): Bytes
  /** With a seed of 64 bytes, the same key gives the same capsule. */
  encapsulateRaw?(
    algorithm: KemAlgorithm,
    recipientPublicKey: Uint8Array,
    ephemeralSeed64?: Uint8Array,
  ): RawSecrets & { readonly capsule: Bytes }
  decapsulateRaw?(algorithm: KemAlgorithm, secretKey: Uint8Array, capsule: Uint8Array): RawSecrets
  generateSigKeyPair(algorithm: SigAlgorithm): SigKeyPair
  signHybrid(algorithm: SigAlgorithm, secretKey: Uint8Array, message: Uint8Array): HybridSignature
  /** Answers false whatever is wrong. */
  verifyHybrid(algorithm: SigAlgorithm, publicKey: Uint8Array, message: Uint8Array, signature: HybridSignature): boolean
}

let defaultProvider: Vx3eCryptoProvider | undefined

/** Serves all operations that are given no other. */
export function setDefaultVx3eCryptoProvider(provider: Vx3eCryptoProvider): void {
  defaultProvider = provider
}

export const getDefaultVx3eCryptoProvider = (): Vx3eCryptoProvider | undefined => defaultProvider
