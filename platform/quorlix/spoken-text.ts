import type { AnswerMarks } from './answer-marks.ts'

/**
 * What a model says without its marks. Calls of the offered tools become `<tool_call>{"name": …, "arguments": …}</tool_call>`,
 * which the program reads. As a mark may also begin ordinary JSON, what follows it is held back until the end.
 */
export class SpokenText {
  readonly #marks: AnswerMarks
  readonly #tools: readonly string[]
  #held = ''
  #mayBeCall = false

  constructor(marks: AnswerMarks, tools: readonly string[]) {
    this.#marks = tools.length > 0 ? marks : { ...marks, calls: [] }
    this.#tools = tools
  }

  take(text: string): string {
    this.#held += text
    let said = ''
    while (!this.#mayBeCall) {
      const { calls, empty } = this.#marks
      const marks = [...calls, ...empty]
      const [first] = marks
        .map((mark) => ({ mark, at: this.#held.indexOf(mark) }))
        .filter(({ at }) => at >= 0)
        .sort((a, b) => a.at - b.at)
      if (!first) return said + this.#release(this.#held.length - Math.max(0, ...marks.map(this.#begunAtEnd)))
      said += this.#release(first.at)
      if (calls.includes(first.mark)) this.#mayBeCall = true
      else this.#release(first.mark.length)
    }
    return said
  }

  end(): string {
    const text = this.#release(this.#held.length)
    const calls = this.#mayBeCall ? [...callsIn(text, this.#tools), ...taggedCallsIn(text, this.#tools)] : []
    return calls.length > 0 ? calls.map((call) => `<tool_call>${call}</tool_call>`).join('\n') : text
  }

  #release(length: number): string {
    const text = this.#held.slice(0, length)
    this.#held = this.#held.slice(length)
    return text
  }

  #begunAtEnd = (mark: string) => beginningOf(mark, this.#held)
}

/** How many characters at the end of a text could be the beginning of a mark. */
export function beginningOf(mark: string, text: string): number {
  let length = Math.min(mark.length - 1, text.length)
  while (!text.endsWith(mark.slice(0, length))) length--
  return length
}

/** Each name of a tool with a JSON object behind it, as JSON. */
function callsIn(text: string, tools: readonly string[]): string[] {
  const names = tools.map((name) => name.replace(/\W/g, '\\$&')).join('|')
  // Between the two stand only marks, and perhaps the names that the API has for these fields.
  const otherField = String.raw`"(?!arguments"|parameters"|id")[^"]*"\s*:`
  const pattern = new RegExp(
    String.raw`(?<![\w -])(${names})(?![\w-]|"\s*:)(?:(?!${otherField})[^{}]){0,200}?(?=\{)`,
    'g',
  )
  const calls: string[] = []
  for (let found = pattern.exec(text); found; found = pattern.exec(text)) {
    const input = readObject(text.slice(pattern.lastIndex))
    if (!input) continue
    pattern.lastIndex += input.length
    // A tag in a file that is written must not end the call.
    calls.push(JSON.stringify({ name: found[1], arguments: input.value }).replaceAll('<', '\\u003c'))
  }
  return calls
}

/** Each `<invoke name="…">` of a tool, as Qwen writes it. Only the program knows which of its values are texts. */
function taggedCallsIn(text: string, tools: readonly string[]): string[] {
  const calls = text.matchAll(/<[^<>]*invoke name="([^"]+)">(.*?)<\/[^<>]*invoke>/gs)
  return [...calls].flatMap(([, name = '', input = '']) => {
    const values = input.matchAll(/<[^<>]*parameter name="([^"]+)"[^<>]*>(.*?)<\/[^<>]*parameter>/gs)
    const parameters = [...values].map(([, key, value]) => `<parameter=${key}>${value}</parameter>`).join('')
    return tools.includes(name) ? [`<function=${name}>${parameters}</function>`] : []
  })
}

/** Gemma has a quotation mark of its own, and writes names without any. */
const pieces = /<\|"\|>(?<text>.*?)<\|"\|>|"[^"\\]*(?:\\.[^"\\]*)*"|(?<name>[\w-]+)(?=\s*:)|./gs

/** The object with which a text begins, and how long it is there. */
function readObject(text: string): { value: unknown; length: number } | undefined {
  let [json, depth] = ['', 0]
  for (const { 0: piece, groups, index } of text.matchAll(pieces)) {
    json += groups?.text === undefined ? (groups?.name ? `"${piece}"` : piece) : JSON.stringify(groups.text)
    if (piece === '{') depth++
    if (piece === '}') depth--
    if (depth > 0) continue
    try {
      return { value: JSON.parse(json), length: index + piece.length }
    } catch {
      return
    }
  }
}
