import { createHash } from 'node:crypto'
import type { Database } from './database.ts'

/**
 * What files held before the agent changed them and after it. Changes belong to a turn: it has the id of the message that
 * began it. Those that follow each other at once are kept as one.
 */
export interface FileChangeStore {
  /** The session's newest message that asked for something. */
  readonly currentTurn: (sessionID: string) => string | undefined
  /** Notes a file right before it is changed. Gives the id of the change. */
  readonly begin: (sessionID: string, turnID: string, path: string, before: FileContent | undefined) => number
  /** Notes what the change has left, if there is still a file. */
  readonly end: (changeID: number, after: Uint8Array | undefined) => void
  /** Changes of the turns from this message on, oldest first. With those of the subagents that worked meanwhile. */
  readonly since: (sessionID: string, messageID: string) => readonly FileChange[]
  readonly forget: (changes: readonly FileChange[]) => void
  /**
   * Tells a fork which files its past has changed. `ids` are the fork's messages by those that they are copies of, and
   * `before` is the first that isn't copied, if there is one.
   */
  readonly copyNames: (sessionID: string, forkID: string, ids: ReadonlyMap<string, string>, before?: string) => void
  readonly content: (hash: string) => Uint8Array | undefined
}

export interface FileContent {
  readonly data: Uint8Array
  readonly mode: number
}

export interface FileChange {
  readonly id: number
  readonly messageID: string
  readonly path: string
  /** Hash of the former content; none when there was no file. */
  readonly before?: string
  readonly mode?: number
  /** Hash of what the agent left; none when it deleted the file. */
  readonly after?: string
  /** Only that there was a change is known, so it can't be taken back. */
  readonly forgotten?: true
}

/** Begun by a person. What woke the agent up meanwhile belongs to them. */
const keptTurns = 20

export const hashOf = (data: Uint8Array) => createHash('sha256').update(data).digest('hex')

export function makeFileChangeStore({ sql, write }: Database): FileChangeStore {
  const keep = (data: Uint8Array | undefined): string | null => {
    if (!data) return null
    const hash = hashOf(data)
    sql.run`INSERT INTO blob VALUES (${hash}, ${data}) ON CONFLICT DO NOTHING`
    return hash
  }

  return {
    currentTurn: (sessionID) =>
      sql.get`SELECT id FROM message WHERE session_id = ${sessionID} AND type IN ('user', 'synthetic')
        ORDER BY seq DESC LIMIT 1`?.id as string | undefined,
    begin: (sessionID, turnID, path, before) =>
      write(() => {
        const hash = keep(before?.data)
        const last = sql.get`SELECT id, after FROM file_change
          WHERE message_id = ${turnID} AND path = ${path} AND NOT forgotten ORDER BY id DESC LIMIT 1`
        if (last && last.after === hash) return Number(last.id)
        // Until the change is done the file holds what it held before.
        const { lastInsertRowid } = sql.run`
          INSERT INTO file_change (session_id, message_id, path, before, after, mode)
          VALUES (${sessionID}, ${turnID}, ${path}, ${hash}, ${hash}, ${before?.mode ?? null})`
        forgetOldTurns(sessionID)
        return Number(lastInsertRowid)
      }),
    end(changeID, after) {
      write(() => {
        const replaced = sql.get`SELECT after FROM file_change WHERE id = ${changeID}`?.after ?? null
        sql.run`UPDATE file_change SET after = ${keep(after)} WHERE id = ${changeID}`
        sql.run`DELETE FROM blob WHERE hash = ${replaced}
          AND NOT EXISTS (SELECT 1 FROM file_change WHERE before = hash)
          AND NOT EXISTS (SELECT 1 FROM file_change WHERE after = hash)`
      })
    },
    since,
    forget(changes) {
      write(() => {
        for (const { id } of changes) sql.run`DELETE FROM file_change WHERE id = ${id}`
      })
    },
    copyNames(sessionID, forkID, ids, before) {
      const [first] = ids.keys()
      if (first === undefined) return
      const messages = [...ids]
      const noted = new Set<string>()
      for (const { messageID, path } of since(sessionID, first)) {
        // Ids sort by time.
        if (before !== undefined && messageID >= before) continue
        // What a subagent did belongs to the message that was the last one then.
        const turnID = ids.get(messageID) ?? messages.findLast(([original]) => original < messageID)?.[1]
        if (turnID === undefined || noted.has(turnID + path)) continue
        noted.add(turnID + path)
        sql.run`INSERT INTO file_change (session_id, message_id, path, forgotten)
          VALUES (${forkID}, ${turnID}, ${path}, 1)`
      }
    },
    content: (hash) => sql.get`SELECT data FROM blob WHERE hash = ${hash}`?.data as Uint8Array | undefined,
  }

  function since(sessionID: string, messageID: string): readonly FileChange[] {
    const rows = sql.all`
      WITH RECURSIVE subagent (id) AS (
        SELECT id FROM session WHERE parent_id = ${sessionID}
        UNION SELECT session.id FROM session JOIN subagent ON parent_id = subagent.id)
      SELECT file_change.id, message_id, path, before, mode, after, forgotten
      FROM file_change JOIN message ON message.id = message_id
      WHERE message.session_id = ${sessionID} AND seq >= (SELECT seq FROM message WHERE id = ${messageID})
        OR message.session_id IN subagent AND message.id > ${messageID}
      ORDER BY file_change.id`
    return rows.map((row) => ({
      id: Number(row.id),
      messageID: String(row.message_id),
      path: String(row.path),
      ...(row.before !== null && { before: String(row.before), mode: Number(row.mode) }),
      ...(row.after !== null && { after: String(row.after) }),
      ...(row.forgotten === 1 && { forgotten: true }),
    }))
  }

  function forgetOldTurns(sessionID: string): void {
    const { changes } = sql.run`UPDATE file_change SET before = NULL, after = NULL, forgotten = 1
      WHERE NOT forgotten AND session_id = ${sessionID} AND message_id IN (
      SELECT id FROM message WHERE session_id = ${sessionID} AND seq < (
        SELECT seq FROM message WHERE session_id = ${sessionID} AND type = 'user'
        ORDER BY seq DESC LIMIT 1 OFFSET ${keptTurns - 1}))`
    if (!changes) return
    sql.run`DELETE FROM blob WHERE hash NOT IN (
      SELECT before FROM file_change WHERE before IS NOT NULL
      UNION SELECT after FROM file_change WHERE after IS NOT NULL)`
  }
}
