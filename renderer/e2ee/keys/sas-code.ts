import { sha256Bytes } from '#shared/crypto/sha256.ts'
import { readU32be } from '../primitives/big-endian.ts'

/**
 * Six digits that a person compares on two screens ("short authentication string"). They come from a device's public keys,
 * so another device's can't be slipped in between.
 */
export function computeSasCode(kemPublicKey: Uint8Array, sigPublicKey: Uint8Array, accountId: string): string {
  const account = accountId.trim()
  if (!account) throw new Error('accountId must be non-empty for SAS computation')
  const digest = sha256Bytes('vx.e2ee.sas.v1\0', account, '\0', kemPublicKey, '\0', sigPublicKey)
  const digits = String(readU32be(digest, 0) % 1_000_000).padStart(6, '0')
  return `${digits.slice(0, 3)}-${digits.slice(3)}`
}
