import { createHash } from 'node:crypto'
import type { Database } from './database.ts'

/** What files held before the agent changed them, for each turn: it has the id of the message that began it. */
export interface FileChangeStore {
  /** The session's newest message that asked for something. */
  readonly currentTurn: (sessionID: string) => string | undefined
  readonly has: (turnID: string, path: string) => boolean
  /** Notes a file right before its first change in a turn. */
  readonly add: (sessionID: string, turnID: string, path: string, before: FileContent | undefined) => void
  readonly setAfter: (turnID: string, path: string, hash: string | undefined) => void
  /** Changes of the turns from this message on, oldest first. */
  readonly since: (sessionID: string, messageID: string) => readonly FileChange[]
  readonly content: (hash: string) => Uint8Array
}

export interface FileContent {
  readonly data: Uint8Array
  readonly mode: number
}

export interface FileChange {
  readonly path: string
  /** Hash of the former content; none when there was no file. */
  readonly before?: string
  readonly mode?: number
  /** Hash of what the agent wrote last in this turn; none when it deleted the file. */
  readonly after?: string
}

const keptTurns = 20

export const hashOf = (data: Uint8Array) => createHash('sha256').update(data).digest('hex')

export function makeFileChangeStore({ sql, write }: Database): FileChangeStore {
  return {
    currentTurn: (sessionID) =>
      sql.get`SELECT id FROM message WHERE session_id = ${sessionID} AND type IN ('user', 'synthetic')
        ORDER BY seq DESC LIMIT 1`?.id as string | undefined,
    has: (turnID, path) =>
      sql.get`SELECT 1 FROM file_change WHERE message_id = ${turnID} AND path = ${path}` !== undefined,
    add(sessionID, turnID, path, before) {
      const hash = before ? hashOf(before.data) : null
      write(() => {
        if (before) sql.run`INSERT INTO blob VALUES (${hash}, ${before.data}) ON CONFLICT DO NOTHING`
        // Until the change is done the file holds what it held before.
        sql.run`INSERT INTO file_change VALUES
          (${sessionID}, ${turnID}, ${path}, ${hash}, ${hash}, ${before?.mode ?? null}) ON CONFLICT DO NOTHING`
        forgetOldTurns(sessionID)
      })
    },
    setAfter: (turnID, path, hash) =>
      void sql.run`UPDATE file_change SET after = ${hash ?? null} WHERE message_id = ${turnID} AND path = ${path}`,
    since: (sessionID, messageID) =>
      sql.all`SELECT path, before, mode, after FROM file_change JOIN message ON message.id = message_id
        WHERE file_change.session_id = ${sessionID} AND seq >= (SELECT seq FROM message WHERE id = ${messageID})
        ORDER BY seq`.map((row) => ({
        path: String(row.path),
        ...(row.before !== null && { before: String(row.before), mode: Number(row.mode) }),
        ...(row.after !== null && { after: String(row.after) }),
      })),
    content: (hash) => sql.get`SELECT data FROM blob WHERE hash = ${hash}`?.data as Uint8Array,
  }

  function forgetOldTurns(sessionID: string): void {
    const { changes } = sql.run`DELETE FROM file_change WHERE session_id = ${sessionID} AND message_id NOT IN (
      SELECT id FROM message WHERE session_id = ${sessionID} AND type IN ('user', 'synthetic')
      ORDER BY seq DESC LIMIT ${keptTurns})`
    if (changes) sql.run`DELETE FROM blob WHERE hash NOT IN (SELECT before FROM file_change WHERE before IS NOT NULL)`
  }
}
