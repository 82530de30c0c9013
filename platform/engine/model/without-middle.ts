import { bytesPerToken } from './usage.ts'

/** The two ends of a text that has more than about `tokens` tokens, with a word about what is missing between them. */
export function withoutMiddle(text: string, tokens: number): string {
  const bytes = tokens * bytesPerToken
  if (text.length <= bytes && Buffer.byteLength(text) <= bytes) return text
  const half = Math.floor(bytes / 2)
  const start = charactersIn(text, half)
  const tail = text.slice(-half)
  const end = text.length - tail.length + charactersIn(tail, Buffer.byteLength(tail) - half)
  const middle = text.slice(start, end)
  // A tool that has shortened its result says there where the whole is.
  const places = middle.match(/^\[full output saved to .+\]$/m) ?? []
  const note = `[${middle.length} characters are left out: this was too long for the model. ${howToReadOn(text, start)}]`
  return [text.slice(0, start), note, ...places, withoutWayOn(text.slice(end))].join('\n').toWellFormed()
}

/**
 * Below a part of a file, tools say at which line it goes on. Whoever cuts that part takes this away: it would lead past
 * what is left out.
 */
export const withoutWayOn = (text: string) => text.replace(/\n\(More lines follow\. Go on with offset \d+\.\)$/m, '')

/** How many characters at the beginning of a text fit into so many bytes. */
const charactersIn = (text: string, bytes: number) =>
  new TextEncoder().encodeInto(text, new Uint8Array(Math.max(0, bytes))).read

/** Results of `read` have numbered lines. The one that is cut comes again, unless that would be all that comes. */
function howToReadOn(text: string, cut: number): string {
  const numbers = text.slice(0, cut).match(/^\d+(?=\| )/gm)
  if (!numbers || !/^\d+\| /.test(text)) return 'Look at it in parts.'
  return `Go on with offset ${numbers.length > 1 ? numbers.at(-1) : Number(numbers[0]) + 1}.`
}
