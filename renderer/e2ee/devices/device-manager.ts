/*
 * Drives one device's membership of an end-to-end encrypted account, against a registry reached
 * over RPC. The device gets in by founding the account, by opening a passkey or recovery slot, or
 * by waiting for another device's approval, and each way ends with an epoch key in the shared
 * keyring. A chain fetched from the registry is verified against an account identity key before
 * its newest epoch is adopted. Letting another device in first catches up with the account, then
 * signs an approval and seals the current epoch key. Revocation sets a flag that isn't cleared
 * again and wipes the keyring.
 */
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import type { Bytes } from '../bytes.ts'
import { type AccountEpoch, createInitialAccountEpoch, type Slots } from '../keys/account-epochs.ts'
import { signDeviceApproval } from '../keys/device-approval.ts'
import { type DeviceKeyPair, generateAikKeyPair, toDirectoryDevice } from '../keys/device-keys.ts'
import type { EpochDirectory } from '../keys/epoch-directory.ts'
import { openDeviceEpochKeyEnvelope, sealDeviceEpochKeyEnvelope } from '../keys/epoch-keys.ts'
import { deviceTarget, passkeyTarget, RECOVERY_KIT } from '../keys/key-bundle.ts'
import { type OpenedSlot, openPasskeyPrfSlot, openRecoveryKitSlot, type RecoveryKey } from '../keys/key-slots.ts'
import { createPairingQr, type PairingQrPayload, parsePairingQr } from '../keys/pairing-qr.ts'
import { decodeRecoveryKey } from '../keys/recovery-key.ts'
import { computeSasCode } from '../keys/sas-code.ts'
import {
  type ChainAnchor,
  type VerifiedChain,
  type VerifiedEpoch,
  verifyEpochDirectoryChain,
} from '../keys/verify-epoch-chain.ts'
import type { SigKeyPair, Vx3eCryptoProvider } from '../primitives/provider.ts'
import { constantTimeEqual, zeroize } from '../primitives/secret-bytes.ts'
import { AccountKeyring } from './account-keyring.ts'
import { E2eeDeviceError, E2eeEpochError, E2eeKeyError } from './errors.ts'
import { unlessDone } from './lost-answer.ts'
import type { E2eeDeviceRecord, E2eeRpcTransport, KeyEpochRecord } from './registry.ts'

export interface DeviceManagerOptions {
  readonly accountId: string
  readonly deviceKeyPair: DeviceKeyPair
  readonly deviceName: string
  readonly platform: string
  readonly rpc: E2eeRpcTransport
  readonly provider: Vx3eCryptoProvider
  /** The device's own when left out. */
  readonly suiteId?: number
  /** The account identity key that this device knows already. */
  readonly rootAikPublicKey?: Uint8Array
  /**
   * The clock for pairing codes, both when one is offered and when one is read.
   */
  readonly now?: () => number
  /**
   * Called after the keys have been wiped, with the reason.
   */
  readonly onDeviceRevoked?: (reason: string) => void
}

/**
 * One device of one account: lets it in, lets others in and out, and follows the account from epoch to epoch. It holds all
 * keys in memory, so each page begins locked.
 */
export class E2eeDeviceManager {
  readonly accountId: string
  readonly deviceKeyPair: DeviceKeyPair
  readonly provider: Vx3eCryptoProvider
  readonly suiteId: number
  readonly keys: AccountKeyring
  readonly rpc: E2eeRpcTransport
  readonly now: () => number
  readonly #device: { readonly name: string; readonly platform: string }
  readonly #onDeviceRevoked: ((reason: string) => void) | undefined
  /**
   * Goes from false to true once and isn't reset, so isUnlocked stays false from then on, whatever
   * the keyring holds.
   */
  #isRevoked = false
  /** Until the registry has said that it took it. */
  #founding: { readonly made: AccountEpoch; readonly aikKeyPair: SigKeyPair } | null = null

