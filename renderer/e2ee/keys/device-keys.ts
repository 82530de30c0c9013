/*
 * Generates the key pairs of devices and of the account, and turns a device into its public entry
 * for the directory. The suite decides the algorithms: a device gets one pair for encapsulation
 * and one for signing, the account only one for signing. Secret keys stay in the generated pairs,
 * and the entry takes nothing but public ones.
 */
import { sha256Hex } from '#shared/crypto/sha256.ts'
import { base64Encode } from '#shared/text/base64.ts'
import { DEFAULT_SUITE, lookupVx3eSuite } from '../envelope/common.ts'
import type { KemKeyPair, SigKeyPair, Vx3eCryptoProvider } from '../primitives/provider.ts'
import type { EpochDirectoryDevice } from './epoch-directory.ts'
import { keyProvider } from './hybrid-signature.ts'

/** What one device of an account opens and signs with. */
export interface DeviceKeyPair {
  readonly deviceId: string
  readonly suiteId: number
  readonly kem: KemKeyPair
  readonly sig: SigKeyPair
}

export function generateDeviceKeyPair(
  deviceId: string,
  suiteId = DEFAULT_SUITE,
  given?: Vx3eCryptoProvider,
): DeviceKeyPair {
  // Trimmed here as in the directory entry, so that both carry the same id.
  const trimmed = deviceId.trim()
  if (!trimmed) throw new Error('deviceId must be non-empty')
  const provider = keyProvider(given)
  const { kem, sig } = lookupVx3eSuite(suiteId)
  return { deviceId: trimmed, suiteId, kem: provider.generateKemKeyPair(kem), sig: provider.generateSigKeyPair(sig) }
}

/** The account identity key ("AIK"): it signs everything that the account says of its devices, and never changes. */
export const generateAikKeyPair = (suiteId = DEFAULT_SUITE, given?: Vx3eCryptoProvider): SigKeyPair =>
  keyProvider(given).generateSigKeyPair(lookupVx3eSuite(suiteId).sig)

export interface DevicePublicKeys {
  readonly deviceId: string
  readonly suiteId?: number
  readonly kemPublicKey: Uint8Array
  readonly sigPublicKey: Uint8Array
}

/** A device as the account's directory lists it. */
export function toDirectoryDevice(device: DeviceKeyPair | DevicePublicKeys): EpochDirectoryDevice {
  // Only a generated device has the property kem, and that tells the two shapes apart.
  const [kem, sig] =
    'kem' in device ? [device.kem.publicKey, device.sig.publicKey] : [device.kemPublicKey, device.sigPublicKey]
  // The hashes are taken over the raw key bytes, the same input that a device approval hashes
  // after decoding the base64.
  return {
    deviceId: device.deviceId.trim(),
    suiteId: device.suiteId ?? DEFAULT_SUITE,
    kemPublicKeyB64: base64Encode(kem),
    sigPublicKeyB64: base64Encode(sig),
    kemPubHash: sha256Hex(kem),
    sigPubHash: sha256Hex(sig),
  }
}
