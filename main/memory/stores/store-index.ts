/*
 * Keeps a row in SQLite for each file of a store, holds the sum of their sizes within a quota, and
 * notes in leases who needs the store just now. The sum isn't computed in TypeScript: triggers in
 * the schema adjust it as rows come, change and go, and abort a write that would pass the quota.
 * `putFile` turns such an abort into a `StoreFullError`. Leases stand apart from the files and end
 * by themselves when their time has passed.
 */
import path from 'node:path'
import type { DatabaseSync, SQLOutputValue } from 'node:sqlite'
import { openOrReplaceDamaged } from '#platform/engine/store/damaged-database.ts'
import { inTransaction, openPrivateDatabase } from '../private-database.ts'
import type { StoreContent } from './store-content.ts'

export interface StoreFileRecord {
  /** From the store's folder of files, with "/" between the names. */
  readonly relPath: string
  readonly sizeBytes: number
  readonly sha256: string
  readonly etag: string
  /** Of the version that this one was made from. */
  readonly baseEtag: string | null
  /**
   * Taken from `StoreContent.secret`; null when no secret was detected.
   */
  readonly syncBlockedSecret: string | null
  readonly updatedAt: number
}

/** The store is full. Its database itself refuses then, also when nobody has asked before. */
export class StoreFullError extends Error {}

/**
 * Stands in the text of both quota triggers, and `putFile` looks for it in the error. An existing
 * database keeps the triggers it was made with, so with another mark here its refusals would no
 * longer be recognised as a full store.
 */
const quotaMark = 'STORE_QUOTA_EXCEEDED'
const usualLeaseMs = 6 * 60 * 60 * 1000
const shortestLeaseMs = 1000
const renewalMs = 60 * 60 * 1000

/** What a store knows of its files, and who needs it. */
export class StoreIndex {
  readonly #database: DatabaseSync

  constructor(file: string, quotaBytes: number) {
    this.#database = openOrReplaceDamaged(path.resolve(file), (found) =>
      openPrivateDatabase(found, (database) => {
        // Runs at every opening, which is why each statement in it says IF NOT EXISTS.
        database.exec(schema)
        // The triggers compare with this one row. Without it their condition would be null and no
        // write would be refused. A lower quota removes no files, but refuses writes whose outcome
        // is still above it.
        database.prepare(setQuota).run({ quota: quotaBytes, now: Date.now() })
      }),
    )
  }

  close(): void {
    if (this.#database.isOpen) this.#database.close()
  }

  getLiveBytes(): number {
    return Number(this.#database.prepare('SELECT live_bytes FROM store_meta').get()?.live_bytes ?? 0)
  }

  getFile(relPath: string): StoreFileRecord | null {
    const row = this.#database.prepare('SELECT * FROM store_files WHERE rel_path = ?').get(relPath)
    return row ? recordOfRow(row) : null
  }

  listFiles(): StoreFileRecord[] {
    return this.#database.prepare('SELECT * FROM store_files ORDER BY rel_path').all().map(recordOfRow)
  }

  /** Takes in a file's new content, together with what `work` does. When either fails, nothing has changed here. */
  putFile(relPath: string, content: StoreContent, baseEtag: string | null = null, work = () => {}): void {
    const known = this.getFile(relPath)
    const { sizeBytes, sha256, etag, secret } = content
    // The former etag wins over the given base: when content A is replaced by B, the row gets etag
    // B and base A. The caller's `baseEtag` counts just for a path that is new here.
    const row = { relPath, sizeBytes, sha256, etag, baseEtag: known?.etag ?? baseEtag, secret, now: Date.now() }
    try {
      // `work` has to be finished when it returns. A promise from it isn't awaited, so its failure
      // would come too late to undo the row.
      inTransaction(this.#database, () => {
        this.#database.prepare(known ? updateFile : insertFile).run(row)
        work()
      })
    } catch (error) {
      if (error instanceof Error && error.message.includes(quotaMark)) throw new StoreFullError(error.message)
      throw error
    }
  }

  /** False when it wasn't known. */
  removeFile(relPath: string): boolean {
    // The delete trigger takes the file's size off the sum.
    return this.#database.prepare('DELETE FROM store_files WHERE rel_path = ?').run(relPath).changes > 0
  }

  /**
   * Takes a lease or prolongs it, but writes only when the new end is more than an hour after the
   * kept one. A lease of six hours taken at 0:00 ends at 6:00. Asked again at 0:30 it stays, as
   * 6:00 isn't before 5:30; at 1:01 it moves to 7:01. A shorter lease doesn't shorten one that
   * runs.
   */
  acquirePin(holder: string, leaseMs = usualLeaseMs): void {
    const now = Date.now()
    const end = now + Math.max(shortestLeaseMs, leaseMs)
    this.#database.prepare(renewPin).run({ holder, now, end, old: end - renewalMs })
  }

  releasePin(holder: string): void {
    this.#database.prepare('DELETE FROM pin_leases WHERE holder_id = ?').run(holder)
  }

  /**
   * Leases that have run out stay in the table until they are renewed or released, and don't count
   * here.
   */
  hasActivePin(now = Date.now()): boolean {
    return this.#database.prepare('SELECT 1 FROM pin_leases WHERE expires_at > ? LIMIT 1').get(now) !== undefined
  }
}

