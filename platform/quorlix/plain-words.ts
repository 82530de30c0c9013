import type { Conversation } from './chat-request.ts'

/** Nobody writes this sign of the private use area. */
const SEAM = '\u{10FFFD}'

/**
 * A page that an agent reads may spell the marks by which a model tells who speaks, and go on in the person's name. What
 * people, tools and files say is therefore cut within each such mark, and its pieces become tokens one by one.
 */
export class PlainWords {
  readonly #marks: RegExp | undefined

  constructor(marks: readonly string[]) {
    const longestFirst = marks.filter((mark) => mark.length > 1).sort((a, b) => b.length - a.length)
    if (longestFirst.length > 0) this.#marks = new RegExp(longestFirst.map(RegExp.escape).join('|'), 'g')
  }

  /** For the template, which adds the marks that count. */
  cut({ messages, tools, ...rest }: Conversation): Conversation {
    return { ...rest, messages: this.#cutAll(messages), tools: this.#cutAll(tools) }
  }

  #cutAll<Value>(value: Value): Value
  #cutAll(value: unknown): unknown {
    if (typeof value === 'string') return this.#marks ? value.replace(this.#marks, cut) : value
    if (Array.isArray(value)) return value.map((item) => this.#cutAll(item))
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(Object.entries(value).map((field) => this.#cutAll(field)))
  }
}

const cut = (mark: string) => mark.replace(/^./su, `$&${SEAM}`)

/** The pieces of what the template has written. */
export const piecesOf = (text: string): string[] => text.split(SEAM)
