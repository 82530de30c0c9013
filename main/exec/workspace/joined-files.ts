import path from 'node:path'

const histories = ['.git', '.hg', '.jj', '.svn']
/** In the data of PostgreSQL, MySQL, MongoDB and Redis. */
const databaseMarks = ['PG_VERSION', 'ibdata1', 'WiredTiger', 'appendonly.aof.manifest']
/** A repository of git may have any name. */
const gitMarks = ['HEAD', 'objects', 'refs']

export const isHistory = (folder: string): boolean => histories.includes(path.basename(folder))

/**
 * Whether the files of a folder only hold together, by what lies right in it: as a history of commits, or the data of a
 * database. With one of them as it was before, all would be broken.
 */
export function areJoined(folder: string, entries: readonly string[]): boolean {
  const isIn = (name: string) => entries.includes(`${folder}/${name}`)
  return isHistory(folder) || databaseMarks.some(isIn) || gitMarks.every(isIn)
}
