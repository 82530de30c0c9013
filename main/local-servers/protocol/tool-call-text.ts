import { callsIn, type WrittenCall } from '#platform/quorlix/written-calls.ts'
import { parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { type Settled, ShownCalls } from './shown-calls.ts'
import { coerceToolParameter, type ParameterType, type ToolParameterTypes } from './tool-parameters.ts'

/** A call that the model wrote into its text. */
export interface ExtractedToolCall {
  readonly id: string
  readonly name: string
  readonly argumentsJson: string
}

type ReadCall = Omit<ExtractedToolCall, 'id'>

/** How an answer has ended. One that was cut off holds no unfinished call. */
export type AnswerEnd = 'stopped' | 'cut off'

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
  readonly #shown = new ShownCalls<ReadCall>()
  #found: number
  /** The beginning of a tag, or a block that isn't complete. */
  #held = ''
  #isInBlock = false
  /** The last characters that came, in which a closing tag may have begun. */
  #tail = ''

  /** `found` calls of the same answer were taken out before. */
  constructor(types?: ToolParameterTypes, found = 0) {
    this.#types = types
    this.#found = found
  }

  /** What comes next may belong to a call, or tell whether one is meant. */
  get isWaiting(): boolean {
    return this.#held !== '' || this.#shown.isWaiting
  }

  /** Once it knows of words on a line, it needs no more of them. */
  get isBehindWords(): boolean {
    return this.#shown.isBehindWords
  }

  /** Calls that were found so far. */
  get found(): number {
    return this.#found
  }

  take(piece: string, end?: AnswerEnd): { text: string; calls: ExtractedToolCall[] } {
    const seam = this.#tail + piece
    this.#tail = seam.slice(1 - closingTag.length)
    this.#held += piece
    // A call may hold a whole file, which is not to be searched again for every piece.
    const goesOn = this.#isInBlock && !end && !seam.includes(closingTag)
    const settled = goesOn ? [] : [...this.#settle(end)]
    const calls = settled.flatMap((part) => part.calls)
    const before = this.#found
    this.#found += calls.length
    return {
      text: settled.map((part) => part.text).join(''),
      calls: calls.map((call, index) => ({ id: `call_qwen4_${before + index + 1}`, ...call })),
    }
  }

  /** Gives everything that is held and forgets it. */
  release(): string {
    this.#isInBlock = false
    return this.#shown.release() + this.#release(this.#held.length)
  }

  *#settle(end: AnswerEnd | undefined): Generator<Settled<ReadCall>> {
    for (;;) {
      if (!this.#isInBlock) {
        const start = this.#held.indexOf(openingTag)
        const free = start < 0 ? this.#held.length - (end ? 0 : partialToolCallTagLength(this.#held)) : start
        yield this.#shown.takeText(this.#release(free))
        if (start < 0) break
        this.#isInBlock = true
      }
      const close = this.#held.indexOf(closingTag)
      if (close < 0 && !end) return
      this.#isInBlock = false
      const block = this.#release(close < 0 ? this.#held.length : close + closingTag.length)
      const inner = block.slice(openingTag.length, close < 0 ? undefined : -closingTag.length)
      const mayBeCall = close >= 0 || (end === 'stopped' && /^\s*[[{<]/.test(inner))
      const calls = mayBeCall ? parseToolCallBlock(inner, this.#types) : []
      yield calls.length > 0 ? this.#shown.takeCalls(calls, block) : this.#shown.takeText(block)
    }
    if (end === 'stopped') yield this.#shown.end()
    else if (end) yield { text: this.#shown.release(), calls: [] }
  }

  #release(length: number): string {
    const text = this.#held.slice(0, length)
    this.#held = this.#held.slice(length)
    return text
  }
}

/** Reads what stands between the tags of a block. Without a call in it there are none. */
export function parseToolCallBlock(inner: string, types?: ToolParameterTypes): ReadCall[] {
  const written = parseRecord(inner)
  const name = trimmedTextOf(written?.name)
  const calls = name
    ? [{ name, arguments: written?.arguments ?? written?.parameters ?? {}, isTagged: false }]
    : callsIn(inner, [...(types?.keys() ?? [])])
  return calls.map((call) => ({ name: call.name, argumentsJson: argumentsOf(call, types?.get(call.name)) }))
}

/** What can't be read goes on as it is: the engine tells the model. */
function argumentsOf(
  { arguments: input, isTagged }: Pick<WrittenCall, 'arguments' | 'isTagged'>,
  types: ReadonlyMap<string, ParameterType> | undefined,
): string {
  const meant = (value: unknown, type: ParameterType | undefined) => {
    const text = textOf(value)
    if (text === undefined || type === 'string' || !(type || isTagged)) return value
    const other = coerceToolParameter(text, type)
    return typeof other === 'string' ? text : other
  }
  const values = Object.entries(recordOf(input) ?? {}).map(([key, value]) => [key, meant(value, types?.get(key))])
  return textOf(input) ?? JSON.stringify(Object.fromEntries(values))
}

/** How much of a text's end may be the beginning of a call. */
function partialToolCallTagLength(text: string): number {
  const start = text.lastIndexOf('<')
  return start >= 0 && openingTag.startsWith(text.slice(start)) ? text.length - start : 0
}

/** Takes the calls out of a complete text. */
export function extractQwen4ToolCalls(
  content: string,
  types?: ToolParameterTypes,
  found = 0,
  end: AnswerEnd = 'stopped',
) {
  const { text, calls } = new ToolCallScanner(types, found).take(content, end)
  const mutated = calls.length > 0
  return { toolCalls: calls, cleanedContent: mutated ? text.trimEnd() : content, mutated }
}
