import { existsSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

/** Whether a crash has left work that the next start of the engine takes up. Tells it without starting one. */
export function wasCutOff(databasePath: string): boolean {
  if (!existsSync(databasePath)) return false
  try {
    using db = new DatabaseSync(databasePath)
    const left = "SELECT 1 FROM accepted UNION ALL SELECT 1 FROM session WHERE state = 'running'"
    return db.prepare(left).get() !== undefined
  } catch {
    return false // damaged, or of a version that has no such tables
  }
}
