import { Schema } from 'effect'
import { sha256Hex } from '#shared/crypto/sha256.ts'
import { utf8Bytes } from '#shared/text/bytes.ts'

/** A device that may read and write. Keys are standard base64, their hashes lower-case SHA-256. */
export const EpochDirectoryDevice = Schema.Struct({
  deviceId: Schema.String,
  suiteId: Schema.Number,
  kemPublicKeyB64: Schema.String,
  sigPublicKeyB64: Schema.String,
  kemPubHash: Schema.String,
  sigPubHash: Schema.String,
})
export interface EpochDirectoryDevice extends Schema.Schema.Type<typeof EpochDirectoryDevice> {}

/**
 * Who belongs to the account from one key epoch to the next. It is signed, stored and hashed as the JSON text that it was
 * first written as, and never written anew.
 */
export const EpochDirectory = Schema.Struct({
  v: Schema.Number,
  accountId: Schema.String,
  epoch: Schema.Number,
  /** What is sealed under an older epoch isn't taken any more. */
  minWriteEpoch: Schema.Number,
  suiteId: Schema.Number,
  /** Empty in the first epoch. */
  prevEpochHash: Schema.String,
  aikPublicKeyB64: Schema.String,
  devices: Schema.Array(EpochDirectoryDevice),
  /** For good: one of these never comes back. */
  revokedDeviceIds: Schema.Array(Schema.String),
})
export interface EpochDirectory extends Schema.Schema.Type<typeof EpochDirectory> {}

/** An epoch as the registry keeps it. */
export interface EpochRecord {
  readonly accountId: string
  readonly epoch: number
  readonly minWriteEpoch: number
  readonly prevEpochHash: string
  readonly epochDirectoryJson: string
  /** By the account identity key. */
  readonly directorySig: string
  /** The keys of all epochs before. */
  readonly epochHistoryBoxEnc?: string
}

/** Fails when the text is none. */
export const parseEpochDirectory = Schema.decodeUnknownSync(Schema.fromJsonString(EpochDirectory))

/** What the account identity key signs. */
export const directoryBody = (record: Omit<EpochRecord, 'directorySig'>): Uint8Array =>
  utf8Bytes(fieldsOf(record).join('\0'))

/** Chains each epoch to the one before. */
export const epochHashOf = (record: EpochRecord): string =>
  sha256Hex(['vx.e2ee.epoch.v1', ...fieldsOf(record), record.directorySig].join('\0'))

const fieldsOf = (record: Omit<EpochRecord, 'directorySig'>) => [
  ...[record.accountId, record.epoch, record.minWriteEpoch],
  ...[record.prevEpochHash, record.epochDirectoryJson],
]

/** In the order of their ids, with nothing else than the directory's fields. */
export function normalizeDirectoryDevices(devices: readonly EpochDirectoryDevice[]): readonly EpochDirectoryDevice[] {
  const known = new Set<string>()
  const normalized = devices.map((device): EpochDirectoryDevice => {
    const deviceId = device.deviceId.trim()
    if (!deviceId) throw new Error('EpochDirectory deviceId must be non-empty')
    if (known.has(deviceId)) throw new Error(`Duplicate deviceId in EpochDirectory: ${deviceId}`)
    known.add(deviceId)
    const { suiteId, kemPublicKeyB64, sigPublicKeyB64, kemPubHash, sigPubHash } = device
    return { deviceId, suiteId, kemPublicKeyB64, sigPublicKeyB64, kemPubHash, sigPubHash }
  })
  return normalized.sort((a, b) => (a.deviceId < b.deviceId ? -1 : 1))
}

export const sortUniqueIds = (ids: readonly string[]): readonly string[] =>
  [...new Set(ids.map((id) => id.trim()).filter(Boolean))].sort()
