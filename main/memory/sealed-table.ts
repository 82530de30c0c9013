import type { DatabaseSync } from 'node:sqlite'
import { type SealedColumns, sealedColumns } from './sealed-columns.ts'

type Value = string | number | null

export interface SealedTableOptions<Row> {
  /** The database's name, which sealed texts are bound to. */
  readonly file: string
  readonly table: string
  readonly id: keyof Row & string
  /** Those that nobody else should read. */
  readonly columns: readonly (keyof Row & string)[]
  readonly key?: Uint8Array
}

/** Rows whose texts are sealed on the disk. Names of tables and columns, and conditions, come from the program alone. */
export class SealedTable<Row extends Readonly<Record<string, Value>>> {
  readonly #database: DatabaseSync
  readonly #table: string
  readonly #id: keyof Row & string
  readonly #sealed: SealedColumns<string>

  constructor(database: DatabaseSync, { id, ...options }: SealedTableOptions<Row>) {
    this.#database = database
    this.#table = options.table
    this.#id = id
    this.#sealed = sealedColumns(options)
  }

  find(id: string): Row | undefined {
    return this.rows(`WHERE ${this.#id} = ?`, id.trim()).next().value
  }

  /** One after the other, so that who has found enough opens no more of them. */
  *rows(condition: string, ...values: Value[]): Generator<Row, undefined> {
    for (const row of this.#database.prepare(`SELECT * FROM ${this.#table} ${condition}`).all(...values)) {
      yield this.#open(row as Row)
    }
  }

  /** Fails when there is such a row. */
  insert(row: Row): void {
    this.#write(row, '')
  }

  /** Replaces the row with the same id, if there is one. */
  save(row: Row): void {
    const changes = Object.keys(row).map((column) => `${column} = excluded.${column}`)
    this.#write(row, `ON CONFLICT (${this.#id}) DO UPDATE SET ${changes.join(', ')}`)
  }

  /** Tells whether there was such a row. */
  remove(id: string): boolean {
    const { changes } = this.#database.prepare(`DELETE FROM ${this.#table} WHERE ${this.#id} = ?`).run(id.trim())
    return changes > 0
  }

  #write(row: Row, otherwise: string): void {
    const columns = Object.keys(row)
    const values = columns.map(() => '?').join(', ')
    const sealed = this.#sealed.seal(String(row[this.#id]), textsOf(row))
    this.#database
      .prepare(`INSERT INTO ${this.#table} (${columns.join(', ')}) VALUES (${values}) ${otherwise}`)
      .run(...columns.map((column) => sealed[column] ?? row[column] ?? null))
  }

  #open(stored: Row): Row {
    const { isOpen, row: texts } = this.#sealed.open(String(stored[this.#id]), textsOf(stored))
    const row = { ...stored, ...texts }
    if (isOpen) this.save(row) // written before there was a key
    return row
  }
}

const textsOf = (row: object): Record<string, string> =>
  Object.fromEntries(Object.entries(row).filter((column): column is [string, string] => typeof column[1] === 'string'))

/** What a column says, or the first of what it could say. */
export const oneOf = <Choice extends string>(choices: readonly [Choice, ...Choice[]], stored: string): Choice =>
  choices.find((choice) => choice === stored) ?? choices[0]

/** Whether the cloud has it, too. */
export const syncStates = ['local_only', 'pending_sync', 'synced'] as const
export type SyncState = (typeof syncStates)[number]
