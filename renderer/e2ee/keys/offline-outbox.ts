/*
 * Seals a device's operations as they come, numbers and stores them, and sends them one at a time.
 * A flush takes the first stored entry and, by the backend's answer, deletes it, has older entries
 * sealed anew, marks it failed or revokes the device. Entries and metadata live in the storage and
 * are read afresh at each step. Changes that read and then write share one queue and whole flushes
 * have another, so an operation can be enqueued while a flush waits for the backend.
 */
import { sha256Hex } from '#shared/crypto/sha256.ts'
import { base64Encode } from '#shared/text/base64.ts'
import { utf8Bytes } from '#shared/text/bytes.ts'
import { DEFAULT_SUITE } from '../envelope/common.ts'
import { sealVx3e } from '../envelope/seal.ts'
import { oneByOne } from './one-by-one.ts'
import {
  type E2eeOutboxEntry,
  type E2eeOutboxMetadata,
  type E2eeOutboxStorage,
  MemoryE2eeOutboxStorage,
} from './outbox-storage.ts'

/**
 * Counts sealings within one flush, not sends: with 2, the third stale answer ends it.
 */
const MOST_EPOCH_RETRIES = 2
/**
 * Stands as the error when the backend gives no reason, and for a flush that finds the device
 * already revoked.
 */
export const DEVICE_REVOKED = 'DEVICE_REVOKED'

export type E2eeSendResult =
  | { readonly kind: 'ok' /** It had come before. */; readonly replayed: boolean }
  | { readonly kind: 'device_revoked'; readonly reason?: string }
  | { readonly kind: 'epoch_stale'; readonly minWriteEpoch: number; readonly currentEpoch: number }
  | { readonly kind: 'retryable_error'; readonly message: string }

export interface E2eeFlushResult {
  readonly flushed: number
  /** So many of them had come before. */
  readonly replayed: number
  /**
   * Read from the storage at the end, so it includes what was enqueued during the flush.
   */
  readonly remaining: number
  /**
   * Set only when a stale answer ended the flush. One that was settled by sealing anew leaves it
   * null.
   */
  readonly epochStale: { readonly minWriteEpoch: number; readonly currentEpoch: number } | null
  readonly deviceRevoked: boolean
  readonly lastError: string | null
}

/**
 * Without `aad`, the entry gets the default text for its new epoch, so the envelope must have been
 * sealed with exactly that. Without `suiteId`, the entry keeps its own.
 */
export interface ReSealed {
  readonly ciphertextEnvelopeB64: string
  readonly aad?: string
  readonly suiteId?: number
}
/**
 * The outbox stores neither keys nor plaintext, so the caller has to make the new envelope.
 */
export type ReSeal = (entry: E2eeOutboxEntry, targetEpoch: number) => ReSealed | Promise<ReSealed>

export interface E2eeOperation {
  /**
   * While an entry with this id is stored, enqueuing the id again gives back that entry, even if
   * the text is another.
   */
  readonly opId: string
  readonly conversationId: string
  readonly turnId?: string
  readonly compute?: string
  readonly plaintext: string | Uint8Array
  readonly aad?: string
}

type Send = (entry: E2eeOutboxEntry) => Promise<E2eeSendResult>

interface FlushOptions {
  readonly maxEpochRetries?: number
  /**
   * Null means that nothing can be sealed anew, and the flush ends as stale.
   */
  readonly onEpochStale?: (minWriteEpoch: number, currentEpoch: number) => Promise<ReSeal | null>
}

interface SealedOperation extends E2eeOperation {
  readonly epochBaseKey32: Uint8Array
  /**
   * When left out, the latest epoch in the metadata. `epochBaseKey32` has to be the key of that
   * same epoch.
   */
  readonly keyEpoch?: number
  readonly suiteId?: number
}

/** One device's sealed writes, until the backend has taken them, one after the other. */
export class E2eeOfflineOutbox {
  readonly #deviceId: string
  readonly #storage: E2eeOutboxStorage
  readonly #now: () => number
  /** An operation may not get the number of another, nor one that is sealed anew hide one that has just come. */
  readonly #change = oneByOne()
  /**
   * Needs a queue of its own: a flush waits for `#change` while it runs, and with a single queue
   * it would wait for itself forever.
   */
  readonly #flush = oneByOne()

