import { base64Decode } from '#shared/text/base64.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { parseEpochDirectory } from '../keys/epoch-directory.ts'
import { decodeRecoveryKey, generateRecoveryKey, RECOVERY_KEY_PREFIX } from '../keys/recovery-key.ts'
import { zeroize } from '../primitives/secret-bytes.ts'
import { type AccountInput, AccountStates, type E2eeAccountState, recordEnablement } from './account-states.ts'
import { type Outcome, refusal } from './outcome.ts'
import { type CreatedPasskey, createPasskeyPrfCredential, isPasskeyPrfAvailable } from './passkey-prf.ts'
import { unlockDeviceWithPasskeyPrf } from './passkey-unlock.ts'
import type { E2eeRegistry } from './registry.ts'
import { replaceRecoveryKey, revokeDeviceAndRotateEpoch } from './rotate-epoch.ts'
import { type E2eeSecuritySnapshot, sasCodeOf, takeSnapshot } from './security-snapshot.ts'
import { type CmekInput, evictTeamCmekCache, registerTeamCmek } from './team-cmek.ts'
import { deriveSessionStorageKey, webLocalCrypto } from './web-local-crypto.ts'

export interface Unlocked {
  readonly epoch: number
  readonly snapshot: E2eeSecuritySnapshot
}

const HAS_KEY = 'This account has a recovery key already. Enter it below.'
const LOCKED_APPROVER = 'Unlock Ziv-ar-Ide DE Dodu on this trusted device before approving new devices.'
const OWN_DEVICE = 'Log in on another trusted device to revoke this current device.'
const REVOKED_BY_PERSON = 'user_revoked_from_security_settings'

/** What a person does with the encryption of their account. Rejects only when the account can't be looked up at all. */
export class SecurityOperations {
  readonly #registry: E2eeRegistry
  readonly #accounts: AccountStates

  constructor(registry: E2eeRegistry) {
    this.#registry = registry
    this.#accounts = new AccountStates(registry)
  }

  /** Somebody signs out: no key stays in the page. */
  forget(): void {
    this.#accounts.forget()
  }

  /** Whether any account's keys are open in this page. */
  isAnyAccountUnlocked(): Promise<boolean> {
    return this.#accounts.isAnyUnlocked()
  }

