/*
 * Keeps values as JSON texts in an SQLite table and recently opened folders in another. Opening
 * creates the folder and the tables first, then narrows the permissions, then prepares the
 * statements that the returned operations share. Those statements belong to the one connection, so
 * nothing works after `close`.
 */
import { chmodSync, existsSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { databaseFileEnds, openOrReplaceDamaged } from '#platform/engine/store/damaged-database.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'

/** A path that keeps everything in memory. */
export const IN_MEMORY = ':memory:'

/**
 * Milliseconds that a statement waits for another connection's lock before it fails.
 */
const busyLimit = 5000
const keptFolders = 12

/** The settings store's database: values by key, and the folders that were opened last. Every operation may fail. */
export interface StoreFile {
  /** Undefined when there is no value. */
  read(key: string): unknown
  write(key: string, value: unknown): void
  remove(key: string): void
  /** Keeps the value of one key under another one too. */
  copy(from: string, to: string): void
  /** Newest first. */
  recentFolders(): string[]
  /** Takes folders in, newest first, and forgets the oldest ones. */
  rememberFolders(folders: readonly string[]): void
  close(): void
}

export function openStoreFile(file: string): StoreFile {
  const database = openOrReplaceDamaged(file, openDatabase)
  // Comes after opening, because a new database has no files before that.
  tightenPermissions(file)

  const read = database.prepare('SELECT value FROM kv WHERE key = ?')
  const write = database.prepare('INSERT OR REPLACE INTO kv (key, value, updated_ms) VALUES (?, ?, ?)')
  const remove = database.prepare('DELETE FROM kv WHERE key = ?')
  // The first parameter is the new key, hence `run(to, from)` below. Without a value under `from`
  // the SELECT gives no row, and `to` stays as it was.
  const copy = database.prepare('INSERT OR REPLACE INTO kv SELECT ?, value, updated_ms FROM kv WHERE key = ?')
  const newestFolders = `SELECT path FROM recent_workspaces ORDER BY last_opened_ms DESC LIMIT ${keptFolders}`
  const recentFolders = database.prepare(newestFolders)
  const rememberFolder = database.prepare(
    'INSERT OR REPLACE INTO recent_workspaces (path, last_opened_ms) VALUES (?, ?)',
  )
  const forgetFolders = database.prepare(`DELETE FROM recent_workspaces WHERE path NOT IN (${newestFolders})`)

  return {
    read(key) {
      const row = read.get(key)
      // A stored null comes back as null, so it can be told from a missing value.
      return row && JSON.parse(String(row.value))
    },
    write: (key, value) => void write.run(key, JSON.stringify(value), Date.now()),
    remove: (key) => void remove.run(key),
    copy: (from, to) => void copy.run(to, from),
    recentFolders: () => recentFolders.all().map((row) => String(row.path)),
    rememberFolders(folders) {
      const now = Date.now()
      // Each folder counts as opened a second before the one ahead of it, since the order is read
      // from these times alone: at 10,000 the first gets 10,000, the second 9000.
      folders.forEach((folder, index) => void rememberFolder.run(folder, now - index * 1000))
      forgetFolders.run()
    },
    close: () => database.close(),
  }
}

function openDatabase(file: string): DatabaseSync {
  // The mode holds only for folders created here; one that exists already is narrowed by
  // `tightenPermissions`.
  if (file !== IN_MEMORY) mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 })
  const database = new DatabaseSync(file, { timeout: busyLimit })
  try {
    database.exec(`
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = NORMAL;
      CREATE TABLE IF NOT EXISTS schema_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
      CREATE TABLE IF NOT EXISTS kv (key TEXT PRIMARY KEY, value TEXT NOT NULL, updated_ms INTEGER NOT NULL);
      CREATE TABLE IF NOT EXISTS recent_workspaces (path TEXT PRIMARY KEY, last_opened_ms INTEGER NOT NULL);
      INSERT OR IGNORE INTO schema_meta (key, value) VALUES ('version', '1');
    `)
    return database
  } catch (error) {
    // Otherwise the failed connection would keep the file open while the error goes on to the
    // caller.
    database.close()
    throw error
  }
}

/** Nobody but the owner may read the store. */
function tightenPermissions(file: string) {
  if (file === IN_MEMORY) return
  tighten(path.dirname(file), 0o700)
  for (const end of databaseFileEnds) {
    if (existsSync(file + end)) tighten(file + end, 0o600)
  }
}

function tighten(file: string, mode: number) {
  try {
    chmodSync(file, mode)
  } catch (error) {
    // A file system may refuse a change of mode; the store is still opened then.
    logNonFatalError('desktop/storage', error, 'tighten-permissions')
  }
}
