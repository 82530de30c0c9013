import type { Token } from 'node-llama-cpp'

/** A piece of the answer under the name that it has in the API. */
export type Delta = { readonly reasoning_content: string } | { readonly content: string }

const THINKING = '<think>'
const THOUGHT = '</think>'

/** Whether a word begins with a space can depend on what stands before it. */
const BEFORE_TOKENS = 8

/** Turns the tokens of an answer into text and tells the model's thinking from what it says. */
export class AnswerText {
  readonly #detokenize: (tokens: Token[], before: Token[]) => string
  #tokens: Token[] = []
  #before: Token[] = []
  #held = ''
  #state: 'opening' | 'thinking' | 'speaking'
  #isFresh = true

  /** Many templates open the thinking themselves, at the end of the prompt. */
  constructor(prompt: string, detokenize: (tokens: Token[], before: Token[]) => string) {
    this.#detokenize = detokenize
    this.#state = prompt.trimEnd().endsWith(THINKING) ? 'thinking' : 'opening'
  }

  get isThinking() {
    return this.#state === 'thinking'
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

  end(): Delta[] {
    if (this.#tokens.length > 0) this.#held += this.#detokenize(this.#tokens, this.#before)
    return this.#release(true)
  }

  /** Gives out what is held, except what may yet turn out to be a tag. */
  #release(isLast: boolean): Delta[] {
    if (this.#state === 'opening') {
      const start = this.#held.trimStart()
      if (!isLast && THINKING.startsWith(start) && start !== THINKING) return []
      this.#state = start.startsWith(THINKING) ? 'thinking' : 'speaking'
      if (this.#state === 'thinking') this.#held = start.slice(THINKING.length)
    }
    if (this.#state === 'speaking') return this.#take(this.#held.length, 'content')
    const end = this.#held.indexOf(THOUGHT)
    if (end === -1) {
      const possibleTag = isLast ? 0 : beginningOf(THOUGHT, this.#held)
      return this.#take(this.#held.length - possibleTag, 'reasoning_content')
    }
    const thought = this.#take(end, 'reasoning_content')
    this.#held = this.#held.slice(THOUGHT.length)
    this.#state = 'speaking'
    this.#isFresh = true
    return [...thought, ...this.#release(isLast)]
  }

  #take(length: number, name: 'content' | 'reasoning_content'): Delta[] {
    const text = this.#isFresh ? this.#held.slice(0, length).trimStart() : this.#held.slice(0, length)
    this.#held = this.#held.slice(length)
    if (!text) return []
    this.#isFresh = false
    return [{ [name]: text } as Delta]
  }
}

/** How many characters at the end of a text could be the beginning of a tag. */
function beginningOf(tag: string, text: string): number {
  let length = Math.min(tag.length - 1, text.length)
  while (!text.endsWith(tag.slice(0, length))) length--
  return length
}
