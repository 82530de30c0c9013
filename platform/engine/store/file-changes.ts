import { createHash } from 'node:crypto'
import type { FileContent } from '../contract/plugin.ts'
import type { Database } from './database.ts'

/**
 * What files held before the agent changed them and after it. Changes belong to a turn: it has the id of the message that
 * began it. Those that follow each other at once are kept as one.
 */
export interface FileChangeStore {
  /** The session's newest message that asked for something, or the newest one before a message. */
  readonly currentTurn: (sessionID: string, before?: string) => string | undefined
  /** Notes a file right before it is changed. Gives the id of the change, unless its turn was taken back meanwhile. */
  readonly begin: (turn: Turn, path: string, before?: Held, sure?: SureChange) => number | undefined
  /**
   * Notes what the change has left, if there is still a file: all of it, or only its hash. Where it has changed nothing, it
   * is forgotten.
   */
  readonly end: (changeID: number | undefined, after: Held | undefined) => void
  /** Notes a change that others may have made. Without `change`, nobody can take it back, and the file is only named. */
  readonly leave: (turn: Turn, path: string, change?: UnclearChange) => void
  /** Notes what an unclear change has left by now, unless there is a later one of the file. */
  readonly goOn: (change: FileChange, after: string | undefined) => void
  /** The turn's changes of a file, oldest first. */
  readonly ofFile: (turnID: string, path: string) => readonly FileChange[]
  /** The highest id that was given. */
  readonly newest: () => number
  /** Until it is released, changes from before this moment and from after it are kept apart. */
  readonly now: () => Moment
  readonly release: (moment: Moment) => void
  /** What anybody has noted or ended since, oldest first. */
  readonly notedSince: (moment: Moment) => readonly FileChange[]
  /** Whether a file held this before the turn has changed it. */
  readonly isKept: (turnID: string, data: Uint8Array) => boolean
  /**
   * Changes of the turns from this message on, or up to another, oldest first. With those of the subagents that worked
   * meanwhile.
   */
  readonly ofTurnsSince: (sessionID: string, messageID: string, before?: string) => readonly FileChange[]
  readonly forget: (changes: readonly FileChange[]) => void
  /** Makes changes a part of another turn. */
  readonly handOn: (changes: readonly FileChange[], turn: Turn) => void
  /**
   * Tells a fork which files its past has changed. `ids` are the fork's messages by those that they are copies of, and
   * `before` is the first that isn't copied, if there is one.
   */
  readonly copyNames: (sessionID: string, forkID: string, ids: ReadonlyMap<string, string>, before?: string) => void
  readonly content: (hash: string) => Uint8Array | undefined
  /** Keeps what a change has left, where only its hash was noted. */
  readonly keep: (data: Uint8Array) => void
  /** Forgets what is older than a month, but for what may still be put back. */
  readonly forgetOld: () => void
  /** Forgets what is older than the session's last turns. Tells whether there was something. */
  readonly forgetOldTurns: (sessionID: string) => boolean
  /** The hashes of all contents that no change needs any more: to delete them at once would hold everything else up. */
  readonly unused: () => readonly string[]
  /** Deletes the content, unless a change needs it again. */
  readonly deleteUnused: (hash: string) => void
}

export interface Turn {
  readonly sessionID: string
  /** The message that began it. */
  readonly turnID: string
}

/** What a file held, or the words that stand in the place of its hash: of a link, and of what nobody has kept. */
export type Held = FileContent | string

/** Which changes there were at a time. */
export interface Moment {
  /** All changes from before it have lower ids, all others higher ones. */
  readonly id: number
  /** Those that hadn't ended. */
  readonly open: readonly number[]
}

export interface SureChange {
  /** `named` by the command, or made by a tool for files. `own` is what it doesn't name, and any new file of a command. */
  readonly whose: 'named' | 'own'
  /** Git has what the file held. */
  readonly isCommitted?: boolean
  readonly since?: Moment
}

export interface UnclearChange {
  readonly before?: Held
  /** Only the hash: the content may never be needed. */
  readonly after?: string
  readonly isCommitted?: boolean
  /** When it may have begun, if it is noted later. */
  readonly since?: Moment
}

