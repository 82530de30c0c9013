import type { Token } from 'node-llama-cpp'
import type { AnswerMarks } from './answer-marks.ts'
import { beginningOf, callTag, SpokenText } from './spoken-text.ts'

/** A piece of the answer under the name that it has in the API. */
export type Delta = { readonly reasoning_content: string } | { readonly content: string }

/** Whether a word begins with a space can depend on what stands before it. */
const BEFORE_TOKENS = 8

/** Turns the tokens of an answer into text and tells the model's thinking from what it says. */
export class AnswerText {
  readonly #detokenize: (tokens: Token[], before: Token[]) => string
  readonly #marks: AnswerMarks
  readonly #tools: readonly string[]
  readonly #spoken: SpokenText
  #tokens: Token[] = []
  #before: Token[] = []
  #held = ''
  #state: 'opening' | 'thinking' | 'speaking'
  #isFresh = true
  #thoughts = ''
  #content = ''

  /** Many templates open the thinking themselves, at the end of the prompt. */
  constructor(
    { prompt, marks, tools }: { prompt: string; marks: AnswerMarks; tools: readonly string[] },
    detokenize: (tokens: Token[], before: Token[]) => string,
  ) {
    this.#detokenize = detokenize
    this.#marks = marks
    this.#tools = tools
    this.#spoken = new SpokenText(marks, tools)
    this.#state = prompt.trimEnd().endsWith(marks.thinking) ? 'thinking' : 'opening'
  }

  get isThinking() {
    return this.#state === 'thinking'
  }

  /** As the next request will tell it. */
  get message() {
    return { role: 'assistant', content: this.#content, reasoning_content: this.#thoughts.trim() }
  }

  /** The model has said so in words. */
  get hasEnded() {
    return this.#spoken.hasEnded
  }

  add(token: Token): Delta[] {
    this.#tokens.push(token)
    const text = this.#detokenize(this.#tokens, this.#before)
    // The bytes of one character can be spread over up to four tokens.
    if (text.endsWith('\uFFFD') && this.#tokens.length < 4) return []
    this.#before = [...this.#before, ...this.#tokens].slice(-BEFORE_TOKENS)
    this.#tokens = []
    this.#held += text
    return this.#release(false)
  }

  end(isCutOff: boolean): Delta[] {
    if (this.#tokens.length > 0) this.#held += this.#detokenize(this.#tokens, this.#before)
    const deltas = this.#release(true)
    const rest = this.isThinking ? this.#callsAtEndOfThoughts(isCutOff) : this.#spoken.end(isCutOff)
    return [...deltas, ...this.#deltas(rest, 'content')]
  }

  /** Some models call a tool and forget that they were thinking. */
  #callsAtEndOfThoughts(isCutOff: boolean): string {
    if (isCutOff || this.#tools.length === 0) return ''
    const thoughts = new SpokenText(this.#marks, this.#tools)
    const calls = (thoughts.take(this.#thoughts) + thoughts.end(false)).split(callTag.start)
    const last = calls.findLastIndex((call) => !call.trimEnd().endsWith(callTag.end))
    return calls
      .slice(Math.max(last, 0) + 1)
      .map((call) => callTag.start + call)
      .join('')
  }

  /** Gives out what is held, except what may yet turn out to be a mark. */
  #release(isLast: boolean): Delta[] {
    const { thinking, thought } = this.#marks
    if (this.#state === 'opening') {
      const start = this.#held.trimStart()
      if (!isLast && thinking.startsWith(start) && start !== thinking) return []
      this.#state = start.startsWith(thinking) ? 'thinking' : 'speaking'
      if (this.#state === 'thinking') this.#held = start.slice(thinking.length)
    }
    if (this.#state === 'speaking') {
      return this.#deltas(this.#spoken.take(this.#take(this.#held.length)), 'content')
    }
    const end = this.#held.indexOf(thought)
    if (end === -1) {
      const possibleMark = isLast ? 0 : beginningOf(thought, this.#held)
      return this.#think(this.#held.length - possibleMark)
    }
    const thoughts = this.#think(end)
    this.#take(thought.length)
    this.#state = 'speaking'
    this.#isFresh = true
    return [...thoughts, ...this.#release(isLast)]
  }

  #think(length: number): Delta[] {
    const text = this.#take(length)
    this.#thoughts += text
    return this.#deltas(text, 'reasoning_content')
  }

  #take(length: number): string {
    const text = this.#held.slice(0, length)
    this.#held = this.#held.slice(length)
    return text
  }

  #deltas(text: string, name: 'content' | 'reasoning_content'): Delta[] {
    const said = this.#isFresh ? text.trimStart() : text
    if (!said) return []
    this.#isFresh = false
    if (name === 'content') this.#content += said
    return [{ [name]: said } as Delta]
  }
}