  constructor({
    deviceId,
    storage = new MemoryE2eeOutboxStorage(),
    now = Date.now,
  }: {
    deviceId: string
    storage?: E2eeOutboxStorage
    now?: () => number
  }) {
    this.#deviceId = deviceId
    this.#storage = storage
    this.#now = now
  }

  async getMetadata(): Promise<E2eeOutboxMetadata> {
    const known = await this.#storage.loadMetadata(this.#deviceId)
    // Nothing is stored before the first use. The starting state is saved at once: next number 1,
    // none acknowledged, epoch 1.
    if (known) return known
    const first = { nextDeviceOpSeq: 1, lastAckedDeviceOpSeq: 0, currentKeyEpoch: 1, revoked: false }
    const metadata = { deviceId: this.#deviceId, ...first }
    await this.#storage.saveMetadata(metadata)
    return metadata
  }

  listPending(): Promise<readonly E2eeOutboxEntry[]> {
    return this.#storage.listEntries(this.#deviceId)
  }

  /** Seals an operation at once, with the conversation's key of the epoch. */
  enqueue(operation: SealedOperation): Promise<E2eeOutboxEntry> {
    return this.#change(() => this.#enqueue(operation))
  }

  async #enqueue({ plaintext, epochBaseKey32, ...operation }: SealedOperation): Promise<E2eeOutboxEntry> {
    const metadata = await this.getMetadata()
    const deviceId = this.#deviceId
    if (metadata.revoked) throw new Error(`Device ${deviceId} is revoked; cannot enqueue offline ops`)
    // Comes before the sealing, so a repeated call uses up no number. Only stored entries count:
    // after an acknowledgement the id is new again.
    const known = (await this.listPending()).find(({ opId }) => opId === operation.opId)
    if (known) return known

    const { opId, conversationId, turnId, compute = 'local', suiteId = DEFAULT_SUITE } = operation
    const keyEpoch = operation.keyEpoch ?? metadata.currentKeyEpoch
    // Needed before the sealing, since the default associated data contains it.
    const deviceOpSeq = metadata.nextDeviceOpSeq
    const place = { opId, deviceId, deviceOpSeq, conversationId, turnId, compute, keyEpoch, suiteId }
    const aad = operation.aad ?? defaultOperationAad(place)
    const text = typeof plaintext === 'string' ? utf8Bytes(plaintext) : plaintext
    const sealed = sealVx3e(text, { suiteId, epochId: keyEpoch, epochBaseKey: epochBaseKey32, aad })
    const now = this.#now()
    const entry: E2eeOutboxEntry = {
      ...withDigests({ ...place, aad, ciphertextEnvelopeB64: base64Encode(sealed) }),
      status: 'pending',
      attempts: 0,
      lastError: null,
      createdAtMs: now,
      updatedAtMs: now,
    }
    await this.#storage.putEntry(entry)
    // The known epoch only rises here: with 3 known, an operation for 2 leaves it at 3 and one for
    // 4 makes it 4.
    await this.#storage.saveMetadata({
      ...metadata,
      nextDeviceOpSeq: deviceOpSeq + 1,
      currentKeyEpoch: Math.max(metadata.currentKeyEpoch, keyEpoch),
    })
    return entry
  }

  /** Seals what stands under older epochs anew. Changes nothing unless all of it can be. */
  reSealPendingForEpoch(targetEpoch: number, reSeal: ReSeal): Promise<readonly E2eeOutboxEntry[]> {
    return this.#change(() => this.#reSealPending(targetEpoch, reSeal))
  }

  async #reSealPending(targetEpoch: number, reSeal: ReSeal): Promise<readonly E2eeOutboxEntry[]> {
    if (!Number.isInteger(targetEpoch) || targetEpoch < 1) {
      throw new RangeError(`Invalid target epoch for re-seal: ${targetEpoch}`)
    }
    // The new list is gathered in the order of the old one and written in one call after the loop,
    // so a `reSeal` that throws halfway leaves the storage untouched.
    const entries: E2eeOutboxEntry[] = []
    for (const entry of await this.listPending()) {
      // For target 3, an entry of epoch 2 is sealed anew and one of epoch 4 stays as it is.
      entries.push(entry.keyEpoch >= targetEpoch ? entry : await this.#reSealed(entry, targetEpoch, reSeal))
    }
    await this.#storage.replaceAllEntries(this.#deviceId, entries)
    const metadata = await this.getMetadata()
    // Operations that come later without a `keyEpoch` are then made for the new epoch.
    if (metadata.currentKeyEpoch < targetEpoch) {
      await this.#storage.saveMetadata({ ...metadata, currentKeyEpoch: targetEpoch })
    }
    return entries
  }

  async #reSealed(entry: E2eeOutboxEntry, keyEpoch: number, reSeal: ReSeal): Promise<E2eeOutboxEntry> {
    const { ciphertextEnvelopeB64, suiteId = entry.suiteId, aad } = await reSeal(entry, keyEpoch)
    // The id and the number stay, so the operation is still the same one to the backend. The new
    // epoch is already in here when the default associated data is built from it.
    const place = { ...entry, keyEpoch, suiteId }
    // Replaces the three hashes that were copied from the old entry and no longer fit.
    const sealed = withDigests({ ...place, aad: aad ?? defaultOperationAad(place), ciphertextEnvelopeB64 })
    // `attempts` isn't reset, so the count goes on.
    return { ...sealed, status: 'pending', lastError: null, updatedAtMs: this.#now() }
  }

  /**
   * Sends entry after entry until none is left or one isn't taken. `onEpochStale` gives what seals them anew when the
   * account has come to a new epoch.
   */
  flush(send: Send, options: FlushOptions = {}): Promise<E2eeFlushResult> {
    return this.#flush(() => this.#sendAll(send, options))
  }

  async #sendAll(
    send: Send,
    { maxEpochRetries = MOST_EPOCH_RETRIES, onEpochStale }: FlushOptions,
  ): Promise<E2eeFlushResult> {
    let [flushed, replayed, epochRetries] = [0, 0, 0]
    // Reads the counters at the moment it is called. `end` is spread last and overrides the
    // defaults.
    const ended = async (end: Partial<E2eeFlushResult> = {}): Promise<E2eeFlushResult> => {
      const remaining = (await this.listPending()).length
      return { flushed, replayed, remaining, epochStale: null, deviceRevoked: false, lastError: null, ...end }
    }
    if ((await this.getMetadata()).revoked) return ended({ deviceRevoked: true, lastError: DEVICE_REVOKED })

    for (;;) {
      // Listed again in each round, because entries can be added or sealed anew while one is sent.
      // The storage's order is the order of sending.
      const [first] = await this.listPending()
      if (!first) return ended()
      // Stored before the sending. If `send` throws, the entry stays as `syncing`, and the next
      // flush can still take it, since the choice above doesn't look at the status.
      const entry = await this.#put({ ...first, status: 'syncing', attempts: first.attempts + 1 })
      const result = await send(entry)
      switch (result.kind) {
        case 'ok':
          // Reads the metadata and writes it back, so it has to take its turn: an operation
          // enqueued in between would have its step of the counter undone.
          await this.#change(() => this.#acknowledge(entry))
          flushed++
          if (result.replayed) replayed++
          break
        case 'device_revoked': {
          const lastError = result.reason ?? DEVICE_REVOKED
          await this.revoke(lastError)
          return ended({ deviceRevoked: true, lastError })
        }
        case 'epoch_stale': {
          const { minWriteEpoch, currentEpoch } = result
          const lastError = `EPOCH_STALE:${minWriteEpoch}`
          // Back to `pending` first, so that it isn't left as `syncing` when the callback throws
          // or has nothing to give.
          await this.#put({ ...entry, status: 'pending', lastError })
          const mayRetry = epochRetries < maxEpochRetries
          // No retry left, no callback and a null answer all end the flush in the same way.
          const reSeal = mayRetry ? await onEpochStale?.(minWriteEpoch, currentEpoch) : undefined
          if (!reSeal) return ended({ epochStale: { minWriteEpoch, currentEpoch }, lastError })
          epochRetries++
          // Aims at the current epoch, not the lowest one allowed: with 2 allowed and 3 current,
          // entries of epoch 2 are sealed anew as well. The next round then starts with the first
          // entry again.
          await this.reSealPendingForEpoch(currentEpoch, reSeal)
          break
        }
        case 'retryable_error':
          await this.#put({ ...entry, status: 'failed', lastError: result.message })
          return ended({ lastError: result.message })
      }
    }
  }

  /** The device has lost its place in the account: nothing is taken or sent any more. */
  revoke(reason: string): Promise<void> {
    return this.#change(async () => {
      const [first] = await this.listPending()
      // Only the first entry gets the reason. The others keep their status, and none is deleted.
      if (first) await this.#put({ ...first, status: 'failed', lastError: reason })
      // Read within the same turn, so the number counter written back is the latest.
      await this.#storage.saveMetadata({ ...(await this.getMetadata()), revoked: true })
    })
  }

  async #put(entry: E2eeOutboxEntry): Promise<E2eeOutboxEntry> {
    const changed = { ...entry, updatedAtMs: this.#now() }
    await this.#storage.putEntry(changed)
    return changed
  }

  async #acknowledge({ opId, deviceOpSeq }: E2eeOutboxEntry) {
    await this.#storage.deleteEntry(this.#deviceId, opId)
    const metadata = await this.getMetadata()
    // Doesn't go back: with 3 acknowledged, a late 2 leaves it at 3.
    const lastAckedDeviceOpSeq = Math.max(metadata.lastAckedDeviceOpSeq, deviceOpSeq)
    await this.#storage.saveMetadata({ ...metadata, lastAckedDeviceOpSeq })
  }
}