export interface FileChange extends Turn {
  readonly id: number
  /** The same, or the id of the moment since when it may have been made. Changes are in this order. */
  readonly begun: number
  readonly path: string
  /** Hash of the former content; none when there was no file. */
  readonly before?: string
  readonly mode?: number
  /** Hash of what the agent left; none when it deleted the file. */
  readonly after?: string
  /** What it has left isn't known: its command still runs, or ended with the program. */
  readonly isOpen?: true
  /** Somebody else may have made it where it is `unclear`. */
  readonly whose: SureChange['whose'] | 'unclear'
  /** Git has what the file held. */
  readonly isCommitted: boolean
  /** Only that there was a change is known, so it can't be taken back. */
  readonly forgotten?: true
}

/** What the column `stays` holds. Where git has what the file held, it is one more. */
const stays = { named: 0, unclear: 1, own: 3 } as const

/** Begun by a person. What woke the agent up meanwhile belongs to them. */
const keptTurns = 20
/** In the place of a hash, as long as a change hasn't ended. */
const notYet = ''
const keptMs = 30 * 24 * 60 * 60 * 1000

/**
 * In the place of a hash, for what nobody has kept. Behind it stands by what such a file is known wherever it is moved. Its
 * inode alone wouldn't do: the next file may get it.
 */
export const notKept = 'not kept'

/** What stands in the place of a hash is made of words. */
const standsForHash = / /

export const hashOf = (data: Uint8Array) => createHash('sha256').update(data).digest('hex')

export const hashOfHeld = (held: Held) => (typeof held === 'string' ? held : hashOf(held.data))

