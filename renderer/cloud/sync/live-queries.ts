import type { JsonRecord } from '#shared/json/fields.ts'
import type { ConvexAccess } from '../convex-browser-client.ts'
import type { RealtimeClient } from '../realtime-client.ts'
import type { AppConvexSyncService } from './app-convex-sync.ts'

/** How often everything is asked for while no connection tells of changes. */
const POLL_MS = 5000

export interface LiveQuery {
  /** The backend's function, `group:name`. */
  readonly path: string
  readonly args: JsonRecord
  /** Gets the value and every change of it from the connection. */
  hear(value: unknown): void
  /** Reads the value without the connection. */
  ask(): Promise<void>
}

/** Keeps values of the cloud current: over the connection, and while there is none by asking again and again. */
export class LiveQueries {
  readonly #access: ConvexAccess
  readonly #sync: AppConvexSyncService
  /** Each with the function that ends it on the connection. */
  readonly #queries = new Map<LiveQuery, (() => void) | undefined>()
  #client: RealtimeClient | null = null
  #isClosed = false
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(access: ConvexAccess, sync: AppConvexSyncService) {
    this.#access = access
    this.#sync = sync
    void this.#connect()
    this.#pollLater()
  }

  /** Call the result to end it. */
  follow(query: LiveQuery): () => void {
    this.#queries.set(query, this.#listen(query))
    return () => {
      this.#queries.get(query)?.()
      this.#queries.delete(query)
    }
  }

  /** Follows a value that can be read as it is. */
  followValue(path: string, args: JsonRecord, hear: (value: unknown) => void): () => void {
    let changes = 0
    return this.follow({
      path,
      args,
      hear(value) {
        changes++
        hear(value)
      },
      ask: async () => {
        const before = changes
        const value = await this.#sync.query(path, args)
        // What the connection told meanwhile is newer.
        if (value !== null && before === changes) hear(value)
      },
    })
  }

  async refresh(): Promise<void> {
    await Promise.all([this.#connect(), ...[...this.#queries.keys()].map((query) => query.ask())])
  }

  close(): void {
    this.#isClosed = true
    clearTimeout(this.#timer)
    for (const end of this.#queries.values()) end?.()
    this.#queries.clear()
  }

  #listen({ path, args, hear }: LiveQuery) {
    return this.#client?.follow(path, args, hear)
  }

  /** Also takes up a new connection where the old one was given up. */
  async #connect() {
    const answer = await this.#access.getClient()
    if (this.#isClosed || !answer || answer.client === this.#client) return
    this.#client = answer.client
    for (const query of this.#queries.keys()) this.#queries.set(query, this.#listen(query))
  }

  #pollLater() {
    this.#timer = setTimeout(async () => {
      if (!this.#client?.isConnected) await this.refresh()
      if (!this.#isClosed) this.#pollLater()
    }, POLL_MS)
  }
}
