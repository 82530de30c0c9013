import { separateSigns } from './unspaced-scripts.ts'

/** A term: what stands between blanks, or between quotes. */
const terms = /"([^"]*)"|([^\s"]+)/g

/**
 * A search as people and models write it, in SQLite's full-text language: every term must occur, if only as the
 * beginning of a word. Empty when there is nothing to look for.
 */
export function normalizeFtsQuery(query: string): string {
  return (
    // SQLite reads no further than a NUL.
    [...query.replaceAll('\0', ' ').matchAll(terms)]
      .map(([, quoted, word]) => separateSigns(quoted ?? word ?? '').trim())
      .filter((term) => /[\p{L}\p{N}]/u.test(term) && term !== 'AND')
      // Nearly every text has words that begin with a certain letter.
      .map((term) => (term.length > 1 ? `"${term}"*` : `"${term}"`))
      .join(' ')
  )
}
