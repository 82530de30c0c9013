import type { AnswerMarks } from './answer-marks.ts'
import { CodeBlocks, goesOn } from './code-blocks.ts'
import { callsIn, type WrittenCall } from './written-calls.ts'

export const callTag = { start: '<tool_call>', end: '</tool_call>' }

/**
 * What a model says without its marks. Calls become `<tool_call>{"name": …, "arguments": …}</tool_call>`, which the
 * program reads, unless they stand in such tags already. As a mark may also begin ordinary text, what follows it is held
 * back until the end.
 */
export class SpokenText {
  readonly #marks: AnswerMarks
  readonly #tools: readonly string[]
  readonly #blocks = new CodeBlocks()
  #hasEnded = false
  #held = ''
  /** What is held begins with a call, or with what looks like one. */
  #isCalling = false
  #isInTag = false
  /** The call is looked at again when so much has come. */
  #lookAt = 0

  constructor(marks: AnswerMarks, tools: readonly string[]) {
    this.#marks = tools.length > 0 ? marks : { ...marks, calls: [], hasJsonCalls: false }
    this.#tools = tools
  }

  get hasEnded() {
    return this.#hasEnded
  }

  take(text: string): string {
    this.#held += text
    let said = ''
    for (;;) {
      if (this.#isCalling) {
        const example = this.#takeExample()
        if (!example) return said
        said += example
      }
      if (this.#isInTag) {
        const end = this.#held.indexOf(callTag.end)
        if (end < 0) return said + this.#release(this.#held.length - beginningOf(callTag.end, this.#held))
        said += this.#release(end + callTag.end.length)
        this.#isInTag = false
      }
      const { at, mark, isCall } = this.#findMark(this.#held)
      said += this.#release(at)
      if (mark === undefined) return said
      if (mark === this.#marks.end) {
        this.#hasEnded = true
        this.#held = ''
      } else if (mark === callTag.start) this.#isInTag = true
      else if (!isCall) this.#drop(mark.length)
      else if (this.#blocks.isBehindBacktick) said += this.#release(mark.length)
      else this.#isCalling = true
    }
  }

  /** An answer that was cut off may end within a call, which then is none. */
  end(isCutOff: boolean): string {
    this.#lookAt = 0
    const said = this.take('')
    const calls = this.#isCalling ? callsIn(this.#held, this.#tools) : []
    const whole = calls.filter(({ isWhole }) => isWhole || !isCutOff)
    const rest = this.#release(this.#held.length)
    return said + (whole.length > 0 ? whole.map(written).join('\n') : rest)
  }

  /** Where the next mark begins, or may begin when it hasn't come as a whole. Nothing before it can be part of one. */
  #findMark(text: string): { at: number; mark?: string; isCall?: boolean } {
    const { calls, empty, end, hasJsonCalls } = this.#marks
    const marks = [callTag.start, ...calls, ...empty, ...(end ? [end] : [])]
    const [first] = marks
      .map((mark) => ({ at: text.indexOf(mark), mark, isCall: calls.includes(mark) }))
      .filter(({ at }) => at >= 0)
      .sort((a, b) => a.at - b.at)
    const inJson = hasJsonCalls ? findJsonCall(text.slice(0, first?.at)) : undefined
    if (inJson?.mark) return inJson
    const begun = text.length - Math.max(0, ...marks.map((mark) => beginningOf(mark, text)))
    return first ?? { at: Math.min(begun, inJson?.at ?? begun) }
  }

  /** The call with which the held text begins, once it turns out to be an example. */
  #takeExample(): string {
    if (this.#held.length < this.#lookAt) return ''
    this.#lookAt = 2 * this.#held.length
    const isInCode = this.#blocks.isOpen || this.#held.startsWith('```')
    if (!isInCode && !this.#blocks.isBehindWords) return ''
    const [call, next] = callsIn(this.#held, this.#tools)
    // Until it has come as a whole, what stands behind it may yet belong to it.
    if (!call || !(isInCode || call.isWhole)) return ''
    const rest = this.#held.slice(call.end, next?.start)
    const behind = rest.slice(0, this.#findMark(rest).at).replace(next ? beginningOfCall : '', '')
    if (!goesOn(isInCode ? behind : behind.split('\n', 1)[0]!)) return ''
    this.#isCalling = false
    this.#lookAt = 0
    return this.#release(call.end)
  }

  #release(length: number): string {
    const text = this.#drop(length)
    this.#blocks.take(text)
    return text
  }

  #drop(length: number): string {
    const text = this.#held.slice(0, length)
    this.#held = this.#held.slice(length)
    return text
  }
}

/** Between two calls of a list, up to the name of the second. */
const beginningOfCall = /[[{(].*$/s

/** How many characters at the end of a text could be the beginning of a mark. */
export function beginningOf(mark: string, text: string): number {
  let length = Math.min(mark.length - 1, text.length)
  while (!text.endsWith(mark.slice(0, length))) length--
  return length
}

/** How JSON begins that is a call, without white space and names. */
const callBeginnings = ['"name":"",', '"function":"",', '"function":{"name":"",']
  .flatMap((name) => ['arguments', 'parameters'].map((input) => `${name}"${input}":`))
  .flatMap((fields) => [`{${fields}`, `{"type":"function",${fields}`])

/** With a list, or with the code block that some models put around a call. */
const jsonBeginning = /(?:```\w*\s*)?(?:\[\s*)?\{|`{1,2}$|(?:```\w*\s*)?(?:\[\s*)?$/g

/** The first object that is a call, or may become one. Its first two fields tell it from a `package.json`. */
function findJsonCall(text: string): { at: number; mark?: string; isCall?: boolean } | undefined {
  for (const { 0: mark, index: at } of text.matchAll(jsonBeginning)) {
    const beginning = text
      .slice(at, at + 300)
      .replace(/^`+\w*/, '')
      .replace(/("(?:name|function)"\s*:\s*")[^"]+/, '$1')
      .replace(/^\s*\[|\s+/g, '')
    if (callBeginnings.some((call) => beginning.startsWith(call))) return { at, mark, isCall: true }
    if (callBeginnings.some((call) => call.startsWith(beginning))) return { at }
  }
  return
}

/** As the program reads it. A tag within a value must not end the call. */
function written({ name, arguments: input, isTagged }: WrittenCall): string {
  const values = isTagged ? Object.entries(input as Record<string, string>) : []
  const isPlain = values.length > 0 && values.every(([, value]) => !/<\/(parameter|tool_call)>/.test(value))
  const call = isPlain
    ? `<function=${name}>${values.map(([key, value]) => `<parameter=${key}>\n${value}\n</parameter>`).join('')}</function>`
    : JSON.stringify({ name, arguments: input }).replaceAll('<', '\\u003c')
  return `${callTag.start}${call}${callTag.end}`
}
