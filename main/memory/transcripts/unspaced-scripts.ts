/** Scripts without blanks between words. The full-text index takes a whole sentence of them for one word. */
const scripts = ['Han', 'Hiragana', 'Katakana', 'Thai', 'Lao', 'Khmer', 'Myanmar']
const unspaced = `[${scripts.map((name) => `\\p{Script=${name}}`).join('')}]`
const sign = new RegExp(unspaced, 'gu')
const separatedSign = new RegExp(`(${unspaced}[\\[\\]]?) `, 'gu')

/** Between a word of another script and a sign. Korean has blanks between its words, but none behind an English one. */
const foreign = `[${[...scripts, 'Hangul'].map((name) => `\\p{Script=${name}}`).join('')}]`
const border = new RegExp(`(?=${foreign})(?<=[\\p{L}\\p{M}\\p{N}])(?<!${foreign}\\p{M}?)`, 'gu')
const narrowBlank = '\u200b'

/**
 * The text with each sign of such scripts as a word of its own: a word of theirs is then found as a phrase, also right behind
 * a word of another script.
 */
export const separateSigns = (text: string): string => separateFromEachOther(text.replace(border, narrowBlank))

/** As texts were written into the index before it knew that border. */
export const separateFromEachOther = (text: string): string => text.replace(sign, '$& ')

/** Undoes it, also with brackets around what was found. */
export const joinSigns = (text: string): string => text.replaceAll(narrowBlank, '').replace(separatedSign, '$1')

/** The words of a text that has no blanks between them. Others stay whole, such as "dev_port". */
export function wordsIn(text: string): string[] {
  if (text.search(sign) < 0) return [text]
  const segments = Array.from(segmenter.segment(text), ({ segment }) => segment)
  // A word that it doesn't know comes sign by sign.
  return segments
    .join(' ')
    .replace(/(?<!\S)(\S) (?=\S(?!\S))/gu, '$1')
    .split(' ')
}

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })
