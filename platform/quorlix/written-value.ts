/** Whoever throws it has met something that makes no sense. */
class Unreadable extends Error {}

const gemmaQuote = '<|"|>'
const quotes = [gemmaQuote, '"', "'"]
const words: Readonly<Record<string, unknown>> = {
  true: true,
  True: true,
  false: false,
  False: false,
  null: null,
  None: null,
}
const escapes: Readonly<Record<string, string>> = {
  n: '\n',
  r: '\r',
  t: '\t',
  b: '\b',
  f: '\f',
  '/': '/',
  '\\': '\\',
}

/**
 * Reads values as models write them: as JSON, as Python has them, or with names that stand in no quotation marks. It mends
 * only what leaves no doubt about a value.
 */
export class ValueReader {
  readonly #text: string
  #at: number
  #isWhole = true

  constructor(text: string, at: number) {
    this.#text = text
    this.#at = at
  }

  get at() {
    return this.#at
  }

  /** False when the text ended before the value did. */
  get isWhole() {
    return this.#isWhole
  }

  /** Undefined for what can't be read. */
  read(): unknown {
    try {
      return this.#value()
    } catch (error) {
      // The second is for a model that opens one bracket after the other.
      if (error instanceof Unreadable || error instanceof RangeError) return undefined
      throw error
    }
  }

  #value(): unknown {
    this.#take(/\s*/y)
    const sign = this.#text[this.#at]
    if (sign === '{') return Object.fromEntries(this.#list('}', () => this.#member(/\s*:/y)))
    if (sign === '(') return Object.fromEntries(this.#list(')', () => this.#member(/\s*=/y)))
    if (sign === '[') return this.#list(']', () => this.#value())
    const text = this.#quoted()
    if (text !== undefined) return text
    const word = this.#take(/[\w.+-]+/y) ?? ''
    if (Object.hasOwn(words, word)) return words[word]
    if (/^-?\d+(\.\d+)?(e[+-]?\d+)?$/i.test(word)) return Number(word)
    throw new Unreadable()
  }

  #member(separator: RegExp): [string, unknown] {
    this.#take(/\s*/y)
    const name = this.#quoted() ?? this.#take(/[\w-]+/y)
    if (name === undefined || this.#take(separator) === undefined) throw new Unreadable()
    return [name, this.#value()]
  }

  #list<Item>(end: string, readItem: () => Item): Item[] {
    const items: Item[] = []
    this.#at++
    for (let goesOn = true; !this.#closes(end); goesOn = this.#take(/\s*,/y) !== undefined) {
      if (!goesOn) throw new Unreadable()
      items.push(readItem())
    }
    return items
  }

  /** A closing bracket may be missing before another one, before a mark, and at the end. */
  #closes(end: string): boolean {
    this.#take(/\s*/y)
    const rest = this.#text.slice(this.#at, this.#at + gemmaQuote.length)
    if (rest.startsWith(end)) this.#at++
    else if (rest === '') this.#isWhole = false
    else return /^([\]})<]|```)/.test(rest) && rest !== gemmaQuote
    return true
  }

  #quoted(): string | undefined {
    const quote = quotes.find((quote) => this.#text.startsWith(quote, this.#at))
    if (!quote) return
    const start = this.#at + quote.length
    let end = this.#text.indexOf(quote, start)
    while (end >= 0 && quote !== gemmaQuote && this.#isEscaped(end)) end = this.#text.indexOf(quote, end + 1)
    if (end < 0) {
      this.#isWhole = false
      throw new Unreadable()
    }
    this.#at = end + quote.length
    const text = this.#text.slice(start, end)
    return quote === gemmaQuote ? text : unescaped(text, quote)
  }

  #isEscaped(at: number): boolean {
    let start = at
    while (this.#text[start - 1] === '\\') start--
    return (at - start) % 2 === 1
  }

  #take(pattern: RegExp): string | undefined {
    pattern.lastIndex = this.#at
    const [found] = pattern.exec(this.#text) ?? []
    this.#at += found?.length ?? 0
    return found
  }
}

/** A sign that needs no backslash keeps it: in `\d`, most often it was meant. */
function unescaped(text: string, quote: string): string {
  return text.replace(/\\(?:u([\da-fA-F]{4})|([\s\S]))/g, (written, code?: string, sign = '') =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : sign === quote ? quote : (escapes[sign] ?? written),
  )
}
