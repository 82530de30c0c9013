/*
 * Keeps observations in a SQLite table, so that they outlast the process. Opening makes the
 * folder, table and index and trims old rows; one connection then serves until close. Rows may be
 * added before their outcome is known, and joinOutcome writes it to those the session has by then.
 * Predictions are stored as JSON, which list parses again.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import type { SidecarRole } from './promotion.ts'

/** `shadow`: everything is judged and written down, and nothing follows from it. */
export type SidecarMode = 'off' | 'shadow' | 'active'

export interface SidecarObservation {
  readonly sessionId: string
  readonly role: SidecarRole
  /** The role's at that time. */
  readonly mode: SidecarMode
  readonly stepOrTurn: number
  readonly summary: string
  readonly prediction: unknown
  /** How the session went on. */
  readonly joinedOutcome?: string
  readonly recordedAtMs: number
}

/**
 * How long SQLite waits for another connection's lock before a statement fails as busy.
 */
const busyLimitMs = 3000
/** Older ones go when the file is opened. */
const mostRows = 20_000

/** Observations in a table of their own, in a file that others write to as well. */
export class ObservationStore {
  readonly #database: DatabaseSync

  constructor(file: string) {
    // SQLite creates a missing file but not a missing folder. The mode counts only for folders
    // made here.
    mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 })
    this.#database = new DatabaseSync(file, { timeout: busyLimitMs })
    try {
      // The trim counts back from the highest id: at 20,005 the rows up to id 5 go. In an empty
      // table max(id) is NULL, so nothing is deleted.
      this.#database.exec(`
        PRAGMA journal_mode = WAL;
        PRAGMA synchronous = NORMAL;
        CREATE TABLE IF NOT EXISTS brevlet_sidecar_shadow_observations (
          id INTEGER PRIMARY KEY AUTOINCREMENT,
          session_id TEXT NOT NULL,
          role TEXT NOT NULL,
          mode TEXT NOT NULL,
          step_or_turn INTEGER NOT NULL,
          summary TEXT NOT NULL,
          prediction_json TEXT NOT NULL,
          joined_outcome TEXT,
          recorded_at_ms INTEGER NOT NULL
        );
        CREATE INDEX IF NOT EXISTS idx_brevlet_shadow_session
          ON brevlet_sidecar_shadow_observations (session_id, recorded_at_ms);
        DELETE FROM brevlet_sidecar_shadow_observations
          WHERE id <= (SELECT max(id) FROM brevlet_sidecar_shadow_observations) - ${mostRows};
      `)
    } catch (error) {
      // A failed constructor leaves the caller no object to close, so the handle is released here.
      this.#database.close()
      throw error
    }
  }

  add(observation: SidecarObservation): void {
    // A missing outcome becomes null because undefined can't be bound. A missing prediction is
    // stored as JSON null, since JSON.stringify(undefined) gives no text for the NOT NULL column.
    const { joinedOutcome = null, mode, prediction, recordedAtMs, role, sessionId, stepOrTurn, summary } = observation
    this.#database
      .prepare(
        `INSERT INTO brevlet_sidecar_shadow_observations
          (session_id, role, mode, step_or_turn, summary, prediction_json, joined_outcome, recorded_at_ms)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(sessionId, role, mode, stepOrTurn, summary, JSON.stringify(prediction ?? null), joinedOutcome, recordedAtMs)
  }

  /** Gives how many there are of the session. */
  joinOutcome(sessionId: string, outcome: string): number {
    // An outcome that was joined earlier is overwritten.
    const change = 'UPDATE brevlet_sidecar_shadow_observations SET joined_outcome = ? WHERE session_id = ?'
    return Number(this.#database.prepare(change).run(outcome, sessionId).changes)
  }

  /** In the order in which they were made. */
  list(limit: number, sessionId?: string): SidecarObservation[] {
    // With a session the limit becomes -1, which SQLite takes as no limit, so the given one counts
    // only across sessions.
    const rows = this.#database
      .prepare(
        `SELECT * FROM brevlet_sidecar_shadow_observations
          WHERE ?1 IS NULL OR session_id = ?1 ORDER BY id LIMIT ?2`,
      )
      .all(sessionId ?? null, sessionId === undefined ? limit : -1)
    return rows.map((row) => ({
      sessionId: String(row.session_id),
      role: row.role as SidecarRole,
      mode: row.mode as SidecarMode,
      stepOrTurn: Number(row.step_or_turn),
      summary: String(row.summary),
      prediction: JSON.parse(String(row.prediction_json)),
      ...(row.joined_outcome === null ? {} : { joinedOutcome: String(row.joined_outcome) }),
      recordedAtMs: Number(row.recorded_at_ms),
    }))
  }

  close(): void {
    this.#database.close()
  }
}
