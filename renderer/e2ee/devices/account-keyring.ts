import type { Bytes } from '../bytes.ts'
import type { AccountEpoch, PasskeySlot, Slots } from '../keys/account-epochs.ts'
import { epochHashOf } from '../keys/epoch-directory.ts'
import { openEpochHistoryBox } from '../keys/history-box.ts'
import { decodeRecoveryKey } from '../keys/recovery-key.ts'
import type { ChainAnchor, VerifiedEpoch } from '../keys/verify-epoch-chain.ts'
import type { SigKeyPair } from '../primitives/provider.ts'
import { zeroize } from '../primitives/secret-bytes.ts'

/** The account's keys as this page holds them, in memory only. */
export class AccountKeyring {
  /** Of devices that joined with a passkey or the recovery key, or founded the account; only they can rotate epochs. */
  aik: SigKeyPair | null = null
  /** The key that the account's epochs are verified with. */
  rootAikPublicKey: Bytes | null = null
  /** What unlocked this page. The next epoch must open with it, too. */
  recoveryKey: Bytes | null = null
  passkey: PasskeySlot | null = null

  readonly #accountId: string
  readonly #asks = new Map<number, Bytes>()
  #latest: VerifiedEpoch | null = null

  constructor(accountId: string) {
    this.#accountId = accountId
  }

  /** 0 while the page is locked. */
  get epoch(): number {
    return this.#latest?.record.epoch ?? 0
  }

  get latest(): VerifiedEpoch | null {
    return this.#latest
  }

  get asks(): ReadonlyMap<number, Uint8Array> {
    return this.#asks
  }

  /** What the next epochs must continue. */
  get anchor(): ChainAnchor | undefined {
    if (!this.#latest) return undefined
    const { record, directory, epochHash } = this.#latest
    const { epoch, minWriteEpoch } = record
    return { epoch, epochHash, minWriteEpoch, revokedDeviceIds: directory.revokedDeviceIds }
  }

  /** Goes over to an epoch, and gets the keys of all before it out of its history box. */
  adopt(state: VerifiedEpoch, ask: Uint8Array): void {
    const { epoch, epochHistoryBoxEnc: box } = state.record
    this.#asks.set(epoch, new Uint8Array(ask))
    if (box && epoch > 1) {
      for (const [prior, key] of openEpochHistoryBox(box, ask, this.#accountId, epoch)) {
        if (!this.#asks.has(prior)) this.#asks.set(prior, key)
      }
    }
    this.#latest = state
  }

  /** The same for an epoch that was made here. Wipes the loose copy of its key. */
  adoptMade({ epochRecord: record, directory, ask32 }: AccountEpoch): void {
    this.adopt({ record, directory, epochHash: epochHashOf(record) }, ask32)
    zeroize(ask32)
  }

  rememberRecoveryKey(key: Uint8Array): void {
    const copy = new Uint8Array(key) // before the old one is wiped: they may be the same
    zeroize(this.recoveryKey)
    this.recoveryKey = copy
  }

  rememberPasskey({ credentialId, prfOutput32 }: PasskeySlot): void {
    const copy = new Uint8Array(prfOutput32)
    zeroize(this.passkey?.prfOutput32)
    this.passkey = { credentialId, prfOutput32: copy }
  }

  rememberSlots({ passkeyPrfSlots: [passkey] = [], recoveryKitSlots: [recovery] = [] }: Slots): void {
    if (passkey) this.rememberPasskey(passkey)
    if (!recovery) return
    const { recoveryKey } = recovery
    this.rememberRecoveryKey(typeof recoveryKey === 'string' ? decodeRecoveryKey(recoveryKey) : recoveryKey)
  }

  /** Overwrites every secret. The epoch stays known, but nothing can be read or written until the page is unlocked anew. */
  wipe(): void {
    zeroize(...this.#asks.values(), this.aik?.secretKey, this.recoveryKey, this.passkey?.prfOutput32)
    this.#asks.clear()
    this.aik = null
    this.recoveryKey = null
    this.passkey = null
  }
}
