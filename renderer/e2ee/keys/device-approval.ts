/*
 * Signs and verifies the statement that a device with certain keys may join an account. Both
 * directions build the same bytes from the approval's fields, so a signature holds only if the
 * verifier has equal values for all of them. The label 'device-approval' goes into both calls and
 * must stay the same in each.
 */
import { sha256Hex } from '#shared/crypto/sha256.ts'
import { base64Decode } from '#shared/text/base64.ts'
import { utf8Bytes } from '#shared/text/bytes.ts'
import type { SigAlgorithm, SigKeyPair, Vx3eCryptoProvider } from '../primitives/provider.ts'
import { signE2eeHybrid, verifyE2eeHybrid } from './hybrid-signature.ts'

/** That a device may join the account. */
export interface DeviceApproval {
  readonly accountId: string
  readonly deviceId: string
  readonly kemPublicKeyB64: string
  readonly sigPublicKeyB64: string
  readonly approvedByDeviceId: string
  /** That of the approving device. */
  readonly epoch: number
}

/** Signed with the account identity key, or with its own by an approving device that doesn't have that. */
export const signDeviceApproval = (
  approval: DeviceApproval,
  signer: SigKeyPair,
  provider?: Vx3eCryptoProvider,
): string => signE2eeHybrid(signer, 'device-approval', bodyOf(approval), provider)

export const verifyDeviceApproval = (
  approval: DeviceApproval,
  signature: string,
  signer: { readonly algorithm: SigAlgorithm; readonly publicKey: Uint8Array },
  provider?: Vx3eCryptoProvider,
): boolean =>
  verifyE2eeHybrid(signer.publicKey, 'device-approval', bodyOf(approval), signature, signer.algorithm, provider)

/**
 * Each public key enters as the SHA-256 of its decoded bytes, not as its base64 text.
 */
function bodyOf({ accountId, deviceId, kemPublicKeyB64, sigPublicKeyB64, ...approval }: DeviceApproval) {
  const kemPubHash = sha256Hex(base64Decode(kemPublicKeyB64))
  const sigPubHash = sha256Hex(base64Decode(sigPublicKeyB64))
  const { approvedByDeviceId, epoch } = approval
  // The order of the properties decides the bytes: moving or renaming one would invalidate
  // existing signatures.
  return utf8Bytes(JSON.stringify({ v: 1, accountId, deviceId, kemPubHash, sigPubHash, approvedByDeviceId, epoch }))
}