/**
 * Conversation `c` without a turn, in epoch 1, from device `dev` with number 1, gives `c::1:dev:1`
 * below. The empty part keeps the others in their places.
 */
type Place = Pick<E2eeOutboxEntry, 'conversationId' | 'turnId' | 'keyEpoch' | 'deviceId' | 'deviceOpSeq'>

/** Binds a sealed text to its place, unless the caller has other associated data. */
export const defaultOperationAad = ({ conversationId, turnId, keyEpoch, deviceId, deviceOpSeq }: Place): string =>
  [conversationId, turnId ?? '', keyEpoch, deviceId, deviceOpSeq].join(':')

/**
 * Has to run again whenever the envelope, the associated data or the epoch changes, since the
 * digest covers them all.
 */
function withDigests<Entry extends Omit<E2eeOutboxEntry, 'ciphertextSha256' | 'aadSha256' | 'digest' | Progress>>(
  entry: Entry,
) {
  // Hashes the base64 text as it stands, not the bytes that it encodes.
  const ciphertextSha256 = sha256Hex(entry.ciphertextEnvelopeB64)
  const aadSha256 = sha256Hex(entry.aad)
  const { opId, conversationId, turnId, keyEpoch, compute, deviceId, deviceOpSeq } = entry
  // The fields are hashed in the order written here, so moving one changes each digest. A missing
  // turn is null because `JSON.stringify` would drop an undefined field.
  const digest = sha256Hex(
    JSON.stringify({
      schema: 'sync-digest.v2',
      operation: opId,
      conversation: conversationId,
      turn: turnId ?? null,
      keyEpoch,
      ciphertextSha256,
      aadSha256,
      compute,
      deviceId,
      deviceOpSeq,
    }),
  )
  return { ...entry, ciphertextSha256, aadSha256, digest }
}
/**
 * What changes while an entry waits. None of it is in the digest, so another attempt leaves that
 * the same.
 */
type Progress = 'status' | 'attempts' | 'lastError' | 'createdAtMs' | 'updatedAtMs'
