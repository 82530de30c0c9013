import { base64Decode } from '#shared/text/base64.ts'
import { verifyDeviceApproval } from '../keys/device-approval.ts'
import { toDirectoryDevice } from '../keys/device-keys.ts'
import type { EpochDirectory, EpochDirectoryDevice } from '../keys/epoch-directory.ts'
import type { SigKeyPair, Vx3eCryptoProvider } from '../primitives/provider.ts'
import type { E2eeDeviceRecord } from './registry.ts'

/**
 * Those of the listed devices that somebody in the account has let in. A registry may list what it likes, and whoever is in
 * the next epoch can read everything that was ever said.
 *
 * A device counts if the last verified directory has it with the same keys, or if its approval is signed: with the account
 * identity key, or by a device that itself counts.
 */
export function trustedDevices(
  listed: readonly E2eeDeviceRecord[],
  {
    directory,
    aik,
    suiteId,
    provider,
  }: {
    readonly directory: EpochDirectory
    readonly aik: Pick<SigKeyPair, 'algorithm' | 'publicKey'>
    readonly suiteId: number
    readonly provider: Vx3eCryptoProvider
  },
): readonly EpochDirectoryDevice[] {
  const trusted = new Map<string, EpochDirectoryDevice>()
  const { accountId, devices, epoch: currentEpoch, revokedDeviceIds } = directory

  const isApproved = (device: E2eeDeviceRecord) => {
    const { deviceId, kemPublicKeyB64, sigPublicKeyB64, approvedByDeviceId, approvalSig } = device
    if (!approvalSig || !approvedByDeviceId) return false
    const approver = trusted.get(approvedByDeviceId)
    const signers = [
      aik,
      ...(approver ? [{ algorithm: aik.algorithm, publicKey: base64Decode(approver.sigPublicKeyB64) }] : []),
    ]
    // The registry doesn't tell in which epoch it was signed.
    for (let epoch = currentEpoch; epoch >= 1; epoch--) {
      const approval = { accountId, deviceId, kemPublicKeyB64, sigPublicKeyB64, approvedByDeviceId, epoch }
      if (signers.some((signer) => verifyDeviceApproval(approval, approvalSig, signer, provider))) return true
    }
    return false
  }

  let open = listed.filter(({ deviceId }) => !revokedDeviceIds.includes(deviceId))
  for (let before = -1; before !== trusted.size; ) {
    before = trusted.size
    open = open.filter((device) => {
      const entry = entryOf(device, suiteId)
      const known = devices.find(({ deviceId }) => deviceId === device.deviceId)
      const hasSameKeys = known?.kemPubHash === entry?.kemPubHash && known?.sigPubHash === entry?.sigPubHash
      if (!entry || !((known && hasSameKeys) || isApproved(device))) return true
      trusted.set(device.deviceId, known && hasSameKeys ? known : entry)
      return false
    })
  }
  return [...trusted.values()]
}

/** Nothing when its keys can't be read. */
function entryOf({ deviceId, kemPublicKeyB64, sigPublicKeyB64 }: E2eeDeviceRecord, suiteId: number) {
  try {
    const [kemPublicKey, sigPublicKey] = [base64Decode(kemPublicKeyB64), base64Decode(sigPublicKeyB64)]
    return toDirectoryDevice({ deviceId, suiteId, kemPublicKey, sigPublicKey })
  } catch {
    return undefined
  }
}
