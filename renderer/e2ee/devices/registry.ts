import { Context, Schema } from 'effect'
import { text } from '#shared/json/schemas.ts'
import type { KeyBundle } from '../keys/key-bundle.ts'
import type { E2eeSendResult } from '../keys/offline-outbox.ts'

const maybeText = Schema.optionalKey(text)

/** A device of the account as the registry tells it. Whether it is trusted is for devices to find out. */
export const E2eeDeviceRecord = Schema.Struct({
  accountId: text,
  deviceId: text,
  name: text,
  platform: text,
  kemPublicKeyB64: text,
  sigPublicKeyB64: text,
  status: Schema.Literals(['pending', 'active', 'revoked']),
  approvedByDeviceId: maybeText,
  approvalSig: maybeText,
  revokedAtMs: Schema.optionalKey(Schema.Number),
})
export interface E2eeDeviceRecord extends Schema.Schema.Type<typeof E2eeDeviceRecord> {}

/** One epoch of the account's keys. */
export const KeyEpochRecord = Schema.Struct({
  accountId: text,
  epoch: Schema.Number,
  minWriteEpoch: Schema.Number,
  prevEpochHash: text,
  epochDirectoryJson: text,
  directorySig: text,
  epochHistoryBoxEnc: maybeText,
  createdByDeviceId: maybeText,
  createdMs: Schema.Number,
})
export interface KeyEpochRecord extends Schema.Schema.Type<typeof KeyEpochRecord> {}

export const KeyBundleRecord = Schema.Struct({
  accountId: text,
  epoch: Schema.Number,
  targetId: text,
  targetKind: Schema.optionalKey(Schema.Literals(['device', 'passkey_prf', 'recovery_kit'])),
  wrappedKeyEnvelopeB64: text,
})
export interface KeyBundleRecord extends Schema.Schema.Type<typeof KeyBundleRecord> {}

export interface DeviceRegistration {
  readonly deviceId: string
  readonly name: string
  readonly platform: string
  readonly kemPublicKeyB64: string
  readonly sigPublicKeyB64: string
  /** Founds the account's keys; refused when it has some. */
  readonly bootstrapInitialEpoch?: {
    readonly epochDirectoryJson: string
    readonly directorySig: string
    readonly bundles?: readonly KeyBundle[]
  }
}

export interface DeviceApprovalCall {
  readonly deviceId: string
  readonly approvedByDeviceId: string
  readonly approvalSig: string
  readonly keyBundle?: { readonly epoch: number; readonly wrappedKeyEnvelopeB64: string }
}

export interface DeviceRevocation {
  readonly deviceId: string
  readonly revokedByDeviceId: string
  /** Of the latest epoch; refused when there is a newer one. */
  readonly prevEpochHash: string
  readonly epochDirectoryJson: string
  readonly directorySig: string
  readonly epochHistoryBoxEnc?: string
  readonly replacementBundles: readonly KeyBundle[]
  readonly revokedSids?: readonly string[]
  readonly reason?: string
}

export interface RevocationResult {
  readonly device: E2eeDeviceRecord
  readonly epoch: KeyEpochRecord
  readonly uploadedBundles: number
  readonly revokedSessionCount: number
}

export interface BundleUpload {
  readonly epoch: number
  readonly targetId: string
  readonly targetKind?: KeyBundle['targetKind']
  readonly wrappedKeyEnvelopeB64: string
  readonly createdByDeviceId?: string
}

/** A sealed write to a conversation. */
export interface EncryptedSyncInput {
  readonly operation: string
  readonly conversation: string
  readonly turn?: string
  readonly compute: string
  readonly encryptionTier: 'e2ee_pq'
  readonly keyEpoch: number
  readonly ciphertextEnvelope: string
  readonly deviceId: string
  readonly deviceOpSeq: number
  readonly events: readonly object[]
}

/** Where an account's devices, key epochs and sealed keys are kept. It stores and checks; keys are made on the devices. */
export interface E2eeRpcTransport {
  registerE2eeDevice(device: DeviceRegistration): Promise<E2eeDeviceRecord>
  approveE2eeDevice(approval: DeviceApprovalCall): Promise<E2eeDeviceRecord>
  revokeE2eeDevice(revocation: DeviceRevocation): Promise<RevocationResult>
  listE2eeDevices(options?: { readonly includeRevoked?: boolean }): Promise<readonly E2eeDeviceRecord[]>
  /** In their order; only those after `afterEpoch`. */
  getEpochChain(options?: { readonly afterEpoch?: number }): Promise<readonly KeyEpochRecord[]>
  /** Of the latest epoch when none is named. */
  getDeviceKeyBundle(target: { readonly epoch?: number; readonly targetId: string }): Promise<KeyBundleRecord | null>
  /** Replaces one with the same epoch and target. */
  uploadDeviceKeyBundle(bundle: BundleUpload): Promise<KeyBundleRecord>
  /** Never rejects. */
  applyEncryptedSync(write: EncryptedSyncInput): Promise<E2eeSendResult>
}

export interface E2eeTransportChoice {
  /** As the registry knows the account. It is part of every key. */
  readonly accountId: string
  readonly rpc: E2eeRpcTransport
  readonly transportMode: 'convex_live' | 'local_device'
}

/** What end-to-end encryption needs of the cloud. The program hands it in. */
export interface E2eeRegistry {
  /** Rejects when somebody is signed in and the cloud can't be reached. */
  choose(accountId: string | null, signedIn: boolean): Promise<E2eeTransportChoice>
  /** Posts to the cloud's own address. Rejects with a message for people: `failure` where the answer gives no reason. */
  post(path: string, body: object, failure: string): Promise<unknown>
}
export const E2eeRegistry = Context.Service<E2eeRegistry>('vantrel/E2eeRegistry')