export function makeFileChangeStore({ sql, write }: Database): FileChangeStore {
  const openChanges = () => sql.all`SELECT id FROM file_change WHERE after = ${notYet}`.map(({ id }) => Number(id))
  /** Their commands have ended with an earlier program, so nobody writes there any more. */
  const cutOff = new Set(openChanges())
  const moments = new Set<Moment>()

  return {
    currentTurn: (sessionID, before) =>
      sql.get`SELECT id FROM message WHERE session_id = ${sessionID} AND type IN ('user', 'synthetic')
        AND seq < coalesce((SELECT seq FROM message WHERE id = ${before ?? null}), ${Number.MAX_SAFE_INTEGER})
        ORDER BY seq DESC LIMIT 1`?.id as string | undefined,
    begin: (turn, path, before, sure = { whose: 'named' }) =>
      write(() => add(turn, path, { before, after: notYet, ...sure })),
    end(changeID, left) {
      if (changeID === undefined) return
      write(() => {
        const row = sql.get`SELECT * FROM file_change WHERE id = ${changeID} AND NOT forgotten`
        // It may have been forgotten meanwhile.
        if (!row) return
        const change = changeOf(row)
        const after = typeof left === 'object' ? keep(left.data) : left
        const last = ofFile(change.turnID, change.path).findLast(
          ({ forgotten, id, whose }) => id < change.id && !forgotten && whose !== 'unclear',
        )
        const isApart = last && [...moments].some(({ id }) => id > last.id)
        const first = last && !isApart && areOne(last, change, after) ? last : change
        if (first !== change) sql.run`DELETE FROM file_change WHERE id = ${changeID}`
        if (first.before === after) sql.run`DELETE FROM file_change WHERE id = ${first.id}`
        else sql.run`UPDATE file_change SET after = ${after ?? null} WHERE id = ${first.id}`
        for (const hash of [first.before, change.before]) if (hash !== undefined) deleteUnused(hash)
      })
    },
    leave(turn, path, change = {}) {
      write(() => {
        const { id: end } = change.since ?? { id: Infinity }
        const last = ofFile(turn.turnID, path).findLast(({ begun }) => begun <= end)
        if (last?.whose !== 'unclear') return void add(turn, path, { ...change, whose: 'unclear' })
        // What it held is kept once a turn: what a server writes to would fill the disk.
        const { after, before } = change
        // Or a command beside this one has seen a part of the change.
        if (![last.after, last.before].includes(before && hashOfHeld(before))) return
        extend(last, after)
      })
    },
    goOn(change, after) {
      write(() => {
        if (ofFile(change.turnID, change.path).at(-1)?.id === change.id) extend(change, after)
      })
    },
    ofFile,
    newest: () => Number(sql.get`SELECT seq FROM sqlite_sequence WHERE name = 'file_change'`?.seq ?? 0),
    now() {
      const moment = { id: nextID(), open: openChanges().filter((id) => !cutOff.has(id)) }
      moments.add(moment)
      return moment
    },
    release: (moment) => void moments.delete(moment),
    notedSince: ({ id, open }) =>
      sql.all`SELECT * FROM file_change
        WHERE (id > ${id} OR id IN (SELECT value FROM json_each(${JSON.stringify(open)}))) AND NOT forgotten
        ORDER BY coalesce(begun, id), id`.map(changeOf),
    isKept: (turnID, data) =>
      sql.get`SELECT 1 FROM file_change WHERE message_id = ${turnID} AND before = ${hashOf(data)}` !== undefined,
    ofTurnsSince,
    forget(changes) {
      sql.run`DELETE FROM file_change WHERE id IN (SELECT value FROM json_each(${idsOf(changes)}))`
    },
    handOn(changes, { sessionID, turnID }) {
      sql.run`UPDATE file_change SET session_id = ${sessionID}, message_id = ${turnID}
        WHERE id IN (SELECT value FROM json_each(${idsOf(changes)}))`
    },
    copyNames(sessionID, forkID, ids, before) {
      const [first] = ids.keys()
      if (first === undefined) return
      const messages = [...ids]
      const noted = new Set<string>()
      for (const { path, turnID: messageID } of ofTurnsSince(sessionID, first, before)) {
        // What a subagent did belongs to the message that was the last one then.
        const turnID = ids.get(messageID) ?? messages.findLast(([original]) => original < messageID)?.[1]
        if (turnID === undefined || noted.has(turnID + path)) continue
        noted.add(turnID + path)
        // A turn that was taken back meanwhile is gone.
        sql.run`INSERT INTO file_change (session_id, message_id, path, forgotten)
          SELECT ${forkID}, id, ${path}, 1 FROM message WHERE id = ${turnID}`
      }
    },
    content: (hash) =>
      standsForHash.test(hash)
        ? undefined
        : (sql.get`SELECT data FROM blob WHERE hash = ${hash}`?.data as Uint8Array | undefined),
    keep: (data) => void keep(data),
    forgetOld() {
      sql.run`WITH RECURSIVE staged (id, first) AS (
          SELECT id, revert ->> 'messageID' FROM session WHERE revert IS NOT NULL
          UNION SELECT session.id, first FROM session JOIN staged ON parent_id = staged.id)
        UPDATE file_change SET before = NULL, after = NULL, forgotten = 1
        WHERE NOT forgotten AND (SELECT created FROM message WHERE id = message_id) < ${Date.now() - keptMs}
          AND NOT EXISTS (SELECT 1 FROM staged WHERE id = session_id AND first <= message_id)`
    },
    forgetOldTurns: (sessionID) =>
      sql.run`UPDATE file_change SET before = NULL, after = NULL, forgotten = 1
        WHERE NOT forgotten AND session_id = ${sessionID} AND message_id IN (
        SELECT id FROM message WHERE session_id = ${sessionID} AND seq < (
          SELECT seq FROM message WHERE session_id = ${sessionID} AND type = 'user'
          ORDER BY seq DESC LIMIT 1 OFFSET ${keptTurns - 1}))`.changes > 0,
    unused: () =>
      sql.all`SELECT hash FROM blob WHERE NOT EXISTS (SELECT 1 FROM file_change WHERE before = hash)
        AND NOT EXISTS (SELECT 1 FROM file_change WHERE after = hash)`.map(({ hash }) => String(hash)),
    deleteUnused,
  }

  function nextID(): number {
    sql.run`INSERT INTO sqlite_sequence (name, seq) SELECT 'file_change', 0
      WHERE NOT EXISTS (SELECT 1 FROM sqlite_sequence WHERE name = 'file_change')`
    return Number(sql.get`UPDATE sqlite_sequence SET seq = seq + 1 WHERE name = 'file_change' RETURNING seq`!.seq)
  }

  /** With a new id, so that whoever has begun since the change was noted hears of it. */
  function extend({ begun, id }: FileChange, after: string | undefined): void {
    sql.run`UPDATE file_change SET id = ${nextID()}, begun = ${begun}, after = ${after ?? null} WHERE id = ${id}`
  }

  function keep(data: Uint8Array, hash = hashOf(data)): string {
    sql.run`INSERT INTO blob VALUES (${hash}, ${data}) ON CONFLICT DO NOTHING`
    return hash
  }

  /** Gives the id of the change, unless its turn is gone. */
  function add(
    { sessionID, turnID }: Turn,
    path: string,
    { after, before, isCommitted = false, since, whose }: UnclearChange & Pick<FileChange, 'whose'>,
  ): number | undefined {
    // What stands in the place of a hash is kept under itself.
    const hash = typeof before === 'string' ? keep(Buffer.from(before), before) : before && keep(before.data)
    const mode = typeof before === 'object' ? before.mode : null
    const { changes, lastInsertRowid } = sql.run`
      INSERT INTO file_change (session_id, message_id, path, before, after, mode, stays, begun)
      SELECT ${sessionID}, id, ${path}, ${hash ?? null}, ${after ?? null}, ${mode},
        ${stays[whose] + Number(isCommitted)}, ${since?.id ?? null}
      FROM message WHERE id = ${turnID}`
    return changes ? Number(lastInsertRowid) : undefined
  }

  function ofFile(turnID: string, path: string): readonly FileChange[] {
    return sql.all`SELECT * FROM file_change WHERE message_id = ${turnID} AND path = ${path}
      ORDER BY coalesce(begun, id), id`.map(changeOf)
  }

  function deleteUnused(hash: string): void {
    sql.run`DELETE FROM blob WHERE hash = ${hash}
      AND NOT EXISTS (SELECT 1 FROM file_change WHERE before = hash)
      AND NOT EXISTS (SELECT 1 FROM file_change WHERE after = hash)`
  }

  function ofTurnsSince(sessionID: string, messageID: string, before?: string): readonly FileChange[] {
    const end = before ?? null
    const rows = sql.all`
      WITH RECURSIVE subagent (id) AS (
        SELECT id FROM session WHERE parent_id = ${sessionID}
        UNION SELECT session.id FROM session JOIN subagent ON parent_id = subagent.id)
      SELECT file_change.* FROM file_change JOIN message ON message.id = message_id
      WHERE message.session_id = ${sessionID} AND seq >= (SELECT seq FROM message WHERE id = ${messageID})
          AND (${end} IS NULL OR seq < (SELECT seq FROM message WHERE id = ${end}))
        OR message.session_id IN subagent AND message.id > ${messageID} AND (${end} IS NULL OR message.id < ${end})
      ORDER BY coalesce(begun, file_change.id), file_change.id`
    return rows.map(changeOf)
  }
}

