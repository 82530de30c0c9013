/*
 * Signs and verifies bytes with two signatures at once, Ed25519 and ML-DSA, carried in one dotted
 * text. Both directions put the same context text before the body, so a signature holds only when
 * signer and verifier name the same purpose. The provider passed in does the cryptography, or else
 * the default one.
 */
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import {
  getDefaultVx3eCryptoProvider,
  type HybridSignature,
  type SigAlgorithm,
  type SigKeyPair,
  type Vx3eCryptoProvider,
} from '../primitives/provider.ts'

/** What a signature is good for: one made for one purpose never holds for another. */
export type SignatureContext = 'epoch-directory' | 'device-qr-pair' | 'device-approval'

const VERSION = 'v1'

/** Signs for the account, as the text `v1.<algorithm>.<classical half>.<post-quantum half>`. */
export function signE2eeHybrid(
  { algorithm, secretKey }: SigKeyPair,
  context: SignatureContext,
  body: Uint8Array,
  given?: Vx3eCryptoProvider,
): string {
  const signature = keyProvider(given).signHybrid(algorithm, secretKey, messageFor(context, body))
  return [VERSION, algorithm, base64Encode(signature.ed25519Sig), base64Encode(signature.mldsaSig)].join('.')
}

/** Answers false whatever is wrong. */
export function verifyE2eeHybrid(
  publicKey: Uint8Array,
  context: SignatureContext,
  body: Uint8Array,
  signature: string,
  expected: SigAlgorithm,
  given?: Vx3eCryptoProvider,
): boolean {
  // Malformed text, an unknown algorithm and a lack of any provider all throw within this block,
  // so they end as false too.
  try {
    const { algorithm, ...halves } = decodeHybridSignature(signature)
    // The text names its own algorithm, but only the caller's choice counts: a signature can't
    // decide how it is checked.
    if (algorithm !== expected) return false
    return keyProvider(given).verifyHybrid(algorithm, publicKey, messageFor(context, body), halves)
  } catch {
    return false
  }
}

export function decodeHybridSignature(text: string): HybridSignature & { readonly algorithm: SigAlgorithm } {
  // Base64 has no dots, so the split is unambiguous. `v1.x.A` lacks a half and `v1.x.A.B.C` has a
  // part too many: both are refused below.
  const [version, algorithm, classical, postQuantum, ...rest] = text.trim().split('.')
  if (version !== VERSION || classical === undefined || postQuantum === undefined || rest.length > 0) {
    throw new Error('Malformed hybrid signature encoding')
  }
  if (algorithm !== 'ed25519-ml-dsa-65' && algorithm !== 'ed25519-ml-dsa-87') {
    throw new Error(`Unsupported hybrid signature algorithm: ${algorithm}`)
  }
  return { algorithm, ed25519Sig: base64Decode(classical), mldsaSig: base64Decode(postQuantum) }
}

export function keyProvider(given?: Vx3eCryptoProvider): Vx3eCryptoProvider {
  const provider = given ?? getDefaultVx3eCryptoProvider()
  if (provider) return provider
  throw new Error(
    'E2EE key hierarchy operation requires an Vx3eCryptoProvider. Pass `{ provider }` or call ' +
      '`setDefaultVx3eCryptoProvider(...)`.',
  )
}

/**
 * The zero byte marks where the context ends and the body begins.
 */
const messageFor = (context: SignatureContext, body: Uint8Array) =>
  concatBytes(utf8Bytes(`vx.e2ee.sig.v1:${context}\0`), body)
