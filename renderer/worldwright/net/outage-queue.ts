import { Schema } from 'effect'
import { listOf, recordOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { inStore, readLocal, writeLocal } from '../files/browser-database.ts'
import { WorldCommand } from '../world/commands.ts'

/** An edit that was made while the server was out of reach. */
const OutageQueueEntry = Schema.Struct({
  /** From 1. */
  seq: Schema.Finite,
  worldId: Schema.String,
  /** The revision of the world when the server was last heard of. */
  baseRev: Schema.Finite,
  queuedAtMs: Schema.Finite,
  command: WorldCommand,
})
export interface OutageQueueEntry extends Schema.Schema.Type<typeof OutageQueueEntry> {}

type Entries = readonly OutageQueueEntry[]

const database = { name: 'vantrel_worldwright_outage_queue_v1', stores: { delta_queues: 'worldId' } }
const decodeEntry = Schema.decodeUnknownOption(OutageQueueEntry)

/** The edits of each world that a server has yet to hear of. They outlive the page. */
export class OfflineDeltaQueueStore {
  /** What was written last, for browsers that keep nothing. */
  readonly #copies = new Map<string, Entries>()
  /** Steps for one world wait for each other, or entries would be lost. */
  readonly #turns = new Map<string, Promise<unknown>>()

  enqueue(worldId: string, baseRev: number, command: WorldCommand, queuedAtMs = Date.now()): Promise<OutageQueueEntry> {
    return this.#inTurn(worldId, async () => {
      const entries = await this.#read(worldId)
      const seq = (entries.at(-1)?.seq ?? 0) + 1
      const entry = { seq, worldId, baseRev: entries[0]?.baseRev ?? baseRev, queuedAtMs, command }
      await this.#write(worldId, [...entries, entry])
      return entry
    })
  }

  /** Oldest first. */
  list(worldId: string): Promise<Entries> {
    return this.#inTurn(worldId, () => this.#read(worldId))
  }

  /** Takes out entries that are settled. Others may have come meanwhile. */
  remove(worldId: string, settled: Entries): Promise<void> {
    const ids = new Set(settled.map(({ command }) => command.commandId))
    return this.#inTurn(worldId, async () => {
      const entries = await this.#read(worldId)
      await this.#write(
        worldId,
        entries.filter(({ command }) => !ids.has(command.commandId)),
      )
    })
  }

  clear(worldId: string): Promise<void> {
    return this.#inTurn(worldId, () => this.#write(worldId, []))
  }

  #inTurn<Result>(worldId: string, step: () => Promise<Result>): Promise<Result> {
    const result = (this.#turns.get(worldId) ?? Promise.resolve()).then(step)
    this.#turns.set(
      worldId,
      result.catch(() => {}),
    )
    return result
  }

  async #read(worldId: string): Promise<Entries> {
    const copy = this.#copies.get(worldId) ?? []
    try {
      const record = await inStore<unknown>(database, 'delta_queues', 'readonly', (queues) => queues.get(worldId))
      return record ? entriesIn(recordOf(record)?.entries) : copy
    } catch (error) {
      report('readRecord', worldId, error)
      const stored = localQueue(worldId)
      return stored ? entriesIn(stored) : copy
    }
  }

  async #write(worldId: string, entries: Entries): Promise<void> {
    this.#copies.set(worldId, entries)
    const isEmpty = entries.length === 0
    try {
      await inStore<unknown>(database, 'delta_queues', 'readwrite', (queues) =>
        isEmpty ? queues.delete(worldId) : queues.put({ worldId, entries }),
      )
    } catch (error) {
      report('writeRecord', worldId, error)
      writeLocal(localKey(worldId), isEmpty ? undefined : entries)
    }
  }
}

const localKey = (worldId: string) => `ww:outage_queue:${worldId}`

function localQueue(worldId: string): unknown {
  try {
    return readLocal(localKey(worldId))
  } catch {
    return [] // half written
  }
}

const entriesIn = (stored: unknown): Entries =>
  listOf(stored, (entry) => {
    const decoded = decodeEntry(entry)
    return decoded._tag === 'Some' ? decoded.value : undefined
  })

const report = (step: string, worldId: string, error: unknown) =>
  console.warn(`[worldwright] OfflineDeltaQueueStore.${step}(${worldId}) fallback: ${messageOf(error)}`)
