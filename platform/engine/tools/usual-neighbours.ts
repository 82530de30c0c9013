import { commonWords, type OldLanguage } from './common-words.ts'

/** How often letters stand beside each other in a language. */
export interface Neighbours {
  /** Of letters by their codes, and of pairs of them by `keyOf`; a blank is where a word begins or ends. */
  readonly counts: ReadonlyMap<number, number>
  /** All pairs, and those with a letter beyond ASCII. */
  readonly pairs: number
  readonly beyond: number
}

const known = new Map<OldLanguage, Neighbours>()

export function neighboursIn(language: OldLanguage): Neighbours {
  let neighbours = known.get(language)
  if (!neighbours) {
    neighbours = count(` ${commonWords[language]} `)
    known.set(language, neighbours)
  }
  return neighbours
}

function count(text: string): Neighbours {
  const counts = new Map<number, number>()
  const add = (key: number) => counts.set(key, (counts.get(key) ?? 0) + 1)
  let beyond = 0
  for (let index = 1; index < text.length; index++) {
    const [first, second] = [text.charCodeAt(index - 1), text.charCodeAt(index)]
    add(keyOf(first, second))
    add(second)
    if (first > lastOfASCII || second > lastOfASCII) beyond++
  }
  return { counts, pairs: text.length, beyond }
}

/** Numbers are counted much faster than texts. */
const keyOf = (first: number, second: number) => (first << 16) | second
const lastOfASCII = 0x7f

/** A text as its pairs are counted: "’" is any sign that is usual in each language. */
const lettersIn = (text: string): string =>
  text
    // KOI8-R has the large letters where others have the small ones.
    .replace(/(?<=\p{Ll})(?=\p{Lu})[^\0-\x7F]/gu, '¤')
    .toLowerCase()
    .replace(usualSigns, '’')
    .replace(/[\0-@[-`{-\x7F]+/g, ' ')

/** Within words they aren't usual, and "¿" only begins them. */
const usualSigns =
  /(?<!\p{L})[’‘“”„‚«»‹›–—…°€£§•·־\xA0¡¿×²³½¼ºª№±µ]|[’‘“”„‚«»‹›–—…°€§•·™®©־\xA0ºª](?!\p{L})|(?<=m)[²³]/gu

/** Two letters side by side in a text, or the beginning or end of a word. */
export interface Pair {
  readonly text: string
  /** How often they are. */
  readonly count: number
  readonly isBeyond: boolean
  /** How likely they are wherever that doesn't depend on the language. */
  readonly anywhere?: number
}

const isBeyond = (text: string): boolean => /[^\0-\x7F]/.test(text)

const usualSign = Math.log(2e-3)
/** Nobody writes a small Latin letter beside a Greek one. */
const mixed = /[a-z][\u0370-\u0E7F]|[\u0370-\u0E7F][a-z]/
const mixedLetters = Math.log(1e-8)

/** One that stands alone says nothing: "è" is a word, and so is "и". */
export function pairsIn(words: string): readonly Pair[] {
  const pairs = new Map<string, number>()
  for (const word of lettersIn(words).split(' ')) {
    if (word.length < 2) continue
    const whole = ` ${word} `
    for (let index = 1; index < whole.length; index++) {
      const pair = whole.slice(index - 1, index + 1)
      pairs.set(pair, (pairs.get(pair) ?? 0) + 1)
    }
  }
  return [...pairs].map(([text, count]) => {
    const anywhere = text.includes('’') ? usualSign : mixed.test(text) ? mixedLetters : undefined
    return { text, count, isBeyond: anywhere !== usualSign && isBeyond(text), anywhere }
  })
}

/** How likely a pair is that isn't among the words of a language, if both letters are. */
const unseen = 0.3
/** Instead of how often a letter is there that the language doesn't have. */
const foreign = 0.002

/** The logarithm of how likely a pair is in a language, among those that do or don't have a letter beyond ASCII. */
export function likelihood({ anywhere, isBeyond, text }: Pair, { beyond, counts, pairs }: Neighbours): number {
  if (anywhere !== undefined) return anywhere
  const [first, second] = [text.charCodeAt(0), text.charCodeAt(1)]
  const chance = ((counts.get(first) ?? foreign) * (counts.get(second) ?? foreign)) / pairs
  const all = isBeyond ? beyond + 20 : pairs - beyond
  return Math.log(((counts.get(keyOf(first, second)) ?? 0) + unseen * chance) / all)
}