  constructor({ accountId, deviceKeyPair, deviceName, platform, rpc, provider, ...options }: DeviceManagerOptions) {
    // The trimmed form goes into the SAS code, the approvals, the envelopes and the chain check. A
    // stray blank would make it another account there.
    this.accountId = accountId.trim()
    this.deviceKeyPair = deviceKeyPair
    this.provider = provider
    this.suiteId = options.suiteId ?? deviceKeyPair.suiteId
    this.keys = new AccountKeyring(this.accountId)
    // Copied, so that a caller who later wipes or reuses its array doesn't change the key that
    // chains are checked against.
    this.keys.rootAikPublicKey = options.rootAikPublicKey ? new Uint8Array(options.rootAikPublicKey) : null
    this.rpc = rpc
    this.now = options.now ?? Date.now
    this.#device = { name: deviceName.trim(), platform: platform.trim() }
    this.#onDeviceRevoked = options.onDeviceRevoked
  }

  get deviceId(): string {
    return this.deviceKeyPair.deviceId
  }

  /** 0 while the page is locked. */
  getCurrentEpoch(): number {
    return this.keys.epoch
  }

  isUnlocked(): boolean {
    // Asks for the key of the current epoch: holding only the keys of older ones doesn't count as
    // unlocked.
    return !this.#isRevoked && this.keys.asks.has(this.keys.epoch)
  }

  isRevoked(): boolean {
    return this.#isRevoked
  }

  getRootAikPublicKey(): Bytes | null {
    // A copy, so that the caller can't alter the key in the keyring.
    return this.keys.rootAikPublicKey?.slice() ?? null
  }

  /** A copy, for the caller to wipe. */
  getEpochKey(epoch: number): Bytes | null {
    const ask = this.keys.asks.get(epoch)
    return ask ? new Uint8Array(ask) : null
  }

  getLatestDirectory(): EpochDirectory | null {
    return this.keys.latest?.directory ?? null
  }

  getSasCode(): string {
    // Needs public keys and the account id only, so it also works while the page is locked.
    const { kem, sig } = this.deviceKeyPair
    return computeSasCode(kem.publicKey, sig.publicKey, this.accountId)
  }

