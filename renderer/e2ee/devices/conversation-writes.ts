/*
 * Seals what this device says under a key of its conversation and epoch, keeps it in an outbox and
 * sends it through the manager's registry. Keys and revocation are looked up in the manager, so an
 * epoch adopted there counts here at once. A flush first brings waiting entries to the keyring's
 * epoch and then sends them; if the registry calls an epoch stale, the manager follows the account
 * and the entry is sealed again. Reading derives its key the same way but doesn't touch the
 * outbox.
 */
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { openVx3e } from '../envelope/open.ts'
import { sealVx3e } from '../envelope/seal.ts'
import { deriveConversationKey } from '../keys/epoch-keys.ts'
import {
  DEVICE_REVOKED,
  defaultOperationAad,
  type E2eeFlushResult,
  E2eeOfflineOutbox,
  type E2eeOperation,
  type ReSeal,
} from '../keys/offline-outbox.ts'
import type { E2eeOutboxEntry, E2eeOutboxStorage } from '../keys/outbox-storage.ts'
import { zeroize } from '../primitives/secret-bytes.ts'
import type { E2eeDeviceManager } from './device-manager.ts'
import { E2eeDeviceError, E2eeKeyError } from './errors.ts'
import type { EncryptedSyncInput } from './registry.ts'

const MOST_EPOCH_RETRIES = 3

/** What a device says in conversations, sealed, and what it can read of them. */
export class E2eeConversationWrites {
  readonly #manager: E2eeDeviceManager
  readonly #outbox: E2eeOfflineOutbox

  constructor(manager: E2eeDeviceManager, storage?: E2eeOutboxStorage) {
    this.#manager = manager
    this.#outbox = new E2eeOfflineOutbox({ deviceId: manager.deviceId, storage, now: manager.now })
  }

