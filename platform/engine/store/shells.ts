/*
 * Keeps shells as rows of one table: the whole info as JSON, and beside it the columns that are
 * filled from it or hold what it lacks.
 */
import type { ShellInfo } from '../contract/records.ts'
import type { Store, StoredShell } from '../parts.ts'
import type { Database } from './database.ts'

export function makeShellStore({ sql }: Database): Store['shells'] {
  return {
    list: () =>
      sql.all`SELECT background, started, data FROM shell ORDER BY id`.map(
        (row): StoredShell => ({
          info: JSON.parse(String(row.data)) as ShellInfo,
          background: row.background === 1,
          ...(row.started !== null && { processStarted: Number(row.started) }),
        }),
      ),
    // Values go in by position, so their order must match the table's columns. An id that is
    // already there has its row replaced. A missing `processStarted` becomes NULL, and `list` then
    // leaves the field out.
    save: ({ info, background, processStarted }) =>
      void sql.run`INSERT OR REPLACE INTO shell VALUES (${info.id}, ${info.sessionID}, ${background ? 1 : 0},
        ${info.pid ?? null}, ${processStarted ?? null}, ${JSON.stringify(info)})`,
    remove: (id) => void sql.run`DELETE FROM shell WHERE id = ${id}`,
  }
}