  zeroizeSecrets(): void {
    // A founding that still waits for its answer lies outside the keyring, so its secrets are
    // wiped here. After that, resumeFounding no longer recognises the epoch as its own.
    zeroize(this.#founding?.made.ask32, this.#founding?.aikKeyPair.secretKey)
    this.#founding = null
    this.keys.wipe()
  }

  // Joining

  /** Gives an account its first epoch, with this as its only device. Nothing is adopted unless the registry has taken it. */
  async bootstrapFoundingDevice(options: Slots & { readonly aikKeyPair?: SigKeyPair } = {}): Promise<void> {
    const aikKeyPair = options.aikKeyPair ?? generateAikKeyPair(this.suiteId, this.provider)
    const { accountId, suiteId, provider } = this
    const foundingDevices = [toDirectoryDevice(this.deviceKeyPair)]
    const made = createInitialAccountEpoch({ ...options, accountId, aikKeyPair, foundingDevices, suiteId, provider })
    // Kept before the call goes out: if the answer gets lost, the registry's chain can still be
    // compared with what was made here.
    this.#founding = { made, aikKeyPair }
    const { epochDirectoryJson, directorySig } = made.epochRecord
    const bootstrapInitialEpoch = { epochDirectoryJson, directorySig, bundles: made.bundles }
    // The second function reads the outcome from the registry's chain instead of the answer: the
    // founding took place if the first epoch carries the signature made here.
    await unlessDone(this.rpc.registerE2eeDevice({ ...this.#registration(), bootstrapInitialEpoch }), async () =>
      this.#isFoundedBy(await this.rpc.getEpochChain()),
    )
    // If the call above throws, this isn't reached and the founding stays pending, for
    // resumeFounding to pick up.
    this.#adoptFounding()
    this.keys.rememberSlots(options)
  }

  /** Whether the account's first epoch is the one that this page has made, though it heard of a failure. Adopts it then. */
  resumeFounding(chain: readonly KeyEpochRecord[]): boolean {
    // Decided before adopting, because adopting clears the record that the comparison needs.
    const isOurs = this.#isFoundedBy(chain)
    if (isOurs) this.#adoptFounding()
    return isOurs
  }

  #isFoundedBy([first]: readonly KeyEpochRecord[]): boolean {
    // An empty chain gives false. So does a page with no founding pending, since a stored
    // signature never equals undefined.
    return first !== undefined && first.directorySig === this.#founding?.made.epochRecord.directorySig
  }

  #adoptFounding() {
    // Nothing is pending if it was adopted already, or wiped while the registry was being asked.
    if (!this.#founding) return
    const { made, aikKeyPair } = this.#founding
    this.#founding = null
    this.#hold(aikKeyPair)
    this.keys.adoptMade(made)
  }

  /**
   * Looks up the bundle sealed for this passkey at the newest epoch and opens it with the PRF
   * output. That yields the account's identity key pair and the epoch key, with which #enrol does
   * the rest.
   */
  async enrollWithPasskeyPrf(
    credentialId: string,
    prfOutput32: Uint8Array,
    expectedRootAikPublicKey?: Uint8Array,
  ): Promise<Enrolment> {
    // Nothing in this chain is verified yet. Its last epoch only selects the bundle; #enrol checks
    // the chain once the slot has given up the identity key.
    const { chain, last } = await this.#latestEpoch('Passkey PRF')
    const targetId = passkeyTarget(credentialId)
    const envelopeB64 = await this.#bundleFor(targetId, last.epoch, {
      operation: 'enrollWithPasskeyPrf',
      message: `Passkey PRF bundle prf:${credentialId} not found at epoch ${last.epoch}`,
    })
    const place = { envelopeB64, accountId: this.accountId, expectedEpoch: last.epoch }
    const slot = openPasskeyPrfSlot({ ...place, prfOutput32 })
    const enrolment = await this.#enrol(chain, slot, expectedRootAikPublicKey)
    // Remembered after the enrolment only, so a passkey whose enrolment failed isn't kept.
    this.keys.rememberPasskey({ credentialId, prfOutput32 })
    return enrolment
  }

