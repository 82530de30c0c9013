import type { OldLanguage } from './common-words.ts'
import { likelihood, neighboursIn, pairsIn } from './usual-neighbours.ts'

/** Encodings with one byte for each letter, by the languages that are written so. */
const languagesOf = {
  'windows-1252': ['en', 'de', 'fr', 'es', 'pt', 'it', 'nl', 'sv', 'da', 'nb', 'fi', 'is', 'ca'],
  'windows-1250': ['pl', 'cs', 'sk', 'hu', 'hr', 'sl', 'ro'],
  'iso-8859-2': ['pl', 'cs', 'sk', 'hu', 'hr', 'sl', 'ro'],
  'windows-1251': ['ru', 'uk', 'bg', 'sr', 'be', 'mk'],
  'koi8-r': ['ru'],
  'koi8-u': ['uk'],
  'windows-1253': ['el'],
  'windows-1254': ['tr'],
  'windows-1255': ['he'],
  'windows-1256': ['ar', 'fa'],
  'windows-1257': ['lt', 'lv', 'et'],
  'windows-874': ['th'],
} as const satisfies Record<string, readonly OldLanguage[]>
type ByteEncoding = keyof typeof languagesOf
const byteEncodings = Object.keys(languagesOf) as ByteEncoding[]

/** Those whose signs may have two bytes, in the order in which they are told apart. */
const pairEncodings = ['shift_jis', 'big5', 'euc-jp', 'euc-kr', 'gbk'] as const

/** What programs wrote before Unicode, and spreadsheets still do: each has the letters of some countries. */
export const oldEncodings = [...byteEncodings, ...pairEncodings] as const
export type OldEncoding = (typeof oldEncodings)[number]
/** How a text file is written, as `TextDecoder` calls it. */
export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | OldEncoding

export const hasPairs = (encoding: OldEncoding): boolean => pairEncodings.some((one) => one === encoding)

/** In bytes. From so much, beginning with the first letter beyond ASCII, old encodings are told apart. */
const sampleSize = 128 * 1024
/** In bytes. So much of them tells the language of words, and whether signs have two bytes. */
const wordsSize = 1024
const signsSize = 16 * 1024

/** How much more usual an encoding is than others, as a logarithm. A few letters could be in any of them. */
const headStarts: Partial<Record<ByteEncoding, number>> = {
  'windows-1252': 2,
  'iso-8859-2': -2,
  'koi8-r': -4,
  'koi8-u': -4,
  'windows-1254': -2,
  'windows-1257': -2,
}
const headStartOfOwnLanguage = 3
/** If two letters beyond ASCII fit each other less than this in all languages, they are one sign. */
const leastLikely = -9

/** How a text is written, by its letters. "utf-8" also stands for what is no text. Pages use this, too. */
export function guessEncoding(text: Uint8Array): TextEncoding {
  // Some programs of Windows write UTF-16, and say so in the first two bytes.
  if (text[0] === 0xff && text[1] === 0xfe) return 'utf-16le'
  if (text[0] === 0xfe && text[1] === 0xff) return 'utf-16be'
  const longestWord = 20
  const first = Math.max(0, text.findIndex((byte) => byte > 0x7f) - longestWord)
  const sample = text.subarray(first, first + sampleSize)
  // A few broken letters don't make a text old.
  if (text.includes(0) || !isMostly(new TextDecoder().decode(sample), /\uFFFD/g)) return 'utf-8'

  const signs = sample.subarray(0, signsSize)
  if (isShiftJIS(signs)) return 'shift_jis'
  const { encoding, fit } = likeliest(oldWordsOf(sample))
  return (fit < leastLikely && pairEncodingOf(signs)) || encoding
}

/** Whose neighbouring letters are the most usual ones in one of its languages, and how well those beyond ASCII fit. */
function likeliest(words: Uint8Array): { readonly encoding: ByteEncoding; readonly fit: number } {
  const [ownLanguage] = navigator.language.split('-')
  let best = { encoding: 'windows-1252' as ByteEncoding, fit: 0, score: -Infinity }
  for (const encoding of byteEncodings) {
    const read = readStrictly(words, encoding)
    // Only this one has codes that nobody uses.
    if (!read || (encoding !== 'windows-1252' && /[\x80-\x9F]/.test(read))) continue
    if (encoding === 'iso-8859-2' && quotations.test(read)) continue
    const pairs = pairsIn(read)
    for (const language of languagesOf[encoding]) {
      const neighbours = neighboursIn(language)
      let score =
        (headStarts[encoding] ?? 0) + (pairs.length > 0 && language === ownLanguage ? headStartOfOwnLanguage : 0)
      let [fit, beyond] = [0, 0]
      for (const pair of pairs) {
        const likely = pair.count * likelihood(pair, neighbours)
        score += likely
        if (!pair.isBeyond) continue
        fit += likely
        beyond += pair.count
      }
      if (score > best.score) best = { encoding, fit: fit / Math.max(1, beyond), score }
    }
  }
  return best
}

