import { parseRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { coerceToolParameter, type ToolParameterTypes } from './tool-parameters.ts'

/** A call that the model wrote into its text. */
export interface ExtractedToolCall {
  readonly id: string
  readonly name: string
  readonly argumentsJson: string
}

const openingTag = '<tool_call>'
const closingTag = '</tool_call>'

/**
 * Takes the calls out of a text that arrives in pieces:
 *
 *     <tool_call><function=read><parameter=path>notes.md</parameter></function></tool_call>
 *
 * What can't be a call is handed on at once. A block that makes no sense stays in the text, so that nothing gets lost.
 */
export class ToolCallScanner {
  readonly #types: ToolParameterTypes | undefined
  #found: number
  /** The beginning of a tag, or a block that isn't complete. */
  #held = ''
  #isInBlock = false
  /** The last characters that came, in which a closing tag may have begun. */
  #end = ''

  /** `found` calls of the same answer were taken out before. */
  constructor(types?: ToolParameterTypes, found = 0) {
    this.#types = types
    this.#found = found
  }

  get isHolding(): boolean {
    return this.#held !== ''
  }

  /** Calls that were found so far. */
  get found(): number {
    return this.#found
  }

  take(piece: string, isLast = false): { text: string; calls: ExtractedToolCall[] } {
    const seam = this.#end + piece
    this.#end = seam.slice(1 - closingTag.length)
    this.#held += piece
    const calls: ExtractedToolCall[] = []
    // A call may hold a whole file, which is not to be searched again for every piece.
    if (this.#isInBlock && !isLast && !seam.includes(closingTag)) return { text: '', calls }

    let text = ''
    for (;;) {
      if (!this.#isInBlock) {
        const start = this.#held.indexOf(openingTag)
        const free = start < 0 ? this.#held.length - (isLast ? 0 : partialToolCallTagLength(this.#held)) : start
        text += this.#release(free)
        if (start < 0) return { text, calls }
        this.#isInBlock = true
      }
      const end = this.#held.indexOf(closingTag)
      if (end < 0 && !isLast) return { text, calls }
      this.#isInBlock = false
      if (end < 0) return { text: text + this.#release(this.#held.length), calls }
      const block = this.#release(end + closingTag.length)
      const inner = block.slice(openingTag.length, -closingTag.length)
      const call = parseToolCallBlock(inner, `call_qwen4_${this.#found + 1}`, this.#types)
      if (call) {
        calls.push(call)
        this.#found += 1
      } else text += block
    }
  }

  /** Gives everything that is held and forgets it. */
  release(): string {
    this.#isInBlock = false
    return this.#release(this.#held.length)
  }

  #release(length: number): string {
    const text = this.#held.slice(0, length)
    this.#held = this.#held.slice(length)
    return text
  }
}

/** How much of a text's end may be the beginning of a call. */
function partialToolCallTagLength(text: string): number {
  const start = text.lastIndexOf('<')
  return start >= 0 && openingTag.startsWith(text.slice(start)) ? text.length - start : 0
}

/** Takes the calls out of a complete text. */
export function extractQwen4ToolCalls(content: string, types?: ToolParameterTypes, found = 0) {
  const { text, calls } = new ToolCallScanner(types, found).take(content, true)
  const mutated = calls.length > 0
  return { toolCalls: calls, cleanedContent: mutated ? text.trimEnd() : content, mutated }
}

/** Reads what stands between the tags of a block. Null when it is no call. */
export function parseToolCallBlock(inner: string, id: string, types?: ToolParameterTypes): ExtractedToolCall | null {
  const element = /<function\s*=\s*"?([^">\s]*)"?\s*>([\s\S]*?)(?:<\/function>|$)/.exec(inner)
  if (!element) return readPairs(inner, id, types) ?? readJsonCall(inner.trim(), id)
  const [, name = '', body = ''] = element
  const values = body.matchAll(/<parameter\s*=\s*"?([^">\s]*)"?\s*>([\s\S]*?)<\/parameter>/g)
  return name ? callOf(name, values, id, types) : null
}

/** Some models write calls as `read<arg_key>path</arg_key><arg_value>notes.md</arg_value>`. */
function readPairs(inner: string, id: string, types?: ToolParameterTypes): ExtractedToolCall | null {
  const [, name = '', body = ''] = /^\s*([\w.-]+)\s*(<arg_key>[\s\S]*)?$/.exec(inner) ?? []
  const values = body.matchAll(/<arg_key>([\s\S]*?)<\/arg_key>\s*<arg_value>([\s\S]*?)<\/arg_value>/g)
  return types?.has(name) ? callOf(name, values, id, types) : null
}

function callOf(name: string, values: Iterable<RegExpExecArray>, id: string, types?: ToolParameterTypes) {
  const known = types?.get(name)
  const input = [...values].flatMap(([, key, value = '']) =>
    key ? [[key, coerceToolParameter(value, known?.get(key))]] : [],
  )
  return { id, name, argumentsJson: JSON.stringify(Object.fromEntries(input)) }
}

/** Some models write calls as `{"name": …, "arguments": …}`. */
function readJsonCall(text: string, id: string): ExtractedToolCall | null {
  const call = parseRecord(text)
  const name = trimmedTextOf(call?.name)
  if (!call || !name) return null
  const input = call.arguments ?? call.parameters ?? {}
  return { id, name, argumentsJson: textOf(input) ?? JSON.stringify(input) }
}
