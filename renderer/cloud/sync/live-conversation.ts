import { listOf, numberOf, recordOf } from '#shared/json/fields.ts'
import type { AppConvexSyncService } from './app-convex-sync.ts'
import { CONVERSATION_LIST } from './conversation-summaries.ts'
import type { LiveQueries } from './live-queries.ts'
import type { SyncedConversationSnapshot } from './synced-conversation.ts'

/** The connection doesn't tell of changes in conversations with more events. */
const LONGEST_LIVE_SEQ = 4096

type Read = () => Promise<SyncedConversationSnapshot | null>

/** Keeps one conversation current. What was said here and the cloud doesn't have yet stands in what it tells. */
export class LiveConversation {
  readonly #sync: AppConvexSyncService
  readonly #id: string
  readonly #hear: (snapshot: SyncedConversationSnapshot) => void
  readonly #ends: readonly (() => void)[]
  #shown: SyncedConversationSnapshot | null = null
  /** The newest request; those before it that haven't begun are dropped. */
  #next: Read | null = null
  #isReading = false
  #isClosed = false

  constructor(
    queries: LiveQueries,
    sync: AppConvexSyncService,
    id: string,
    hear: (snapshot: SyncedConversationSnapshot) => void,
  ) {
    this.#sync = sync
    this.#id = id
    this.#hear = hear
    const load = () => this.#bring(() => sync.askForConversation(id))
    const lastSeq = () => this.#shown?.lastEventSeq ?? 0
    this.#ends = [
      queries.follow({
        path: 'snapshots:getSessionSnapshot',
        args: { conversationId: id },
        hear: (told) => recordOf(told) && this.#bring(() => sync.completeSnapshot(id, told)),
        ask: async () => {
          // A long conversation takes a while to load, and people come back to a window all the time.
          const mayBeCurrent = lastSeq() > 0 && !this.#shown?.remoteStreaming
          if (!mayBeCurrent || (await sync.hasEventsAfter(id, lastSeq()))) await load()
        },
      }),
      queries.follow({
        path: 'conversations:list',
        args: CONVERSATION_LIST,
        hear: (rows) => {
          const seq = lastEventSeqIn(rows, id)
          if (seq >= LONGEST_LIVE_SEQ && seq > lastSeq()) void load()
        },
        ask: async () => {},
      }),
    ]
  }

  close(): void {
    this.#isClosed = true
    for (const end of this.#ends) end()
  }

  async #bring(read: Read) {
    this.#next = read
    if (this.#isReading) return
    this.#isReading = true
    await this.#sync.whenKnown()
    while (this.#next && !this.#isClosed) {
      const now: Read = this.#next
      this.#next = null
      const snapshot = await now()
      if (snapshot) this.#show(snapshot)
    }
    this.#isReading = false
  }

  #show(snapshot: SyncedConversationSnapshot) {
    const { lastEventSeq } = snapshot
    const isOld = lastEventSeq > 0 && lastEventSeq < this.#sync.getMinCommittedSeq(this.#id)
    if (isOld || this.#isClosed) return
    this.#shown = snapshot
    this.#hear(snapshot)
  }
}

function lastEventSeqIn(rows: unknown, id: string): number {
  const row = listOf(rows, recordOf).find(({ externalId }) => externalId === id)
  return numberOf(row?.lastEventSeq) ?? 0
}