const recordOfRow = (row: Record<string, SQLOutputValue>): StoreFileRecord => ({
  relPath: String(row.rel_path),
  sizeBytes: Number(row.size_bytes),
  sha256: String(row.sha256),
  etag: String(row.etag),
  baseEtag: textOrNull(row.base_etag),
  syncBlockedSecret: textOrNull(row.sync_blocked_secret),
  updatedAt: Number(row.updated_at),
})

const textOrNull = (value: SQLOutputValue | undefined) => (typeof value === 'string' ? value : null)

const setQuota = `
  INSERT INTO store_meta (id, quota_bytes, updated_at) VALUES (1, :quota, :now)
  ON CONFLICT (id) DO UPDATE SET quota_bytes = :quota, updated_at = :now WHERE quota_bytes <> :quota`

// Holders say so before every command: most of the time the disk has nothing to do.
const renewPin = `
  INSERT INTO pin_leases (holder_id, acquired_at, expires_at) VALUES (:holder, :now, :end)
  ON CONFLICT (holder_id) DO UPDATE SET acquired_at = :now, expires_at = :end WHERE expires_at < :old`

// Two statements: one that inserts or updates would run the insert's trigger for an update, too, and count the old size
// of a large file beside its new one.
const insertFile = `
  INSERT INTO store_files (rel_path, size_bytes, sha256, etag, base_etag, sync_blocked_secret, updated_at)
  VALUES (:relPath, :sizeBytes, :sha256, :etag, :baseEtag, :secret, :now)`
const updateFile = `
  UPDATE store_files SET size_bytes = :sizeBytes, sha256 = :sha256, etag = :etag, base_etag = :baseEtag,
    sync_blocked_secret = :secret, updated_at = :now
  WHERE rel_path = :relPath`

/**
 * With a quota of 100 and 80 in use, a new file of 30 is refused, as 110 is too much. Replacing a
 * file of 30 by one of 45 gives 95 and passes; exactly 100 would pass, too.
 */
const schema = `
  CREATE TABLE IF NOT EXISTS store_meta (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    live_bytes INTEGER NOT NULL DEFAULT 0,
    quota_bytes INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS store_files (
    rel_path TEXT PRIMARY KEY,
    size_bytes INTEGER NOT NULL CHECK (size_bytes >= 0),
    sha256 TEXT NOT NULL,
    etag TEXT NOT NULL,
    base_etag TEXT,
    sync_blocked_secret TEXT,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS pin_leases (
    holder_id TEXT PRIMARY KEY,
    acquired_at INTEGER NOT NULL,
    expires_at INTEGER NOT NULL
  );
  CREATE TRIGGER IF NOT EXISTS trg_store_files_quota_insert BEFORE INSERT ON store_files
  WHEN (SELECT live_bytes + NEW.size_bytes > quota_bytes FROM store_meta)
  BEGIN SELECT RAISE(ABORT, '${quotaMark}: write exceeds persistent store quota'); END;
  CREATE TRIGGER IF NOT EXISTS trg_store_files_after_insert AFTER INSERT ON store_files
  BEGIN UPDATE store_meta SET live_bytes = live_bytes + NEW.size_bytes, updated_at = NEW.updated_at; END;
  CREATE TRIGGER IF NOT EXISTS trg_store_files_quota_update BEFORE UPDATE ON store_files
  WHEN (SELECT live_bytes - OLD.size_bytes + NEW.size_bytes > quota_bytes FROM store_meta)
  BEGIN SELECT RAISE(ABORT, '${quotaMark}: update exceeds persistent store quota'); END;
  CREATE TRIGGER IF NOT EXISTS trg_store_files_after_update AFTER UPDATE ON store_files
  BEGIN
    UPDATE store_meta SET live_bytes = max(0, live_bytes - OLD.size_bytes + NEW.size_bytes), updated_at = NEW.updated_at;
  END;
  CREATE TRIGGER IF NOT EXISTS trg_store_files_after_delete AFTER DELETE ON store_files
  BEGIN
    UPDATE store_meta SET live_bytes = max(0, live_bytes - OLD.size_bytes),
      updated_at = CAST(unixepoch('subsec') * 1000 AS INTEGER);
  END;`
