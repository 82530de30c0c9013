import { CodeBlocks, goesOn } from '#platform/quorlix/code-blocks.ts'

/** What is certain by now of an answer's text, and of its calls. */
export interface Settled<Call> {
  readonly text: string
  readonly calls: readonly Call[]
}

/**
 * Answers also show how calls are written. One right behind a backtick is an example, and so is one in a code block if the
 * answer goes on below. Takes the text and the calls of an answer in their order.
 */
export class ShownCalls<Call> {
  readonly #code = new CodeBlocks()
  #isBehindBacktick = false
  /** Calls in a code block, as they are written, with what stands between and behind them. */
  #shown: { readonly calls: readonly Call[]; readonly written: string; readonly around: string } | null = null

  /** What comes next has to be seen, too. */
  get isWaiting(): boolean {
    return this.#isBehindBacktick || this.#shown !== null
  }

  takeText(text: string): string {
    if (!text) return ''
    this.#code.take(text)
    this.#isBehindBacktick = text.endsWith('`')
    if (!this.#shown) return text
    const { calls, written, around } = this.#shown
    this.#shown = { calls, written: written + text, around: around + text }
    return goesOn(this.#shown.around) ? this.release() : ''
  }

  takeCalls(calls: readonly Call[], written: string): Settled<Call> {
    if (this.#code.isBehindBacktick) return { text: this.takeText(written), calls: [] }
    if (!this.#code.isOpen) return { text: this.release(), calls }
    const before = this.#shown ?? { calls: [], written: '', around: '' }
    this.#shown = { ...before, calls: [...before.calls, ...calls], written: before.written + written }
    return { text: '', calls: [] }
  }

  /** The answer ends with the calls that it shows, so they are meant. */
  end(): Settled<Call> {
    const { calls = [], around: text = '' } = this.#shown ?? {}
    this.#shown = null
    return { text, calls }
  }

  /** Those that it shows are an example. */
  release(): string {
    const text = this.#shown?.written ?? ''
    this.#shown = null
    return text
  }
}
