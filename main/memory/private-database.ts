import { closeSync, mkdirSync, openSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { cannotKeepDataIn } from '#platform/shell/cannot-start.ts'

/** How long a write waits for that of another process. */
const busyLimit = 5000
/** SQLite's errors of a disk that is full: failed writes, and files that can't be made. */
const diskErrors = [10, 13, 14]
const busyError = 5

const kindOf = (error: unknown) => ((error as { errcode?: number }).errcode ?? 0) & 0xff

/** Whether the database itself is well: the disk is full, or somebody else writes. */
export const isPassing = (error: unknown): boolean => [busyError, ...diskErrors].includes(kindOf(error))

/**
 * Opens a database that only its owner may read, and makes it if need be. ":memory:" keeps nothing. `prepare` makes or
 * updates its tables.
 */
export function openPrivateDatabase(file: string, prepare: (database: DatabaseSync) => void): DatabaseSync {
  if (file !== ':memory:') makeFile(file)
  try {
    return open(file, 'NORMAL', prepare)
  } catch (error) {
    if (!diskErrors.includes(kindOf(error))) throw error
    // There's no room for what processes share. One alone can still read.
    return open(file, 'EXCLUSIVE', prepare)
  }
}

function makeFile(file: string): void {
  const folder = path.dirname(file)
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    // SQLite gives the files that it writes beside the database the same permissions.
    closeSync(openSync(file, 'a', 0o600))
  } catch (error) {
    // After `sudo npm start` it may be root's.
    throw cannotKeepDataIn(folder, error)
  }
}

function open(file: string, locking: 'NORMAL' | 'EXCLUSIVE', prepare: (database: DatabaseSync) => void): DatabaseSync {
  const database = new DatabaseSync(file, { timeout: busyLimit })
  try {
    database.exec(`PRAGMA locking_mode = ${locking}; PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL`)
    prepare(database)
    return database
  } catch (error) {
    database.close()
    throw error
  }
}

/** All that `work` changes, or nothing when it fails. */
export function inTransaction<Result>(database: DatabaseSync, work: () => Result): Result {
  database.exec('BEGIN IMMEDIATE')
  try {
    const result = work()
    database.exec('COMMIT')
    return result
  } catch (error) {
    // A full disk has ended the transaction already.
    if (database.isTransaction) database.exec('ROLLBACK')
    throw error
  }
}
