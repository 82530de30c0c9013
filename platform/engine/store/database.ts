import { chmodSync, closeSync, openSync } from 'node:fs'
import { DatabaseSync, type SQLTagStore } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { Effect } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { Op } from '../contract/engine.ts'
import { openOrReplaceDamaged } from './damaged-database.ts'
import { migrations, neededSteps } from './migrations.ts'
import { writeOut } from './write-out.ts'

const ownerOnly = 0o600
const busyTimeoutMs = 3000
/**
 * In bytes. A turn changes a few rows in many places, and for each the whole page is written, twice. The usual size would
 * write twice as much. It counts for new files.
 */
const pageSize = 2048
/** SQLite's number for `auto_vacuum = INCREMENTAL`. */
const incremental = 2
const pagesAtOnce = 1000
/** What was stored may wait so long until it is on the disk. */
const unsafeMs = 500
/** Who reads at the end of the program must not hold it up. */
const closeTimeoutMs = 500

export interface Database {
  /** Tags for queries: ``sql.get`SELECT ... ${value}` `` binds the value and keeps the statement prepared. */
  readonly sql: Pick<SQLTagStore, 'all' | 'get' | 'iterate' | 'run'>
  /** Runs `change` in one transaction: all of it is stored when this returns, or none of it. May be nested. */
  readonly write: <A>(change: () => A) => A
  /** Runs `then` once the open transaction is stored, never if it fails; at once when none is open. */
  readonly afterCommit: (then: () => void) => void
  /** Gives some room that nothing needs any more back to the disk. Tells whether there is more. */
  readonly shrink: () => boolean
  readonly close: () => void
}

/** Opens the file, or makes it, and brings its tables up to date. */
export const openDatabase = (path: string): Database => openOrReplaceDamaged(path, open)

function open(path: string): Database {
  const inMemory = path === ':memory:'
  if (!inMemory) {
    closeSync(openSync(path, 'a', ownerOnly))
    chmodSync(path, ownerOnly)
  }
  const db = new DatabaseSync(path, { timeout: busyTimeoutMs, enableForeignKeyConstraints: true })
  const secure = inMemory ? () => {} : logKeeper(path)
  const { write, afterCommit } = transactions(db, secure)
  try {
    db.exec(`PRAGMA page_size = ${pageSize}; PRAGMA auto_vacuum = INCREMENTAL`)
    db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL')
    migrate(db, write)
    // No start gets on without these. Damage elsewhere spoils only a part.
    for (const table of ['session', 'inbox', 'accepted', 'shell', 'permission_rule']) db.exec(`SELECT * FROM ${table}`)
  } catch (error) {
    db.close()
    throw error
  }
  const tags = db.createTagStore()
  const sql: Database['sql'] = {
    all: tags.all.bind(tags),
    get: tags.get.bind(tags),
    iterate: tags.iterate.bind(tags),
    run(...query) {
      const result = tags.run(...query)
      secure()
      return result
    },
  }
  const countFree = () => Number(db.prepare('PRAGMA freelist_count').get()?.freelist_count)
  const shrink = () => {
    const before = countFree()
    db.exec(`PRAGMA incremental_vacuum(${pagesAtOnce})`)
    const left = countFree()
    return left > 0 && left < before
  }
  const close = () => {
    if (!inMemory) {
      letShrink(db)
      emptyLog(db)
    }
    db.close()
  }
  return { sql, write, afterCommit, shrink, close }
}

/**
 * Soon after each change, has the log written to the disk. Never the database itself: to close a second handle of that one
 * would free the locks of SQLite.
 */
function logKeeper(path: string): () => void {
  let isChanged = false
  let isAtWork = false
  const secure = async () => {
    isAtWork = true
    while (isChanged) {
      await sleep(unsafeMs, undefined, { ref: false })
      isChanged = false
      await writeOut(`${path}-wal`)
    }
    isAtWork = false
  }
  return () => {
    isChanged = true
    if (!isAtWork) void secure()
  }
}

