import { isDeepStrictEqual } from 'node:util'
import { Predicate } from 'effect'
import type { EngineModelRef, Json } from '../contract/common.ts'
import type { RevertedFiles, SessionOperations } from '../contract/engine.ts'
import type { SessionInfo } from '../contract/records.ts'
import type { Database } from './database.ts'

export interface SessionStore {
  readonly get: (id: string) => SessionInfo | undefined
  readonly list: (filter?: Parameters<SessionOperations['list']>[0]) => readonly SessionInfo[]
  /** Child sessions, oldest first. */
  readonly children: (parentID: string) => readonly SessionInfo[]
  /** The session and all below it. */
  readonly family: (id: string) => readonly string[]
  /** The session at the top, to which a person speaks. */
  readonly chatOf: (id: string) => string
  readonly add: (session: SessionInfo) => void
  readonly rename: (id: string, title: string) => void
  readonly setMetadata: (id: string, metadata: SessionInfo['metadata']) => void
  readonly setAgent: (id: string, agent: string) => void
  readonly setModel: (id: string, model: EngineModelRef) => void
  readonly setDirectory: (id: string, directory: string) => void
  /** Also notes the time of the change, by which sessions are listed. */
  readonly setRunning: (id: string, running: boolean) => void
  /** Ids of the sessions that were running when this was last written, in this or an earlier process. */
  readonly running: () => readonly string[]
  readonly stagedRevert: (id: string) => StagedRevert | undefined
  /** Sessions in which something may be put back. */
  readonly withStagedRevert: () => readonly string[]
  /** Whether it works in another folder than it did at this message. */
  readonly hasMovedSince: (id: string, messageID: string) => boolean
  readonly stageRevert: (id: string, revert: StagedRevert | undefined) => void
}

/** What was taken back last and may be put back. */
export interface StagedRevert extends RevertedFiles {
  /** The first message of it. */
  readonly messageID: string
  readonly files: boolean
  /** The transcript is as it was. */
  readonly keepsWords?: true
  /** Also what was unclear in them was taken back. */
  readonly wholeFiles: readonly string[]
  /** A person wants these to stay as the turns left them. */
  readonly wantedFiles: readonly string[]
  /** The real folder in which the session worked then, if there was one. Others in it may have gone with their last file. */
  readonly root?: string
  /** Id of the newest change that anybody had noted by then. */
  readonly newestChange: number
  /** What had been taken back before. It is the next that may be put back. */
  readonly later?: StagedRevert
  /** Files that this has left, and that the "Undo" after it has taken over: what was done to them comes back with that one. */
  readonly takenOver?: readonly string[]
}

interface SessionRow {
  id: string
  parent_id: string | null
  title: string
  agent: string
  provider_id: string | null
  model_id: string | null
  directory: string
  metadata: string
  revert: string | null
  created: number
  updated: number
}

