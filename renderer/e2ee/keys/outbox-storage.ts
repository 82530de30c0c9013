/** What one device has said, sealed, and the backend hasn't taken yet. */
export interface E2eeOutboxEntry {
  /** Given by the caller; the same operation is stored only once. */
  readonly opId: string
  readonly deviceId: string
  /** Grows with each operation of the device, and stays when it is sealed anew. */
  readonly deviceOpSeq: number
  readonly conversationId: string
  readonly turnId?: string
  readonly compute: string
  readonly keyEpoch: number
  readonly suiteId: number
  readonly aad: string
  readonly ciphertextEnvelopeB64: string
  readonly ciphertextSha256: string
  readonly aadSha256: string
  /** Stands for all of the operation. */
  readonly digest: string
  readonly status: 'pending' | 'syncing' | 'failed'
  readonly attempts: number
  readonly lastError: string | null
  readonly createdAtMs: number
  readonly updatedAtMs: number
}

export interface E2eeOutboxMetadata {
  readonly deviceId: string
  readonly nextDeviceOpSeq: number
  readonly lastAckedDeviceOpSeq: number
  /** The highest one that anything was sealed under. */
  readonly currentKeyEpoch: number
  /** For good. */
  readonly revoked: boolean
}

export interface E2eeOutboxStorage {
  loadMetadata(deviceId: string): Promise<E2eeOutboxMetadata | null>
  saveMetadata(metadata: E2eeOutboxMetadata): Promise<void>
  /** In the order of their numbers. */
  listEntries(deviceId: string): Promise<readonly E2eeOutboxEntry[]>
  putEntry(entry: E2eeOutboxEntry): Promise<void>
  replaceAllEntries(deviceId: string, entries: readonly E2eeOutboxEntry[]): Promise<void>
  deleteEntry(deviceId: string, opId: string): Promise<void>
}

/** Lasts as long as the page. */
export class MemoryE2eeOutboxStorage implements E2eeOutboxStorage {
  readonly #metadata = new Map<string, E2eeOutboxMetadata>()
  readonly #entries = new Map<string, Map<string, E2eeOutboxEntry>>()

  async loadMetadata(deviceId: string): Promise<E2eeOutboxMetadata | null> {
    return this.#metadata.get(deviceId) ?? null
  }

  async saveMetadata(metadata: E2eeOutboxMetadata): Promise<void> {
    this.#metadata.set(metadata.deviceId, metadata)
  }

  async listEntries(deviceId: string): Promise<readonly E2eeOutboxEntry[]> {
    return [...this.#of(deviceId).values()].sort((a, b) => a.deviceOpSeq - b.deviceOpSeq)
  }

  async putEntry(entry: E2eeOutboxEntry): Promise<void> {
    this.#of(entry.deviceId).set(entry.opId, entry)
  }

  async replaceAllEntries(deviceId: string, entries: readonly E2eeOutboxEntry[]): Promise<void> {
    this.#entries.set(deviceId, new Map(entries.map((entry) => [entry.opId, entry])))
  }

  async deleteEntry(deviceId: string, opId: string): Promise<void> {
    this.#of(deviceId).delete(opId)
  }

  #of(deviceId: string) {
    const entries = this.#entries.get(deviceId) ?? new Map<string, E2eeOutboxEntry>()
    this.#entries.set(deviceId, entries)
    return entries
  }
}
