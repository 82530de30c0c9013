import { codeInLine } from '#platform/page/index.ts'
import { codeBlock } from './formulas.ts'

/**
 * Where a row has more cells than its table has columns, the last ones would not be shown. Most often a stroke in code has
 * cut a cell in two, as in `string | null`; otherwise, what is left over joins the last cell.
 */
export const withWholeRows = (text: string): string =>
  text.includes('|')
    ? text.replace(codeOrTable, (whole, _fence, head?: string, line = '', rows = '') => {
        if (head === undefined) return whole
        const columns = cellsOf(line).length
        return `${wholeRow(head, columns)}\n${line}${rows.replace(/.+/g, (row: string) => wholeRow(row, columns))}`
      })
    : text

/** The line below the head of a table tells its columns. */
const table = /^( {0,3}(?! )(?=.*\|).*)\n((?=.*\|)[ >]*\|?(?:[ \t]*:?-+:?[ \t]*(?:\||$))+[ \t]*)((?:\n(?=.*\|).*)*)/
const codeOrTable = new RegExp(`${codeBlock.source}|${table.source}`, 'gm')

function wholeRow(row: string, columns: number): string {
  if (cellsOf(row).length <= columns) return row
  const joined = row.replace(codeInLine, (code) => code.replace(stroke, '\\|'))
  const lost = cellsOf(joined).slice(columns)
  if (lost.every((cell) => cell.trim() === '')) return joined
  const [start, end] = insideOf(joined)
  let cell = 0
  const cells = joined.slice(start, end).replace(stroke, () => (++cell < columns ? '|' : '\\|'))
  return joined.slice(0, start) + cells + joined.slice(end)
}

const cellsOf = (row: string) => row.slice(...insideOf(row)).split(stroke)

/** Where the cells begin and end: a row may have strokes around it. */
const insideOf = (row: string): [start: number, end: number] => [
  /^[ \t>]*\|?/.exec(row)![0].length,
  row.trimEnd().replace(/(?<!\\)\|$/, '').length,
]

const stroke = /(?<!\\)\|/g
