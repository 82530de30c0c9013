/*
 * Walks through an account's epoch records in the order given and carries a small anchor from each
 * to the next: its number, hash, lowest write epoch and revoked devices. A record's place in the
 * chain is checked first; then its directory JSON is parsed, compared with the record and its
 * signature verified, and last come the devices. The first failure throws, so a caller gets the
 * whole chain or nothing. The last hop holds what is needed to build the anchor for a later call.
 */
import { sha256Hex } from '#shared/crypto/sha256.ts'
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { lookupVx3eSuite } from '../envelope/common.ts'
import type { Vx3eCryptoProvider } from '../primitives/provider.ts'
import {
  directoryBody,
  type EpochDirectory,
  type EpochRecord,
  epochHashOf,
  parseEpochDirectory,
} from './epoch-directory.ts'
import { verifyE2eeHybrid } from './hybrid-signature.ts'

/** The last epoch that a device has verified already. */
export interface ChainAnchor {
  readonly epoch: number
  readonly epochHash: string
  readonly minWriteEpoch: number
  readonly revokedDeviceIds: readonly string[]
}

export interface VerifiedChain {
  readonly latestEpoch: number
  readonly latestDirectory: EpochDirectory
  readonly latestEpochHash: string
  readonly hops: readonly VerifiedEpoch[]
}

export interface VerifiedEpoch {
  readonly record: EpochRecord
  readonly directory: EpochDirectory
  readonly epochHash: string
}

/**
 * Checks what a registry tells of an account's epochs: each must follow the one before, be signed with the account identity
 * key, and leave every revoked device out. Fails at the first that doesn't.
 */
export function verifyEpochDirectoryChain(
  records: readonly EpochRecord[],
  rootAikPublicKey: Uint8Array,
  options: {
    readonly expectedAccountId?: string
    /**
     * With an anchor, the records must begin right after it: after epoch 4 the first has to be 5.
     * Without one, they begin at 1.
     */
    readonly anchor?: ChainAnchor
    readonly provider?: Vx3eCryptoProvider
  } = {},
): VerifiedChain {
  let before: ChainAnchor = options.anchor ?? { epoch: 0, epochHash: '', minWriteEpoch: 0, revokedDeviceIds: [] }
  // `map` runs in order and `before` moves on only at the end of a step, so a record is measured
  // against one that has passed its checks.
  const hops = records.map((record): VerifiedEpoch => {
    assertFollows(record, before, options.expectedAccountId)
    const directory = directoryOf(record)
    assertSigned(record, directory, rootAikPublicKey, options.provider)
    const revokedDeviceIds = assertDevices(directory, before.revokedDeviceIds)
    const epochHash = epochHashOf(record)
    before = { epoch: record.epoch, epochHash, minWriteEpoch: record.minWriteEpoch, revokedDeviceIds }
    return { record, directory, epochHash }
  })
  // An empty list fails even when there is an anchor, so a caller with nothing new to verify has
  // to handle that itself.
  const latest = hops.at(-1)
  if (!latest) throw new Error('EpochDirectory chain is empty')
  return {
    latestEpoch: latest.record.epoch,
    latestDirectory: latest.directory,
    latestEpochHash: latest.epochHash,
    hops,
  }
}

function assertFollows(record: EpochRecord, before: ChainAnchor, accountId: string | undefined) {
  const { epoch, prevEpochHash, minWriteEpoch } = record
  const expected = before.epoch + 1
  if (epoch !== expected) {
    throw new Error(`EpochDirectory chain discontinuity or rollback: expected epoch ${expected}, got ${epoch}`)
  }
  if (prevEpochHash !== before.epochHash) {
    const hashes = `expected "${before.epochHash}", got "${prevEpochHash}"`
    throw new Error(`EpochDirectory prevEpochHash mismatch at epoch ${epoch}: ${hashes}`)
  }
  // May stay or rise but not fall, and can't pass its own epoch: after 3, epoch 5 may give 3, 4 or
  // 5.
  if (minWriteEpoch < before.minWriteEpoch || minWriteEpoch > epoch) {
    throw new Error(`EpochDirectory invalid minWriteEpoch ${minWriteEpoch} at epoch ${epoch}`)
  }
  if (accountId !== undefined && record.accountId !== accountId) {
    const accounts = `expected ${accountId}, got ${record.accountId}`
    throw new Error(`EpochDirectory accountId mismatch at epoch ${epoch}: ${accounts}`)
  }
}

function directoryOf(record: EpochRecord): EpochDirectory {
  try {
    return parseEpochDirectory(record.epochDirectoryJson)
  } catch {
    throw new Error(`Malformed epochDirectoryJson at epoch ${record.epoch}`)
  }
}

function assertSigned(
  record: EpochRecord,
  directory: EpochDirectory,
  rootAikPublicKey: Uint8Array,
  provider: Vx3eCryptoProvider | undefined,
) {
  const { epoch, directorySig } = record
  const fields = ['accountId', 'epoch', 'minWriteEpoch', 'prevEpochHash'] as const
  // The chain checks read the record's fields, while the devices are read from the JSON. If the
  // two could differ, those checks would say nothing of the directory that is returned.
  if (directory.v !== 1 || fields.some((name) => directory[name] !== record[name])) {
    throw new Error(`EpochDirectory JSON header mismatch at epoch ${epoch}`)
  }
  // The signature below is verified with the caller's key; this makes sure that the directory
  // names that same key.
  if (directory.aikPublicKeyB64 !== base64Encode(rootAikPublicKey)) {
    throw new Error(`EpochDirectory AIK public key mismatch at epoch ${epoch}`)
  }
  const { sig } = lookupVx3eSuite(directory.suiteId)
  const body = directoryBody(record)
  if (!verifyE2eeHybrid(rootAikPublicKey, 'epoch-directory', body, directorySig, sig, provider)) {
    throw new Error(`EpochDirectory hybrid ${sig} signature verification failed at epoch ${epoch}`)
  }
}

/** Gives all devices that are revoked from here on. */
function assertDevices({ epoch, devices, revokedDeviceIds }: EpochDirectory, before: readonly string[]) {
  // The list can only grow: with 'a' revoked before, ['a', 'b'] passes and ['b'] fails.
  const dropped = before.find((deviceId) => !revokedDeviceIds.includes(deviceId))
  if (dropped !== undefined) {
    throw new Error(`EpochDirectory dropped permanently revoked device ${dropped} at epoch ${epoch}`)
  }
  const known = new Set<string>()
  for (const device of devices) {
    const { deviceId } = device
    if (known.has(deviceId)) throw new Error(`Duplicate device ${deviceId} in EpochDirectory(${epoch})`)
    known.add(deviceId)
    if (revokedDeviceIds.includes(deviceId)) {
      const told = `revoked device ${deviceId} listed as active in EpochDirectory(${epoch})`
      throw new Error(`Rogue resurrection: ${told}`)
    }
    const isWhole =
      sha256Hex(base64Decode(device.kemPublicKeyB64)) === device.kemPubHash &&
      sha256Hex(base64Decode(device.sigPublicKeyB64)) === device.sigPubHash
    if (!isWhole) throw new Error(`Device ${deviceId} public key hash mismatch in EpochDirectory(${epoch})`)
  }
  // Holds the earlier ones too, as checked above, so it can take the place of the old list without
  // merging.
  return revokedDeviceIds
}
