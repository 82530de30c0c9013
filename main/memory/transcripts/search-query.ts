import { separateFromEachOther, separateSigns } from './unspaced-scripts.ts'

/** A term: what stands between blanks, or between quotes. */
const terms = /"([^"]*)"|([^\s"]+)/g

/**
 * A search as people and models write it, in SQLite's full-text language: every term must occur, if only as the
 * beginning of a word. Empty when there is nothing to look for.
 */
export function normalizeFtsQuery(query: string): string {
  return (
    // SQLite reads no further than a NUL, and a wide quotation mark would come out as a narrow one.
    [...query.replaceAll('\0', ' ').replaceAll('＂', '"').matchAll(terms)]
      .map(([, quoted, word]) => (quoted ?? word ?? '').trim())
      .filter((term) => /[\p{L}\p{N}]/u.test(term) && term !== 'AND')
      .map(anyOf)
      .join(' AND ')
  )
}

function anyOf(term: string): string {
  const spellings = spellingsOf(term)
  // Nearly every text has words that begin with a certain letter.
  const end = term.length > 1 ? '*' : ''
  const either = (texts: readonly string[]) => {
    const phrases = new Set(texts.flatMap((text) => [separateSigns(text), separateFromEachOther(text)]))
    const written = Array.from(phrases, (phrase) => `"${phrase.trim()}"${end}`)
    return written.length > 1 ? `(${written.join(' OR ')})` : written.join('')
  }
  const [found, others] = [either(spellings), either(spellings.map(behindArticle))]
  // Each form that a text has counts: with both, any long text would come before one that is named so.
  return found === others ? found : `(${found} OR (${others} NOT ${found}))`
}

/** Hebrew and Arabic write "the" and its word as one. */
const behindArticle = (text: string): string =>
  text.replace(/(?<!\S)(?=\p{Script=Hebrew})/gu, 'ה').replace(/(?<!\S)(?=\p{Script=Arabic})/gu, 'ال')

/** A long term may have thousands. */
const mostOthers = 12

/** What people write for each other, the plain one first. The index itself knows the accents of Latin letters. */
const exchanged = [
  ...['её', 'iı', 'اأإآ', 'αά', 'εέ', 'ηή', 'ιί', 'οό', 'υύ', 'ωώ'].map((all) => [...all]),
  ['ss', 'ß'],
]
const groupOf = new Map(exchanged.flatMap((letters) => letters.map((letter) => [letter, letters])))
const letterOrGroup = /ss|./gsu

function spellingsOf(term: string): string[] {
  const written = term.normalize().toLowerCase()
  // Japanese methods write wide letters.
  const narrow = written.normalize('NFKC').toLowerCase()
  const plain = Array.from(narrow.matchAll(letterOrGroup), ([letter]) => groupOf.get(letter)?.[0] ?? letter)
  const others = plain
    .flatMap((letter, index) => (groupOf.get(letter)?.slice(1) ?? []).map((other) => ({ index, other })))
    .slice(0, mostOthers)
    .map(({ index, other }) => plain.with(index, other).join(''))
  // On a Mac, the names of files have accents apart, and Korean ones the parts of each syllable.
  const apart = isLatin.test(written) ? written : written.normalize('NFD')
  return [written, apart, plain.join(''), plain.join('').replaceAll('i', 'ı'), ...others]
}

const isLatin = /^[\p{Script=Latin}\P{L}]*$/u