/** "«%s»" in ISO-8859-2. Hardly any word begins with the large letter. */
const quotations = /^(?:[^Ťť]*Ť[^Ťť]*ť)+[^ť]*$/

/** The words that have a letter beyond ASCII. */
function oldWordsOf(sample: Uint8Array): Uint8Array {
  const words: number[] = []
  let start = 0
  let isOld = false
  for (let index = 0; index <= sample.length && words.length < wordsSize; index++) {
    const byte = sample[index] ?? 0
    if (byte > 0x7f) isOld = true
    else if (!isLetter(byte)) {
      if (isOld) words.push(...sample.subarray(start, Math.min(index, start + wordsSize)), 0x20)
      start = index + 1
      isOld = false
    }
  }
  return Uint8Array.from(words)
}

const isLetter = (byte: number) => (byte >= 0x41 && byte <= 0x5a) || (byte >= 0x61 && byte <= 0x7a)

/** Its usual signs begin with bytes that hardly anybody else uses, and not in rows. */
function isShiftJIS(sample: Uint8Array): boolean {
  const beyond = sample.filter((byte) => byte > 0x7f)
  const usual = beyond.filter((byte) => byte < 0xa0)
  return 3 * usual.length > beyond.length && isMostly(readStrictly(sample, 'shift_jis'), /[ぁ-ヿ一-鿿]{2,}/g)
}

/** Half of what Koreans write. In a Chinese text that is read as Korean, any syllable is as frequent. */
const usualSyllables =
  /[이다는의을에가하고한지로사도를인기은서어리아정부시자나대수과일보그전원해스라니으있제동상장주만선조여구비트안경오신면용게화성무들관교유위내개계소요공모실러년간회세생우적방발연물미산할습없것명현단후중문음합입않]/g

/** For a text whose letters beyond ASCII are halves of signs. */
function pairEncodingOf(sample: Uint8Array): OldEncoding | undefined {
  if (!isMostly(readStrictly(sample, 'windows-1252'), /[^\0-\x7F]{2,}/g)) return undefined
  const encoding = pairEncodings.slice(1).find((one) => {
    const read = readStrictly(sample, one)
    const has = (signs: RegExp, share: number) => countIn(read, signs) > share * countIn(read, /[^\0-\x7F]+/g)
    if (!read) return false
    if (one === 'big5') return hasManyHalvesInASCII(sample)
    if (one === 'euc-jp') return has(/[ぁ-ヿ]/g, 0.1)
    return one === 'gbk' || has(usualSyllables, 0.33)
  })
  // Within a word of other letters, a sign would be two of these.
  const signs = /[^\0-\x7F]{2,}|(?<![a-z])[^\0-\x7F](?![a-z])/g
  return encoding && isMostly(readStrictly(sample, encoding), signs) ? encoding : undefined
}

/** Only Big5 has many signs whose second half is a byte of ASCII. */
function hasManyHalvesInASCII(sample: Uint8Array): boolean {
  let [signs, inASCII] = [0, 0]
  for (let index = 0; index < sample.length - 1; index++) {
    if (sample[index]! <= 0x7f) continue
    signs++
    index++
    if (sample[index]! >= 0x40 && sample[index]! <= 0x7f) inASCII++
  }
  return 10 * inASCII > signs
}

/** "" for what can't be written so. The last letter may be cut. */
function readStrictly(bytes: Uint8Array, encoding: OldEncoding): string {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: true })
  } catch {
    return ''
  }
}

/** Whether most of the characters beyond ASCII belong to what the pattern finds. */
const isMostly = (text: string, pattern: RegExp): boolean => 2 * countIn(text, pattern) > countIn(text, /[^\0-\x7F]+/g)

const countIn = (text: string, runs: RegExp) => text.length - text.replace(runs, '').length
