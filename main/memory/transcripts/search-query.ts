import { separateFromEachOther, separateSigns } from './unspaced-scripts.ts'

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
      .map(([, quoted, word]) => (quoted ?? word ?? '').trim())
      .filter((term) => /[\p{L}\p{N}]/u.test(term) && term !== 'AND')
      .map(anyOf)
      .join(' AND ')
  )
}

function anyOf(term: string): string {
  const spellings = spellingsOf(term)
  const phrases = new Set(spellings.flatMap((text) => [separateSigns(text), separateFromEachOther(text)]))
  // Nearly every text has words that begin with a certain letter.
  const end = term.length > 1 ? '*' : ''
  const written = Array.from(phrases, (phrase) => `"${phrase.trim()}"${end}`)
  return written.length > 1 ? `(${written.join(' OR ')})` : written.join('')
}

/** A long term may have thousands. */
const mostOthers = 12

/** Letters that people write for each other, the plain one first. The index itself knows the accents of Latin ones. */
const exchanged = ['её', 'iı', 'اأإآ', 'αά', 'εέ', 'ηή', 'ιί', 'οό', 'υύ', 'ωώ']
const groupOf = new Map(exchanged.flatMap((letters) => Array.from(letters, (letter) => [letter, letters])))

function spellingsOf(term: string): string[] {
  const written = term.normalize().toLowerCase()
  const plain = Array.from(written, (letter) => groupOf.get(letter)?.[0] ?? letter)
  const others = plain
    .flatMap((letter, index) => Array.from(groupOf.get(letter)?.slice(1) ?? '', (other) => ({ index, other })))
    .slice(0, mostOthers)
    .map(({ index, other }) => plain.with(index, other).join(''))
  // On a Mac, the names of files have accents apart, and Korean ones the parts of each syllable.
  const apart = isLatin.test(written) ? written : written.normalize('NFD')
  return [written, apart, plain.join(''), plain.join('').replaceAll('i', 'ı'), ...others]
}

const isLatin = /^[\p{Script=Latin}\P{L}]*$/u
