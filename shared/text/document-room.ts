/** How much of the documents that a person attaches a model can take. */

/** What else a request holds: instructions, tools, and room for an answer. */
const otherTokens = 6400

/**
 * So many tokens of documents a model of this size gets: half of what it holds, or all but the rest of the request, if that
 * is more. Without limit where nobody has told its size.
 */
export const documentRoom = (contextTokens: number | undefined): number =>
  contextTokens === undefined ? Number.POSITIVE_INFINITY : Math.max(contextTokens / 2, contextTokens - otherTokens)

/** What of each document fits into the room. The longest give way first, so that what is short stays whole. */
export function shareRoom(sizes: readonly number[], room: number): readonly number[] {
  let left = room
  let most = 0
  const byLength = sizes.toSorted((one, other) => one - other)
  for (const [index, size] of byLength.entries()) {
    most = Math.floor(left / (sizes.length - index))
    if (size > most) break
    left -= size
    most = size
  }
  return sizes.map((size) => Math.min(size, most))
}

/** How many tokens a text takes, in most models no more: four bytes are one, but so is each digit and sign. */
export const documentTokens = (text: string): number => Math.ceil(measure(text).quarters / quartersOfToken)

/** The longest beginning of a text that takes no more than so many tokens. */
export const beginningWithin = (text: string, tokens: number): string =>
  text.slice(0, measure(text, tokens * quartersOfToken).end)

const quartersOfToken = 4

/** Measures a text up to the place where it takes more than `most`. */
function measure(text: string, most = Number.POSITIVE_INFINITY): { quarters: number; end: number } {
  let quarters = 0
  for (let end = 0; end < text.length; ) {
    const code = text.codePointAt(end)!
    const next = quarters + quartersOf(code)
    if (next > most) return { quarters, end }
    quarters = next
    end += code > 0xffff ? 2 : 1
  }
  return { quarters, end: text.length }
}

/** Bytes, but four for what is a token of its own. */
function quartersOf(code: number): number {
  if (code < 0x80) return isLetterOrBlank(code) ? 1 : quartersOfToken
  if (code < 0x800) return 2
  return code < 0x10000 ? 3 : 4
}

const isLetterOrBlank = (code: number) =>
  code <= 0x20 || (code >= 0x41 && code <= 0x5a) || (code >= 0x61 && code <= 0x7a)