export function makeSessionStore({ sql, write }: Database): SessionStore {
  const row = (id: string) => sql.get`SELECT * FROM session WHERE id = ${id}` as SessionRow | undefined

  /** The newest first. Only one that holds the first simple value, if one is wanted: that leaves but a few to look at. */
  const rowsBelow = (parentID: string | null, wanted: readonly (readonly [string, Json])[]) => {
    const sought = wanted.find(([, value]) => value !== undefined && !Predicate.isObjectOrArray(value))
    const rows = sought
      ? sql.iterate`SELECT session.* FROM session_metadata JOIN session ON session.id = session_id
          WHERE key = ${sought[0]} AND value = ${JSON.stringify(sought[1])} AND parent_id IS ${parentID}
          ORDER BY updated DESC, session.id DESC`
      : sql.iterate`SELECT * FROM session WHERE parent_id IS ${parentID} ORDER BY updated DESC, id DESC`
    return rows as Iterable<SessionRow>
  }

  /** By this sessions are found. */
  const noteMetadata = (id: string, metadata: SessionInfo['metadata']) => {
    for (const [key, value] of Object.entries(metadata)) {
      if (value !== undefined) sql.run`INSERT INTO session_metadata VALUES (${id}, ${key}, ${JSON.stringify(value)})`
    }
  }

  return {
    get(id) {
      const found = row(id)
      return found && sessionOf(found)
    },
    list({ directory, parentID, limit = Infinity, metadata = {} } = {}) {
      const wanted = Object.entries(metadata)
      const found: SessionInfo[] = []
      for (const row of rowsBelow(parentID ?? null, wanted)) {
        if (found.length >= limit) break
        if (directory !== undefined && row.directory !== directory) continue
        const session = sessionOf(row)
        if (wanted.every(([key, value]) => isDeepStrictEqual(session.metadata[key], value))) found.push(session)
      }
      return found
    },
    children(parentID) {
      return (sql.all`SELECT * FROM session WHERE parent_id = ${parentID} ORDER BY id` as unknown as SessionRow[]).map(
        sessionOf,
      )
    },
    family: (id) =>
      sql.all`WITH RECURSIVE family (id) AS (
        SELECT ${id} UNION SELECT session.id FROM session JOIN family ON parent_id = family.id)
        SELECT id FROM family`.map((row) => String(row.id)),
    chatOf: (id) =>
      String(
        sql.get`WITH RECURSIVE above (id, parent_id) AS (
          SELECT id, parent_id FROM session WHERE id = ${id}
          UNION SELECT session.id, session.parent_id FROM session JOIN above ON session.id = above.parent_id)
          SELECT id FROM above WHERE parent_id IS NULL`!.id,
      ),
    add(session) {
      const { id, parentID, title, agent, model, location, metadata, time } = session
      write(() => {
        sql.run`
        INSERT INTO session (id, parent_id, title, agent, provider_id, model_id, directory, metadata, created, updated)
        VALUES (${id}, ${parentID ?? null}, ${title}, ${agent}, ${model?.providerID ?? null}, ${model?.id ?? null},
          ${location.directory}, ${JSON.stringify(metadata)}, ${time.created}, ${time.updated})`
        noteMetadata(id, metadata)
      })
    },
    rename: (id, title) => void sql.run`UPDATE session SET title = ${title} WHERE id = ${id}`,
    setMetadata: (id, metadata) =>
      write(() => {
        sql.run`UPDATE session SET metadata = ${JSON.stringify(metadata)} WHERE id = ${id}`
        sql.run`DELETE FROM session_metadata WHERE session_id = ${id}`
        noteMetadata(id, metadata)
      }),
    setAgent: (id, agent) => void sql.run`UPDATE session SET agent = ${agent} WHERE id = ${id}`,
    setModel: (id, model) =>
      void sql.run`UPDATE session SET provider_id = ${model.providerID}, model_id = ${model.id} WHERE id = ${id}`,
    setDirectory: (id, directory) => void sql.run`UPDATE session SET directory = ${directory} WHERE id = ${id}`,
    setRunning: (id, running) =>
      void sql.run`UPDATE session SET state = ${running ? 'running' : 'idle'}, updated = ${Date.now()} WHERE id = ${id}`,
    running: () => sql.all`SELECT id FROM session WHERE state = 'running'`.map((row) => String(row.id)),
    stagedRevert: (id) => revertOf(row(id)),
    withStagedRevert: () => sql.all`SELECT id FROM session WHERE revert IS NOT NULL`.map((row) => String(row.id)),
    hasMovedSince: (id, messageID) =>
      sql.get`SELECT 1 FROM message WHERE session_id = ${id} AND type = 'location-switched' AND id > ${messageID}
        UNION SELECT 1 FROM inbox WHERE session_id = ${id} AND type = 'location-switched'` !== undefined,
    stageRevert: (id, revert) =>
      void sql.run`UPDATE session SET revert = ${revert ? JSON.stringify(revert) : null} WHERE id = ${id}`,
  }
}

const revertOf = (row: SessionRow | undefined): StagedRevert | undefined =>
  row?.revert
    ? { unclearFiles: [], wholeFiles: [], wantedFiles: [], newestChange: 0, ...JSON.parse(row.revert) }
    : undefined

function sessionOf(row: SessionRow): SessionInfo {
  const revert = revertOf(row)
  return {
    id: row.id,
    ...(row.parent_id !== null && { parentID: row.parent_id }),
    title: row.title,
    agent: row.agent,
    ...(row.provider_id !== null &&
      row.model_id !== null && { model: { providerID: row.provider_id, id: row.model_id } }),
    location: { directory: row.directory },
    metadata: JSON.parse(row.metadata) as Record<string, Json>,
    ...(revert && { canPutBack: true, unclearFiles: revert.unclearFiles }),
    ...(revert?.keepsWords && {
      undone: { skippedFiles: [...revert.skippedFiles, ...revert.wantedFiles], unclearFiles: revert.unclearFiles },
    }),
    time: { created: row.created, updated: row.updated },
  }
}
