import { CodeBlocks, goesOn } from '#platform/quorlix/code-blocks.ts'

/** What is certain by now of an answer's text, and of its calls. */
export interface Settled<Call> {
  readonly text: string
  readonly calls: readonly Call[]
}

interface Held<Call> {
  readonly calls: readonly Call[]
  /** As they are written, with what stands between and behind them. */
  readonly written: string
  readonly around: string
  /** Otherwise only the rest of their line counts. */
  readonly isInCode: boolean
}

const nothing = { text: '', calls: [] }

/**
 * Answers also show how calls are written. One right behind a backtick is an example. So is one between words of its line,
 * or in a code block if the answer goes on below. Takes the text and the calls of an answer in their order.
 */
export class ShownCalls<Call> {
  readonly #code = new CodeBlocks()
  #isBehindBacktick = false
  /** Calls that may yet turn out to be examples. */
  #held: Held<Call> | null = null

  /** What comes next has to be seen, too. */
  get isWaiting(): boolean {
    return this.#isBehindBacktick || this.#held !== null || this.#code.isInMark
  }

  /** Further words of this line tell nothing new. */
  get isBehindWords(): boolean {
    return this.#code.isBehindWords
  }

  takeText(text: string): Settled<Call> {
    if (!text) return nothing
    this.#code.take(text)
    this.#isBehindBacktick = text.endsWith('`')
    if (!this.#held) return { text, calls: [] }
    const { calls, isInCode, ...before } = this.#held
    const around = before.around + text
    this.#held = { calls, isInCode, around, written: before.written + text }
    const [line = '', ...below] = around.split('\n')
    if (goesOn(isInCode ? around : line)) return { text: this.release(), calls: [] }
    return !isInCode && below.some((text) => text.trim()) ? this.end() : nothing
  }

  takeCalls(calls: readonly Call[], written: string): Settled<Call> {
    const { isBehindBacktick, isBehindWords, isOpen: isInCode } = this.#code
    if (isBehindBacktick) return this.takeText(written)
    if (!isInCode && !isBehindWords) {
      const above = this.#held?.isInCode ? { text: this.release(), calls: [] } : this.end()
      return { text: above.text, calls: [...above.calls, ...calls] }
    }
    const before = this.#held ?? { calls: [], written: '', around: '', isInCode }
    this.#held = { ...before, calls: [...before.calls, ...calls], written: before.written + written }
    return nothing
  }

  /** The answer or the line ends with the calls that it shows, so they are meant. */
  end(): Settled<Call> {
    const { calls = [], around: text = '' } = this.#held ?? {}
    this.#held = null
    return { text, calls }
  }

  /** Those that it shows are an example. */
  release(): string {
    const text = this.#held?.written ?? ''
    this.#held = null
    return text
  }
}