  /**
   * Throws before anything is sealed if the device is revoked. On a locked page the keyring holds
   * no asks, so it fails with MISSING_EPOCH_ASK.
   */
  async enqueueConversationOp(operation: E2eeOperation): Promise<E2eeOutboxEntry> {
    const { deviceId, suiteId, keys } = this.#manager
    if (this.#manager.isRevoked()) {
      const message = `Device ${deviceId} is revoked; cannot enqueue E2EE operations`
      throw new E2eeDeviceError({ deviceId, code: DEVICE_REVOKED, reason: DEVICE_REVOKED, message })
    }
    // Read once, so that the key and the epoch noted in the entry belong together.
    const keyEpoch = keys.epoch
    const epochBaseKey32 = this.#keyFor('enqueueConversationOp', operation.conversationId, keyEpoch, {
      reason: 'MISSING_EPOCH_ASK',
      message: `Device ${deviceId} has no active ASK for epoch ${keyEpoch}`,
    })
    try {
      // The await is needed: without it, the finally block would wipe the key while the outbox may
      // still be sealing with it.
      return await this.#outbox.enqueue({ ...operation, epochBaseKey32, keyEpoch, suiteId })
    } finally {
      zeroize(epochBaseKey32)
    }
  }

  /** Sends what waits, sealed anew where the account has come to a new epoch. */
  async flushOutbox({
    buildSyncInput = syncInputOf,
    maxEpochRetries = MOST_EPOCH_RETRIES,
  }: {
    readonly buildSyncInput?: (entry: E2eeOutboxEntry) => EncryptedSyncInput
    readonly maxEpochRetries?: number
  } = {}): Promise<E2eeFlushResult> {
    const manager = this.#manager
    // At epoch 0 there is no key to seal with, so the entries go into the flush as they are.
    const { epoch } = manager.keys
    if (manager.isRevoked()) await this.#outbox.revoke(DEVICE_REVOKED)
    else if (epoch > 0) await this.#outbox.reSealPendingForEpoch(epoch, this.#reSeal)

    const result = await this.#outbox.flush((entry) => manager.rpc.applyEncryptedSync(buildSyncInput(entry)), {
      maxEpochRetries,
      onEpochStale: async (minWriteEpoch, currentEpoch) => {
        // Both bounds must be met: with a minimum of 2 and a current epoch of 3, a device at epoch
        // 1 follows the account to 3.
        const required = Math.max(minWriteEpoch, currentEpoch)
        if (manager.keys.epoch < required) await manager.followAccount(required)
        // Following may end in revocation or short of the epoch, so both are looked up again; null
        // tells the outbox that nothing can be sealed anew.
        return !manager.isRevoked() && manager.keys.epoch >= required ? this.#reSeal : null
      },
    })
    // The registry may know of the revocation before this device does; then the manager has to
    // hear of it from here.
    if (result.deviceRevoked && !manager.isRevoked()) manager.handleDeviceRevoked(result.lastError ?? DEVICE_REVOKED)
    return result
  }

  /** Opens what any device has said in an epoch whose key is known here. */
  decryptConversationEnvelope({
    keyEpoch,
    conversationId,
    ciphertextEnvelopeB64,
    aad,
  }: Pick<E2eeOutboxEntry, 'keyEpoch' | 'conversationId' | 'ciphertextEnvelopeB64' | 'aad'>): string {
    // Takes the envelope's own epoch, not the newest, so older messages stay readable while their
    // asks are in the keyring.
    const epochBaseKey = this.#keyFor('decryptConversationEnvelope', conversationId, keyEpoch, {
      reason: 'MISSING_EPOCH_ASK',
      message: `Device ${this.#manager.deviceId} does not possess ASK for epoch ${keyEpoch}`,
    })
    try {
      const { plaintext } = openVx3e(base64Decode(ciphertextEnvelopeB64), { epochBaseKey, aad })
      return new TextDecoder().decode(plaintext)
    } finally {
      zeroize(epochBaseKey)
    }
  }

  /**
   * An arrow function, because the outbox calls it detached and it still needs this object.
   */
  readonly #reSeal: ReSeal = (entry, targetEpoch) => {
    const { conversationId, keyEpoch, suiteId, opId } = entry
    const missing = (epoch: number) => ({
      reason: 'MISSING_PRIOR_ASK',
      message: `Cannot re-seal outbox op ${opId}: missing prior ASK for epoch ${epoch}`,
    })
    // Collected as they appear, so that a failure halfway, such as a missing key for the target
    // epoch, still wipes the earlier ones.
    const secrets: Uint8Array[] = []
    const keyFor = (epoch: number) => {
      const key = this.#keyFor('reSealOutboxEntry', conversationId, epoch, missing(epoch))
      secrets.push(key)
      return key
    }
    try {
      const sealed = base64Decode(entry.ciphertextEnvelopeB64)
      const { plaintext } = openVx3e(sealed, { epochBaseKey: keyFor(keyEpoch), aad: entry.aad })
      secrets.push(plaintext)
      // The new associated data names the target epoch. It is returned with the envelope, which
      // doesn't open under the old one.
      const aad = defaultOperationAad({ ...entry, keyEpoch: targetEpoch })
      const options = { suiteId, epochId: targetEpoch, epochBaseKey: keyFor(targetEpoch), aad }
      return { ciphertextEnvelopeB64: base64Encode(sealVx3e(plaintext, options)), aad, suiteId }
    } finally {
      zeroize(...secrets)
    }
  }

  #keyFor(operation: string, conversationId: string, epoch: number, missing: { reason: string; message: string }) {
    const ask = this.#manager.keys.asks.get(epoch)
    if (!ask) throw new E2eeKeyError({ operation, ...missing })
    return deriveConversationKey(ask, conversationId, epoch)
  }
}

/** What the backend gets: it stores the sealed text as the person's message. */
function syncInputOf(entry: E2eeOutboxEntry): EncryptedSyncInput {
  const { opId: operation, conversationId: conversation, turnId: turn, compute, createdAtMs: createdMs } = entry
  const { keyEpoch, ciphertextEnvelopeB64: ciphertextEnvelope, deviceId, deviceOpSeq } = entry
  const sealed = { encryptionTier: 'e2ee_pq', keyEpoch, ciphertextEnvelope, deviceId, deviceOpSeq } as const
  const events = [{ kind: 'user_message', ...sealed, createdMs }]
  // A turn that is undefined is left out altogether. The sealed fields stand both at the top and
  // in the event.
  return { operation, conversation, ...(turn !== undefined && { turn }), compute, ...sealed, events }
}
