import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import type { Op } from '../contract/engine.ts'
import type { StoredMessage } from '../parts.ts'
import { longMessagesEnd } from './damaged-database.ts'
import { type Database, storePromise } from './database.ts'
import { jsonInPieces, textLength } from './json-in-pieces.ts'

/** In characters. To write a longer row, or to read it several times a turn, would hold everything else up. */
const longLength = 100_000
const keptMessages = 8

/**
 * What a person pastes or attaches may have many megabytes. Such messages lie in files beside the database, whose rows only
 * name them, and the last ones stay in memory. Nobody may change a message that was stored.
 */
export interface LongMessages {
  /** Gives a long message its file, before it is stored. */
  readonly prepare: (message: StoredMessage) => Op<void>
  /** What stands in the message's row. */
  readonly write: (message: StoredMessage) => string
  readonly read: (row: string) => StoredMessage
  /** Those in memory by their ids, as they are at this moment. */
  readonly known: () => ReadonlyMap<string, StoredMessage>
}

/** In the row of a message that has a file. */
interface Elsewhere extends Pick<StoredMessage, 'id' | 'type' | 'time'> {
  readonly isInFile: true
}

export function makeLongMessages({ sql }: Database, databasePath: string): LongMessages {
  const folder = databasePath + longMessagesEnd
  const kept = new Map<string, StoredMessage>()
  const rows = new WeakMap<StoredMessage, string>()

  // Those whose message was deleted, or never came into its session.
  for (const id of existsSync(folder) ? readdirSync(folder) : []) {
    const isThere = sql.get`SELECT 1 FROM message WHERE id = ${id} UNION SELECT 1 FROM inbox WHERE id = ${id}`
    if (!isThere) void rm(join(folder, id), { force: true }).catch(() => {}) // the next start does it
  }

  const keep = (message: StoredMessage, row: string) => {
    rows.set(message, row)
    kept.delete(message.id)
    kept.set(message.id, message)
    if (kept.size > keptMessages) kept.delete(kept.keys().next().value!)
    return message
  }

  const readFile = ({ id, type, time }: Elsewhere): StoredMessage => {
    try {
      return JSON.parse(readFileSync(join(folder, id), 'utf8'))
    } catch {
      const text = '[This message was long, and its file is lost.]'
      return { id, type, time, text } as StoredMessage
    }
  }

  return {
    known: () => new Map(kept),
    prepare(message) {
      if (databasePath === ':memory:' || textLength(message) <= longLength) return Effect.void
      const { id, time, type } = message
      const row: Elsewhere = { id, type, time, isInFile: true }
      return storePromise(async () => {
        await mkdir(folder, { recursive: true, mode: 0o700 })
        // A prompt that was added to is written again, and the first one may be needed after a crash.
        const unfinished = join(folder, `${id}.new`)
        await writeFile(unfinished, jsonInPieces(message), { mode: 0o600, flush: true })
        await rename(unfinished, join(folder, id))
        keep(message, JSON.stringify(row))
      })
    },
    write(message) {
      // A prompt may get another text on its way from the inbox into the transcript.
      if (kept.get(message.id) !== message) kept.delete(message.id)
      return rows.get(message) ?? JSON.stringify(message)
    },
    read(row) {
      const message = JSON.parse(row) as StoredMessage | Elsewhere
      if ('isInFile' in message) return keep(readFile(message), row)
      // Answers are stored again while they grow.
      return row.length > longLength && message.type !== 'assistant' ? keep(message, row) : message
    },
  }
}