  async enrollWithRecoveryKey(recoveryKey: RecoveryKey, targetId = RECOVERY_KIT): Promise<Enrolment> {
    // Bytes are copied because the finally block wipes this array, and the caller's own has to
    // survive that.
    const key = typeof recoveryKey === 'string' ? decodeRecoveryKey(recoveryKey) : new Uint8Array(recoveryKey)
    try {
      const { chain, last } = await this.#latestEpoch('Recovery Kit')
      const operation = 'enrollWithRecoveryKey'
      const envelopeB64 = await this.#bundleFor(targetId.trim(), last.epoch, {
        operation,
        message: `Recovery Kit bundle not found at epoch ${last.epoch}`,
      })
      const slot = tryRecoveryKey(envelopeB64, key, this.accountId, last.epoch)
      // A bundle that exists but doesn't open is reported as KEY_NOT_ACCEPTED, unlike a missing
      // one, which #bundleFor reports as BUNDLE_NOT_FOUND.
      if (!slot) {
        const message = 'This recovery key does not open the account. A newer one may have replaced it.'
        throw new E2eeKeyError({ operation, reason: 'KEY_NOT_ACCEPTED', message })
      }
      const enrolment = await this.#enrol(chain, slot)
      // The array is zeroed as soon as this method ends, so the keyring can't rely on sharing it.
      this.keys.rememberRecoveryKey(key)
      return enrolment
    } finally {
      // Runs as well when the lookup, the opening or the enrolment fails.
      zeroize(key)
    }
  }

  /** Trusts the chain if the slot's key has signed it, and approves this device in the name of the account. */
  async #enrol(chain: readonly KeyEpochRecord[], slot: OpenedSlot, expectedRoot?: Uint8Array): Promise<Enrolment> {
    // The key to check against comes out of the opened slot and not from the registry, and nothing
    // is held until the chain has passed.
    const verified = this.#verify(chain, slot.aikKeyPair.publicKey)
    // A caller that knows the account's identity key can insist on it: a slot that opens but
    // carries another key is refused before the keyring changes.
    if (expectedRoot && !constantTimeEqual(expectedRoot, slot.aikKeyPair.publicKey)) {
      throw new Error('The account has another identity key than expected')
    }
    // Both steps come before the approval, because #letIn reads the epoch from the keyring.
    this.#hold(slot.aikKeyPair)
    this.keys.adopt(latestOf(verified), slot.ask32)

    const own = this.#registration()
    // The registry has to know a device before it can be approved. The local one throws
    // DEVICE_NOT_FOUND otherwise.
    await this.rpc.registerE2eeDevice(own)
    // The registry wants an approver's id, though it is the identity key that signs. The first
    // device of the verified directory lends its name: with dev_a and dev_b listed, it is dev_a.
    const approvedByDeviceId = verified.latestDirectory.devices[0]?.deviceId
    if (!approvedByDeviceId) {
      const [deviceId, code] = [own.deviceId, 'NO_ACTIVE_APPROVER']
      const message = 'Verified EpochDirectory contains no active approver device'
      throw new E2eeDeviceError({ deviceId, code, reason: code, message })
    }
    const device = await this.#letIn(own, approvedByDeviceId, slot.aikKeyPair, slot.ask32)
    return { device, epoch: verified.latestEpoch }
  }

  /**
   * Unlocks nothing yet. Another device reads the QR code with approvePendingDeviceBySas, and then
   * completeEnrollmentAfterApproval fetches the key here.
   */
  async registerPendingForSasApproval() {
    const device = await this.rpc.registerE2eeDevice(this.#registration())
    const { accountId, deviceKeyPair, provider } = this
    const offer = { ...this.#device, accountId, deviceKeyPair, provider, nowMs: this.now() }
    const { qrString, payload } = createPairingQr(offer)
    return { device, sasCode: payload.sasCode, qrString, qrPayload: payload }
  }

  /** After another device has approved this one. It gets no account identity key. */
  async completeEnrollmentAfterApproval(rootAikPublicKey: Uint8Array): Promise<number> {
    // Sets the public half only. Without the key pair in keys.aik, this device later signs
    // approvals with its own signature key.
    this.keys.rootAikPublicKey = new Uint8Array(rootAikPublicKey)
    const verified = this.#verify(await this.rpc.getEpochChain(), rootAikPublicKey)
    const epoch = verified.latestEpoch
    // Until an approval has stored a bundle for this device at the newest epoch, this throws
    // BUNDLE_NOT_FOUND.
    const envelopeB64 = await this.#bundleFor(deviceTarget(this.deviceId), epoch, {
      operation: 'completeEnrollmentAfterApproval',
      message: `No deviceKeyBundle found for dev:${this.deviceId} at epoch ${epoch}`,
    })
    this.keys.adopt(latestOf(verified), this.#openOwnBundle(envelopeB64, epoch))
    return epoch
  }

  // Others

  /** Lets a device in that has shown its QR code. */
  async approvePendingDeviceBySas(
    qrString: string,
    expectedSasCode?: string,
    expectedDeviceId?: string,
  ): Promise<PairingQrPayload> {
    const { accountId, provider } = this
    const check = { expectedAccountId: accountId, expectedSasCode, nowMs: this.now(), provider }
    const payload = parsePairingQr(qrString, check)
    // Checked before approving, so a QR code from another device than the one chosen changes
    // nothing in the registry.
    if (expectedDeviceId !== undefined && payload.deviceId !== expectedDeviceId) {
      throw new Error(`QR payload belongs to ${payload.deviceId}, not ${expectedDeviceId}.`)
    }
    await this.approve(payload)
    return payload
  }

  /** The caller has made sure that these are the device's own keys. */
  async approve(device: DeviceKeys): Promise<E2eeDeviceRecord> {
    await this.catchUp()
    // Read after catching up, which may have moved the keyring on: from epoch 3 to 4, say, where
    // the key of 3 would be the wrong one to seal.
    const ask32 = this.keys.asks.get(this.keys.epoch)
    // The account's identity key signs if this device holds it, otherwise the device's own key
    // does.
    if (ask32) return this.#letIn(device, this.deviceId, this.keys.aik ?? this.deviceKeyPair.sig, ask32)
    const [reason, message] = ['NO_ACTIVE_EPOCH_KEY', 'Approving device has no active epoch key']
    throw new E2eeKeyError({ operation: 'approvePendingDeviceBySas', reason, message })
  }

  /** Signs that the device belongs to the account, and seals the epoch's key for it. */
  #letIn(
    { deviceId, kemPublicKeyB64, sigPublicKeyB64, suiteId = this.suiteId }: DeviceKeys,
    approvedByDeviceId: string,
    signer: SigKeyPair,
    ask32: Uint8Array,
  ): Promise<E2eeDeviceRecord> {
    const { accountId, provider } = this
    // The signature, the envelope and the bundle all name this epoch, so ask32 must be its key.
    // Callers adopt or catch up first.
    const { epoch } = this.keys
    const approval = { accountId, deviceId, kemPublicKeyB64, sigPublicKeyB64, approvedByDeviceId, epoch }
    const approvalSig = signDeviceApproval(approval, signer, provider)
    const deviceKemPublicKey = base64Decode(kemPublicKeyB64)
    const sealed = { accountId, epoch, deviceId, deviceKemPublicKey, ask32, suiteId, provider }
    const keyBundle = { epoch, wrappedKeyEnvelopeB64: sealDeviceEpochKeyEnvelope(sealed) }
    return this.rpc.approveE2eeDevice({ deviceId, approvedByDeviceId, approvalSig, keyBundle })
  }

  // Epochs

  /**
   * Goes over to the account's newest epoch. False when there is none that is newer, or when this device isn't in it any
   * more.
   */
  async followAccount(requiredEpoch = 0): Promise<boolean> {
    const root = this.keys.rootAikPublicKey
    // Without the identity key there is nothing to verify a chain against.
    if (this.#isRevoked || !root) return false
    const { anchor } = this.keys
    // With an anchor only the later epochs are fetched: anchored at 3, the answer starts at 4.
    // Without one the whole chain is needed.
    const chain = await this.rpc.getEpochChain(anchor ? { afterEpoch: anchor.epoch } : undefined)
    // Ends before requiredEpoch is looked at, so false alone doesn't tell that this epoch has been
    // reached.
    if (chain.length === 0) return false
    const verified = this.#verify(chain, root, anchor)
    const { latestEpoch: epoch, latestDirectory } = verified
    // Taken from the directory that was just verified, not from a bare statement of the registry.
    if (latestDirectory.revokedDeviceIds.includes(this.deviceId)) {
      this.handleDeviceRevoked('Device appears in verified EpochDirectory.revokedDeviceIds')
      return false
    }
    // Comes before adopting: if 5 is required and the chain ends at 4, this throws and the keyring
    // stays as it was.
    if (epoch < requiredEpoch) {
      const message = `Verified EpochDirectory chain reached epoch ${epoch}, below required ${requiredEpoch}`
      const found = { currentEpoch: epoch, minWriteEpoch: requiredEpoch, reason: 'EPOCH_BELOW_REQUIRED', message }
      throw new E2eeEpochError(found)
    }
    const targetId = deviceTarget(this.deviceId)
    // Asked directly and not through #bundleFor, because a missing bundle is no error here: it
    // means that the device was left out of the epoch, and its keys are wiped.
    const bundle = await this.rpc.getDeviceKeyBundle({ epoch, targetId })
    if (!bundle) {
      this.handleDeviceRevoked(`No deviceKeyBundle for ${targetId} at epoch ${epoch}`)
      return false
    }
    this.keys.adopt(latestOf(verified), this.#openOwnBundle(bundle.wrappedKeyEnvelopeB64, epoch))
    return true
  }

  /** What is sealed for an epoch that is over would open nothing. */
  async catchUp(): Promise<void> {
    // At epoch 0 no key is held, so there is nothing to bring up to date.
    if (this.keys.epoch > 0) await this.followAccount()
    // followAccount answers false both when nothing is newer and when the device is out, so the
    // flag has to tell the two apart.
    if (!this.#isRevoked) return
    const { deviceId } = this
    const code = 'DEVICE_REVOKED'
    throw new E2eeDeviceError({ deviceId, code, reason: code, message: 'This device was removed from the account.' })
  }

  handleDeviceRevoked(reason = 'DEVICE_REVOKED'): void {
    // The flag and the wipe come before the callback, which therefore finds the device revoked and
    // locked.
    this.#isRevoked = true
    this.keys.wipe()
    this.#onDeviceRevoked?.(reason)
  }

  // Parts of the above

  #registration() {
    // Public halves only. #enrol also passes the result to #letIn, which fills in the manager's
    // suite since none is named here.
    const { deviceId, kem, sig } = this.deviceKeyPair
    const keys = { kemPublicKeyB64: base64Encode(kem.publicKey), sigPublicKeyB64: base64Encode(sig.publicKey) }
    return { deviceId, ...this.#device, ...keys }
  }

  #verify(chain: readonly KeyEpochRecord[], root: Uint8Array, anchor?: ChainAnchor): VerifiedChain {
    return verifyEpochDirectoryChain(chain, root, {
      expectedAccountId: this.accountId,
      anchor,
      provider: this.provider,
    })
  }

  async #latestEpoch(slot: string) {
    // Fetches the chain from its start, because enrolling doesn't build on an anchor. The last
    // entry counts as the newest, so the registry has to answer in ascending order.
    const chain = await this.rpc.getEpochChain()
    const last = chain.at(-1)
    if (last) return { chain, last }
    const message = `Cannot enroll via ${slot}: no accountKeyEpochs exist yet`
    throw new E2eeEpochError({ currentEpoch: this.keys.epoch, reason: 'NO_EPOCHS', message })
  }

  async #bundleFor(targetId: string, epoch: number, missing: { operation: string; message: string }): Promise<string> {
    const bundle = await this.rpc.getDeviceKeyBundle({ epoch, targetId })
    if (!bundle) throw new E2eeKeyError({ ...missing, reason: 'BUNDLE_NOT_FOUND' })
    return bundle.wrappedKeyEnvelopeB64
  }

  #openOwnBundle(envelopeB64: string, epoch: number): Bytes {
    const { accountId, deviceId, provider } = this
    // Names the same account, epoch and device that #letIn gives when it seals.
    return openDeviceEpochKeyEnvelope(envelopeB64, this.deviceKeyPair.kem, { accountId, epoch, deviceId, provider })
  }

  #hold(aikKeyPair: SigKeyPair) {
    // The public key is copied beside the pair, so wiping or changing one array leaves the other
    // alone.
    this.keys.aik = aikKeyPair
    this.keys.rootAikPublicKey = aikKeyPair.publicKey.slice()
  }
}

/** What is known of a device that wants to join. */
interface DeviceKeys {
  readonly deviceId: string
  readonly kemPublicKeyB64: string
  readonly sigPublicKeyB64: string
  readonly suiteId?: number
}

export interface Enrolment {
  /**
   * The record as the registry returned it after the approval.
   */
  readonly device: E2eeDeviceRecord
  readonly epoch: number
}

/** Null when the slot was sealed for another key. */
export function tryRecoveryKey(
  envelopeB64: string,
  recoveryKey: Uint8Array,
  accountId: string,
  expectedEpoch: number,
): OpenedSlot | null {
  try {
    // Whatever is thrown here becomes null, so callers can't tell one cause from another.
    return openRecoveryKitSlot({ envelopeB64, recoveryKey, accountId, expectedEpoch })
  } catch {
    return null
  }
}

/**
 * Needs at least one hop. #latestEpoch and followAccount turn an empty chain away beforehand;
 * completeEnrollmentAfterApproval leaves that to the verifier.
 */
const latestOf = ({ hops }: VerifiedChain): VerifiedEpoch => hops.at(-1)!
