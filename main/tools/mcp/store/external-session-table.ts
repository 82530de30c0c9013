/*
 * Keeps a list of agent sessions run by other programs, one SQLite row for each id. Storing a
 * session replaces its row but carries over the time of creation; listing opens the sealed columns
 * and seals rows that were still in the clear. The times are set here and can't be given by a
 * caller. The table must exist before the first call, since nothing here creates it.
 */
import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { sealedColumns } from '../../../memory/sealed-columns.ts'
import { storeFileName, upsertRow } from './store-tables.ts'

/** A session of an agent that isn't this program's own. */
export interface ExternalSessionRecord {
  readonly id: string
  readonly harness: string
  readonly externalSessionId: string | null
  readonly workspacePath: string
  readonly title: string
  readonly status: string
  readonly model: string | null
  readonly targetBranch: string | null
  readonly createdAtMs: number
  readonly updatedAtMs: number
}

export type ExternalSession = Pick<ExternalSessionRecord, 'harness' | 'workspacePath' | 'title' | 'status'> &
  Partial<Pick<ExternalSessionRecord, 'id' | 'externalSessionId' | 'model' | 'targetBranch'>>

interface SessionRow {
  readonly id: string
  readonly harness: string
  readonly external_session_id: string | null
  readonly workspace_path: string
  readonly title: string
  readonly status: string
  readonly model: string | null
  readonly target_branch: string | null
  readonly created_at_ms: number
  readonly updated_at_ms: number
}

const table = 'external_sessions'
/**
 * Sealed columns can't be compared or sorted in SQL. The id and both times stay readable because
 * the queries below depend on them.
 */
const columns = ['external_session_id', 'workspace_path', 'title', 'target_branch'] as const

export class ExternalSessionTable {
  readonly #database: DatabaseSync
  readonly #sealed

  constructor(database: DatabaseSync, key?: Uint8Array) {
    this.#database = database
    this.#sealed = sealedColumns({ key, file: storeFileName, table, columns })
  }

  upsertExternalSession(session: ExternalSession): ExternalSessionRecord {
    // A blank id counts as none. The first 12 characters of a UUID include a dash, so a new id
    // looks like "ext_3f2a9c1e-7b4".
    const id = session.id?.trim() || `ext_${randomUUID().slice(0, 12)}`
    // Only the time of creation survives an update. A model or branch that the caller leaves out
    // becomes null, even if the stored row had one.
    const known = this.#database.prepare(`SELECT created_at_ms FROM ${table} WHERE id = ?`).get(id)
    const now = Date.now()
    const row: SessionRow = {
      id,
      harness: session.harness.trim(),
      external_session_id: session.externalSessionId?.trim() || null,
      workspace_path: session.workspacePath.trim(),
      title: session.title.trim() || 'External session',
      status: session.status.trim(),
      model: session.model?.trim() || null,
      target_branch: session.targetBranch?.trim() || null,
      created_at_ms: known ? Number(known.created_at_ms) : now,
      updated_at_ms: now,
    }
    this.#write(row)
    return sessionOf(row)
  }

  /** The one that changed last comes first. */
  listExternalSessions(): readonly ExternalSessionRecord[] {
    // The rowid decides between sessions that changed in the same millisecond.
    const rows = this.#database.prepare(`SELECT * FROM ${table} ORDER BY updated_at_ms DESC, rowid DESC`).all()
    return rows.map((stored) => {
      const { row, isOpen } = this.#sealed.open(String(stored.id), stored as unknown as SessionRow)
      // Sealing an old row leaves updated_at_ms alone, so reading the list doesn't change its
      // order.
      if (isOpen) this.#write(row)
      return sessionOf(row)
    })
  }

  #write(row: SessionRow): void {
    upsertRow(this.#database, table, ['id'], { ...this.#sealed.seal(row.id, row) })
  }
}

const sessionOf = (row: SessionRow): ExternalSessionRecord => ({
  id: row.id,
  harness: row.harness,
  externalSessionId: row.external_session_id,
  workspacePath: row.workspace_path,
  title: row.title,
  status: row.status,
  model: row.model,
  targetBranch: row.target_branch,
  createdAtMs: row.created_at_ms,
  updatedAtMs: row.updated_at_ms,
})
