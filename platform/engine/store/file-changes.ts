import { createHash } from 'node:crypto'
import type { Database } from './database.ts'

/**
 * What files held before the agent changed them and after it. Changes belong to a turn: it has the id of the message that
 * began it. Those that follow each other at once are kept as one.
 */
export interface FileChangeStore {
  /** The session's newest message that asked for something. */
  readonly currentTurn: (sessionID: string) => string | undefined
  /** Notes files right before they are changed. Gives the ids of the changes. */
  readonly begin: (sessionID: string, turnID: string, files: readonly ChangingFile[]) => readonly number[]
  /** Notes what the change has left, if there is still a file. Where it has changed nothing, it is forgotten. */
  readonly end: (changeID: number, after: Uint8Array | undefined) => void
  /** Notes only that a file was changed, so that it is named when the turn is to be taken back. */
  readonly name: (sessionID: string, turnID: string, path: string) => void
  /** Files that the session has deleted and can still bring back. */
  readonly deleted: (sessionID: string) => readonly string[]
  /** Whether a file held this before the turn has changed it. */
  readonly isKept: (turnID: string, data: Uint8Array) => boolean
  /** Changes of the turns from this message on, oldest first. With those of the subagents that worked meanwhile. */
  readonly since: (sessionID: string, messageID: string) => readonly FileChange[]
  readonly forget: (changes: readonly FileChange[]) => void
  /**
   * Tells a fork which files its past has changed. `ids` are the fork's messages by those that they are copies of, and
   * `before` is the first that isn't copied, if there is one.
   */
  readonly copyNames: (sessionID: string, forkID: string, ids: ReadonlyMap<string, string>, before?: string) => void
  readonly content: (hash: string) => Uint8Array | undefined
  /**
   * Forgets what is older than a month, but for what may still be put back. Gives the hashes of all contents that no change
   * needs any more: to delete them at once would hold everything else up.
   */
  readonly forgetOld: () => readonly string[]
  /** Deletes the content, unless a change needs it again. */
  readonly deleteUnused: (hash: string) => void
}

export interface FileContent {
  readonly data: Uint8Array
  readonly mode: number
}

export interface ChangingFile {
  readonly path: string
  /** Undefined when there is no such file yet. */
  readonly before: FileContent | undefined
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
  /** What it has left isn't known: its command still runs, or ended with the program. */
  readonly isOpen?: true
  /** Only that there was a change is known, so it can't be taken back. */
  readonly forgotten?: true
}

interface ChangeRow {
  readonly id: number
  readonly message_id: string
  readonly path: string
  readonly before: string | null
  readonly after: string | null
}

/** Begun by a person. What woke the agent up meanwhile belongs to them. */
const keptTurns = 20
/** In the place of a hash, as long as a change hasn't ended. */
const notYet = ''
const keptMs = 30 * 24 * 60 * 60 * 1000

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
    begin: (sessionID, turnID, files) =>
      write(() => {
        const ids = files.map(({ path, before }) => {
          const { lastInsertRowid } = sql.run`
            INSERT INTO file_change (session_id, message_id, path, before, after, mode)
            VALUES (${sessionID}, ${turnID}, ${path}, ${keep(before?.data)}, ${notYet}, ${before?.mode ?? null})`
          return Number(lastInsertRowid)
        })
        forgetOldTurns(sessionID)
        return ids
      }),
    end(changeID, data) {
      write(() => {
        // It may have been forgotten meanwhile.
        const change = sql.get`SELECT * FROM file_change WHERE id = ${changeID} AND NOT forgotten` as
          | ChangeRow
          | undefined
        if (!change) return
        const last = sql.get`SELECT * FROM file_change WHERE message_id = ${change.message_id} AND path = ${change.path}
          AND id < ${changeID} AND NOT forgotten ORDER BY id DESC LIMIT 1` as ChangeRow | undefined
        const first = last?.after === change.before ? last : change
        const after = keep(data)
        if (first !== change) sql.run`DELETE FROM file_change WHERE id = ${changeID}`
        if (first.before === after) sql.run`DELETE FROM file_change WHERE id = ${first.id}`
        else sql.run`UPDATE file_change SET after = ${after} WHERE id = ${first.id}`
        for (const hash of [first.before, change.before]) if (hash !== null) deleteUnused(hash)
      })
    },
    name,
    // Beside `max`, SQLite gives the values of the row that has it.
    deleted: (sessionID) =>
      sql.all`SELECT path, after, max(id) FROM file_change WHERE session_id = ${sessionID} AND NOT forgotten
        GROUP BY path HAVING after IS NULL`.map(({ path }) => String(path)),
    isKept: (turnID, data) =>
      sql.get`SELECT 1 FROM file_change WHERE message_id = ${turnID} AND before = ${hashOf(data)}` !== undefined,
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
        name(forkID, turnID, path)
      }
    },
    content: (hash) => sql.get`SELECT data FROM blob WHERE hash = ${hash}`?.data as Uint8Array | undefined,
    forgetOld() {
      sql.run`WITH RECURSIVE staged (id, first) AS (
          SELECT id, revert ->> 'messageID' FROM session WHERE revert IS NOT NULL
          UNION SELECT session.id, first FROM session JOIN staged ON parent_id = staged.id)
        UPDATE file_change SET before = NULL, after = NULL, forgotten = 1
        WHERE NOT forgotten AND (SELECT created FROM message WHERE id = message_id) < ${Date.now() - keptMs}
          AND NOT EXISTS (SELECT 1 FROM staged WHERE id = session_id AND first <= message_id)`
      return sql.all`SELECT hash FROM blob WHERE NOT EXISTS (SELECT 1 FROM file_change WHERE before = hash)
        AND NOT EXISTS (SELECT 1 FROM file_change WHERE after = hash)`.map(({ hash }) => String(hash))
    },
    deleteUnused,
  }

  function name(sessionID: string, turnID: string, path: string): void {
    // A turn that was taken back meanwhile is gone.
    sql.run`INSERT INTO file_change (session_id, message_id, path, forgotten)
      SELECT ${sessionID}, id, ${path}, 1 FROM message WHERE id = ${turnID}`
  }

  function deleteUnused(hash: string): void {
    sql.run`DELETE FROM blob WHERE hash = ${hash}
      AND NOT EXISTS (SELECT 1 FROM file_change WHERE before = hash)
      AND NOT EXISTS (SELECT 1 FROM file_change WHERE after = hash)`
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
      ...(row.after === notYet ? { isOpen: true } : row.after !== null && { after: String(row.after) }),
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