/** An older file has to be written anew for it, once. At the end of the program that holds up nobody. */
function letShrink(db: DatabaseSync): void {
  try {
    if (db.prepare('PRAGMA auto_vacuum').get()?.auto_vacuum === incremental) return
    db.exec(`PRAGMA busy_timeout = ${closeTimeoutMs}; PRAGMA auto_vacuum = INCREMENTAL; VACUUM`)
  } catch {
    // Somebody else has it open, or there is no room for a second one. Another end will do.
  }
}

/** SQLite does it by itself only when nobody else has the file open. Without it a copy of the file alone lacks the last work. */
function emptyLog(db: DatabaseSync): void {
  try {
    db.exec(`PRAGMA busy_timeout = ${closeTimeoutMs}; PRAGMA wal_checkpoint(TRUNCATE)`)
  } catch {
    // A full disk. The next start finds everything in the log.
  }
}

/** Runs a synchronous piece of work on the store as an operation; what it throws becomes an `EngineError`. */
export const storeOp = <A>(run: () => A): Op<A> => Effect.try({ try: run, catch: storageError })

/** The same for work that also reads or writes files. */
export const storePromise = <A>(run: () => Promise<A>): Op<A> => Effect.tryPromise({ try: run, catch: storageError })

const storageError = (cause: unknown): EngineError =>
  cause instanceof EngineError
    ? cause
    : new EngineError({ code: 'storage', message: `The session database failed: ${messageOf(cause)}`, cause })

function transactions(db: DatabaseSync, secure: () => void): Pick<Database, 'write' | 'afterCommit'> {
  let waiting: (() => void)[] | undefined
  return {
    write(change) {
      if (waiting) return change()
      // Another part of the program writes to the same file: IMMEDIATE waits for its turn at the start, where
      // waiting works, instead of failing at the first write.
      db.exec('BEGIN IMMEDIATE')
      const committed: (() => void)[] = []
      waiting = committed
      let result: ReturnType<typeof change>
      try {
        result = change()
        db.exec('COMMIT')
      } catch (error) {
        if (db.isTransaction) db.exec('ROLLBACK')
        throw error
      } finally {
        waiting = undefined
      }
      secure()
      for (const then of committed) then()
      return result
    },
    afterCommit(then) {
      if (waiting) waiting.push(then)
      else then()
    },
  }
}

/**
 * Runs the steps that the file lacks. Whoever goes back to yesterday's program takes the file along, so `engine_schema` tells
 * how many steps a program has to know for it, and `engine_steps` how many it has had. They are tables of our own: the file's
 * `user_version` belongs to whoever made the file first.
 */
function migrate(db: DatabaseSync, write: Database['write']): void {
  const numberIn = (table: string) => Number(db.prepare(`SELECT max(version) AS version FROM ${table}`).get()?.version)
  const note = (table: string, version: number) => {
    if (numberIn(table) !== version) db.exec(`DELETE FROM ${table}; INSERT INTO ${table} VALUES (${version})`)
  }
  write(() => {
    for (const table of ['engine_schema', 'engine_steps']) {
      db.exec(`CREATE TABLE IF NOT EXISTS ${table} (version INTEGER NOT NULL) STRICT`)
    }
    const needed = numberIn('engine_schema')
    if (needed > migrations.length) {
      throw new EngineError({ code: 'storage', message: 'The session database was written by a newer version.' })
    }
    // Some programs know only the first table, and have told there how far they came.
    const done = needed > neededSteps ? needed : Math.max(needed, numberIn('engine_steps'))
    if (done > migrations.length) return
    for (const step of migrations.slice(done)) step(db)
    note('engine_schema', neededSteps)
    note('engine_steps', migrations.length)
  })
}

function messageOf(cause: unknown): string {
  const message = cause instanceof Error ? cause.message : String(cause)
  return message === 'disk I/O error' ? `${message}. Perhaps there is no room left.` : message
}