  async loadSnapshot(input: AccountInput): Promise<E2eeSecuritySnapshot> {
    return takeSnapshot(await this.#accounts.of(input))
  }

  /** Founds the account's keys, with this as its first device. */
  enableEndToEndPqSync({ userEmail, ...input }: AccountInput & { readonly userEmail?: string }) {
    return this.#write(input, async (account) => {
      const { accountId } = account.manager
      const email = userEmail?.trim()
      const passkey = isPasskeyPrfAvailable()
        ? await createPasskeyPrfCredential({
            accountId,
            userName: email || accountId,
            userDisplayName: email || 'Vantrel E2EE Vault',
          })
        : undefined
      if (passkey && !passkey.ok && passkey.reason === 'cancelled') throw new Error(passkey.message)
      const created = passkey?.ok ? passkey : undefined
      try {
        const recoveryKeyFormatted = await found(account, created)
        const snapshot = await takeSnapshot(account)
        return {
          prfBound: created?.prfOutput32 !== undefined,
          credentialId: created?.credentialId ?? null,
          recoveryKeyFormatted,
          epoch: snapshot.unlockedEpoch,
          snapshot,
        }
      } finally {
        zeroize(created?.prfOutput32)
      }
    })
  }

  /** Makes a recovery key in place of the last one. An account without any keys gets its first. */
  generateAndUploadRecoveryKit(
    input: AccountInput,
  ): Promise<Outcome<{ readonly recoveryKeyFormatted: string; readonly epoch: number }>> {
    return this.#write(input, async (account) => {
      const { manager } = account
      if (!manager.isUnlocked()) {
        const chain = await manager.rpc.getEpochChain()
        if (chain.length === 0) return { recoveryKeyFormatted: await found(account), epoch: 1 }
        if (!manager.resumeFounding(chain)) throw new Error(HAS_KEY)
      }
      const { recoveryKey, epoch } = await replaceRecoveryKey(manager)
      return { recoveryKeyFormatted: recoveryKey, epoch }
    })
  }

  async unlockWithPasskeyPrf(input: AccountInput): Promise<Outcome<Unlocked>> {
    await this.#comeBack(input)
    return this.#write(input, async (account) => {
      const known = account.identity.passkeyCredentialId
      const unlocked = await unlockDeviceWithPasskeyPrf({
        manager: account.manager,
        credentialIds: known ? [known] : undefined,
      })
      if (!unlocked.ok) throw new Error(unlocked.message)
      return this.#unlocked(account, unlocked.epoch, unlocked.credentialId)
    })
  }

  async unlockWithRecoveryKit({
    recoveryKeyInput,
    ...input
  }: AccountInput & { readonly recoveryKeyInput: string }): Promise<Outcome<Unlocked>> {
    const typed = recoveryKeyInput.trim()
    if (!typed) {
      return refusal(new Error(`Enter your checksummed 256-bit Recovery Key (${RECOVERY_KEY_PREFIX}...).`))
    }
    let key: Uint8Array
    try {
      key = decodeRecoveryKey(typed)
    } catch (error) {
      return refusal(error)
    }
    try {
      await this.#comeBack(input)
      return await this.#write(input, async (account) => {
        const { manager } = account
        const localKey = await deriveSessionStorageKey(key, manager.accountId)
        const { epoch } = await manager.enrollWithRecoveryKey(key)
        webLocalCrypto.setActiveKey(localKey)
        return this.#unlocked(account, epoch)
      })
    } finally {
      zeroize(key)
    }
  }

  /** Shows a code with which another device lets this one in. */
  requestSasApproval(input: AccountInput) {
    return this.#write(input, async (account) => {
      const { sasCode, qrString } = await account.manager.registerPendingForSasApproval()
      account.pending = { sasCode, qrString }
      return { sasCode, qrString, snapshot: await takeSnapshot(account) }
    })
  }

  /** Afterwards. The first epoch is believed to be the account's own, and all others must follow from it. */
  completeSasApproval(input: AccountInput): Promise<Outcome<Unlocked>> {
    return this.#write(input, async (account) => {
      const { manager } = account
      const [first] = await manager.rpc.getEpochChain()
      if (!first) throw new Error('No active E2EE epoch chain found yet.')
      const epoch = await manager.completeEnrollmentAfterApproval(rootKeyOf(first.epochDirectoryJson))
      const ask = manager.getEpochKey(epoch)
      if (ask && !webLocalCrypto.hasActiveKey) await webLocalCrypto.initFromSessionSecret(ask, manager.accountId)
      zeroize(ask)
      return this.#unlocked(account, epoch)
    })
  }

  /** Lets another device in, whose code the person has read there. */
  approvePendingDevice({
    targetDeviceId,
    expectedSasCode,
    qrString = '',
    ...input
  }: AccountInput & {
    readonly targetDeviceId: string
    readonly expectedSasCode: string
    readonly qrString?: string
  }) {
    return this.#write(input, async (account) => {
      const { manager } = account
      if (!manager.isUnlocked()) throw new Error(LOCKED_APPROVER)
      const [target, entered, qr] = [targetDeviceId.trim(), expectedSasCode.trim(), qrString.trim()]
      if (qr) {
        const { deviceId: approvedDeviceId, sasCode: verifiedSasCode } = await manager.approvePendingDeviceBySas(
          qr,
          entered,
          target || undefined,
        )
        return { approvedDeviceId, verifiedSasCode, snapshot: await takeSnapshot(account) }
      }
      const listed = await manager.rpc.listE2eeDevices({ includeRevoked: false })
      const device = listed.find(({ deviceId }) => deviceId === target)
      if (!device) throw new Error(`Pending device ${targetDeviceId} was not found.`)
      const computed = sasCodeOf(device, manager.accountId)
      if (computed !== entered) throw new Error(`SAS code mismatch: expected ${computed}, entered ${entered}.`)
      // A stranger's device can be given keys that show the same digits. Only the code carries the keys themselves.
      throw new Error("Scan the new device's QR code.")
    })
  }

  /** Shuts a device out. A new recovery key comes with it when the person's own wouldn't open the account any more. */
  removeDeviceAndRotateEpoch({ targetDeviceId, ...input }: AccountInput & { readonly targetDeviceId: string }) {
    return this.#write(input, async (account) => {
      const { manager } = account
      if (targetDeviceId.trim() === manager.deviceId) throw new Error(OWN_DEVICE)
      const rotated = await revokeDeviceAndRotateEpoch(manager, { targetDeviceId, reason: REVOKED_BY_PERSON })
      return { ...rotated, snapshot: await takeSnapshot(account) }
    })
  }

  registerTeamCmek(input: CmekInput) {
    return registerTeamCmek(this.#registry, input)
  }

  evictTeamCmekCache(teamId: string) {
    return evictTeamCmekCache(this.#registry, teamId)
  }

  /** A device that was shut out is never let in again. Whoever has a key of the account may join with a new one. */
  async #comeBack(input: AccountInput) {
    const { manager } = await this.#accounts.of(input)
    const listed = await manager.rpc.listE2eeDevices({ includeRevoked: true })
    const own = listed.find(({ deviceId }) => deviceId === manager.deviceId)
    if (own?.status === 'revoked') await this.#accounts.of(input, own.deviceId)
  }

  async #unlocked(account: E2eeAccountState, epoch: number, passkeyCredentialId?: string): Promise<Unlocked> {
    await recordEnablement(account, passkeyCredentialId)
    return { epoch, snapshot: await takeSnapshot(account) }
  }

  /** One after the other for each account. Every failure becomes a message. */
  async #write<Success extends object>(
    input: AccountInput,
    work: (account: E2eeAccountState) => Promise<Success>,
  ): Promise<Outcome<Success>> {
    const account = await this.#accounts.of(input)
    return account.inTurn(() => work(account)).then((success) => ({ ok: true, ...success }), refusal)
  }
}

