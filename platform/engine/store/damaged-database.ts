import { existsSync, renameSync } from 'node:fs'

const sqliteCorrupt = 11
const sqliteNotADatabase = 26

/** The database and what SQLite writes beside it. */
export const databaseFileEnds = ['', '-wal', '-shm']
/** The folders in which the engine keeps what is too long for its database. */
export const longMessagesEnd = '-messages'
export const longAcceptedEnd = '-accepted'

/**
 * Opens a database. A damaged file would fail each time: it's put aside for a new one, and stays there in case that
 * something can be saved from it. `save` may try that at once.
 */
export function openOrReplaceDamaged<Database>(
  file: string,
  open: (file: string) => Database,
  save?: (database: Database, damagedFile: string) => void,
): Database {
  try {
    return open(file)
  } catch (error) {
    if (!isDamage(error)) throw error
    const damaged = `${file}.damaged-${Date.now()}`
    console.error(`${file} is damaged. It is kept as ${damaged}.`)
    for (const end of [...databaseFileEnds, longMessagesEnd, longAcceptedEnd]) {
      if (existsSync(file + end)) renameSync(file + end, damaged + end)
    }
    const database = open(file)
    save?.(database, damaged)
    return database
  }
}

/** The lowest byte is the kind of error, the rest says more about it. */
export const isDamage = (error: unknown) =>
  [sqliteCorrupt, sqliteNotADatabase].includes(((error as { errcode?: number }).errcode ?? 0) & 0xff)
