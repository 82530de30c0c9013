import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { EngineError } from '../contract/common.ts'
import { newID } from '../ids.ts'
import { longAcceptedEnd } from './damaged-database.ts'
import type { Database } from './database.ts'
import { jsonInPieces, textLength } from './json-in-pieces.ts'

/** What was said and isn't in a session yet. Its owner knows what the texts mean. */
export interface AcceptedPrompts {
  /** Gives its id once it is kept, as JSON. */
  readonly add: (prompt: object) => Promise<string>
  /** All, oldest first. To be called before anything is added. */
  readonly left: () => Promise<readonly AcceptedPrompt[]>
  /** To be called in the transaction that stores the message. Throws when another message has taken it. */
  readonly take: (id: string) => void
}

export interface AcceptedPrompt {
  readonly id: string
  readonly prompt: string
}

/** In characters. To write a longer row would hold everything else up. */
const longestRow = 100_000

interface Row {
  id: string
  prompt: string | null
  file: string | null
}

/** Long ones lie in files beside the database. */
export function makeAcceptedPrompts({ sql, afterCommit }: Database, databasePath: string): AcceptedPrompts {
  const folder = databasePath + longAcceptedEnd
  const remove = (file: string) => void rm(join(folder, file), { force: true }).catch(() => {}) // the next start does it

  return {
    async add(prompt) {
      const id = newID('acc')
      const isShort = textLength(prompt) <= longestRow || databasePath === ':memory:'
      const file = isShort ? null : `${id}.json`
      if (file) {
        await mkdir(folder, { recursive: true, mode: 0o700 })
        await writeFile(join(folder, file), jsonInPieces(prompt), { mode: 0o600, flush: true })
      }
      sql.run`INSERT INTO accepted (id, prompt, file) VALUES (${id}, ${isShort ? JSON.stringify(prompt) : null}, ${file})`
      return id
    },
    async left() {
      const rows = sql.all`SELECT id, prompt, file FROM accepted ORDER BY id` as unknown as Row[]
      const files = await readdir(folder).catch(() => [])
      for (const name of files) if (!rows.some(({ file }) => file === name)) remove(name)
      const prompts: AcceptedPrompt[] = []
      for (const { id, file, prompt } of rows) {
        const text = file ? await readFile(join(folder, file), 'utf8').catch(() => null) : prompt
        if (text !== null) prompts.push({ id, prompt: text })
        else sql.run`DELETE FROM accepted WHERE id = ${id}`
      }
      return prompts
    },
    take(id) {
      const row = sql.get`DELETE FROM accepted WHERE id = ${id} RETURNING file`
      if (!row) throw new EngineError({ code: 'not_found', message: `No accepted prompt ${id} waits.` })
      if (row.file) afterCommit(() => remove(String(row.file)))
    },
  }
}