/** Gives the account its first epoch and the person their recovery key. */
async function found(account: E2eeAccountState, passkey?: CreatedPasskey): Promise<string> {
  const { manager } = account
  const { accountId } = manager
  const { rawKey32, formatted } = generateRecoveryKey()
  const { credentialId, prfOutput32 } = passkey ?? {}
  const passkeyPrfSlots = credentialId !== undefined && prfOutput32 ? [{ credentialId, prfOutput32 }] : []
  const rememberHere = async () => {
    if (prfOutput32) await webLocalCrypto.initFromPrfOutput(prfOutput32, accountId)
    else if (!webLocalCrypto.hasActiveKey) await webLocalCrypto.initFromSessionSecret(rawKey32, accountId)
    await recordEnablement(account, credentialId)
  }
  try {
    await manager.bootstrapFoundingDevice({ passkeyPrfSlots, recoveryKitSlots: [{ recoveryKey: rawKey32 }] })
    // From here on the person needs the key, whatever else fails.
    await rememberHere().catch((error) => logNonFatalError('page/e2ee', error, 'remember-device'))
    return formatted
  } finally {
    zeroize(rawKey32)
  }
}

function rootKeyOf(epochDirectoryJson: string): Uint8Array {
  try {
    return base64Decode(parseEpochDirectory(epochDirectoryJson).aikPublicKeyB64)
  } catch {
    throw new Error('Malformed EpochDirectory root AIK public key.')
  }
}
