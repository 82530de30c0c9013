import { isLocalEnvelope, openLocalEnvelope, sealLocalEnvelope } from './keys/local-envelope.ts'

type Columns<Name extends string> = { readonly [Column in Name]?: string | null }

/** How a table keeps what nobody else should read. Without a key its texts lie open. */
export interface SealedColumns<Name extends string> {
  seal<Row extends Columns<Name>>(id: string, row: Row): Row
  /** `isOpen`: the row was written before there was a key, and has to be sealed. Fails for a sealed row without the key. */
  open<Row extends Columns<Name>>(id: string, row: Row): { readonly row: Row; readonly isOpen: boolean }
}

/** `file` is the database's name. An envelope only opens in the row that it was sealed for. */
export function sealedColumns<Name extends string>({
  key,
  file,
  table,
  columns,
}: {
  readonly key?: Uint8Array
  readonly file: string
  readonly table: string
  readonly columns: readonly Name[]
}): SealedColumns<Name> {
  const place = (id: string) => [file, table, id].join('\0')
  const change = <Row extends Columns<Name>>(row: Row, each: (text: string) => string): Row => {
    const texts = columns.flatMap((column) => {
      const text = row[column]
      return typeof text === 'string' ? [[column, each(text)]] : []
    })
    return { ...row, ...Object.fromEntries(texts) }
  }
  return {
    seal: (id, row) => (key ? change(row, (text) => sealLocalEnvelope(key, place(id), text)) : row),
    open(id, row) {
      const isSealed = (column: Name) => isLocalEnvelope(row[column])
      if (!key && columns.some(isSealed)) throw new Error(`Encrypted ${file} column in ${table} requires localKey`)
      const isOpen = key !== undefined && columns.some((column) => typeof row[column] === 'string' && !isSealed(column))
      return { row: change(row, (text) => openLocalEnvelope(key, place(id), text)), isOpen }
    },
  }
}