/**
 * Whether a change and the one before it are kept as one. Those that commands name are, but for a large file that was moved
 * and then changed: it has to be known as the one that was moved. Of the others, each counts.
 */
function areOne(last: FileChange, change: FileChange, after: string | undefined): boolean {
  if (last.isOpen || last.after !== change.before) return false
  if (last.before === after) return true
  const areNamed = change.whose === 'named' && (last.before === undefined || last.whose === 'named')
  return areNamed && !change.before?.startsWith(notKept)
}

const idsOf = (changes: readonly FileChange[]) => JSON.stringify(changes.map(({ id }) => id))

const changeOf = (row: Record<string, unknown>): FileChange => ({
  id: Number(row.id),
  begun: Number(row.begun ?? row.id),
  sessionID: String(row.session_id),
  turnID: String(row.message_id),
  path: String(row.path),
  ...(row.before !== null && { before: String(row.before) }),
  ...(row.mode !== null && { mode: Number(row.mode) }),
  ...(row.after === notYet ? { isOpen: true } : row.after !== null && { after: String(row.after) }),
  whose: row.stays === stays.named ? 'named' : Number(row.stays) < stays.own ? 'unclear' : 'own',
  isCommitted: [stays.unclear + 1, stays.own + 1].includes(Number(row.stays)),
  ...(row.forgotten === 1 && { forgotten: true }),
})
