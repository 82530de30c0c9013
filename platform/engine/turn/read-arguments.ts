import { Predicate } from 'effect'
import { invalidArguments } from '../contract/common.ts'

export const incompleteArguments = 'Tool call arguments were not completed.'

/** One that was cut off goes to the end: a search that can fail would take forever in a long one. */
const textInQuotes = /"(?:[^"\\]+|\\.?)*("|$)/gs

/**
 * The arguments of a call as the model has written them, or what it has to know when they can't be read. Some models write
 * nothing for a tool without arguments, and others break lines within a text.
 */
export function readArguments(tool: string, raw: string): Readonly<Record<string, unknown>> | string {
  if (raw.trim() === '') return {}
  try {
    const value = parse(raw)
    if (Predicate.isObject(value) && !Array.isArray(value)) return value as Record<string, unknown>
    return `${invalidArguments}${tool}: Expected a JSON object.`
  } catch (error) {
    return endsInTheMiddle(raw) ? incompleteArguments : `${invalidArguments}${tool}: ${(error as Error).message}`
  }
}

function parse(raw: string): unknown {
  try {
    return JSON.parse(raw)
  } catch {
    const text = raw.replace(textInQuotes, (quoted) => quoted.replace(/[\n\r\t]/g, escaped))
    try {
      return JSON.parse(text)
    } catch (error) {
      throw new Error((error as Error).message + placeOf(error as Error, text))
    }
  }
}

/** A model can't count to a position, and no longer sees what it has written. */
function placeOf({ message }: Error, text: string): string {
  const [, position] = /at position (\d+)/.exec(message) ?? []
  return position ? `, behind ${text.slice(Math.max(0, Number(position) - 30), Number(position))}` : ''
}

const escaped = (character: string) => JSON.stringify(character).slice(1, -1)

/** A text or a bracket is still open. */
function endsInTheMiddle(raw: string): boolean {
  const outside = raw.replace(textInQuotes, (_, end: string) => (end ? '' : '"'))
  const count = (brackets: RegExp) => outside.match(brackets)?.length ?? 0
  return outside.includes('"') || count(/[{[]/g) > count(/[}\]]/g)
}
