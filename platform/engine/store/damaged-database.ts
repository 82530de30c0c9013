import { existsSync, renameSync } from 'node:fs'

const sqliteCorrupt = 11
const sqliteNotADatabase = 26

/** The database and what SQLite writes beside it. */
export const databaseFileEnds = ['', '-wal', '-shm']

/**
 * Opens a database. A damaged file would fail each time: it's put aside for a new one, and stays there in case that
 * something can be saved from it.
 */
export function openOrReplaceDamaged<Database>(file: string, open: (file: string) => Database): Database {
  try {
    return open(file)
  } catch (error) {
    if (!isDamage(error)) throw error
    const damaged = `${file}.damaged-${Date.now()}`
    console.error(`${file} is damaged. It is kept as ${damaged}.`)
    for (const end of databaseFileEnds) {
      if (existsSync(file + end)) renameSync(file + end, damaged + end)
    }
    return open(file)
  }
}

/** The lowest byte is the kind of error, the rest says more about it. */
const isDamage = (error: unknown) =>
  [sqliteCorrupt, sqliteNotADatabase].includes(((error as { errcode?: number }).errcode ?? 0) & 0xff)
