import type { LlamaContextSequence, Token } from 'node-llama-cpp'

/** Gives each request a sequence of the context for itself. A sequence keeps its evaluated tokens for the next one. */
export class Slots {
  readonly #all: readonly LlamaContextSequence[]
  /** The longest unused first. */
  readonly #free: LlamaContextSequence[]
  readonly #waiting: ((sequence: LlamaContextSequence) => void)[] = []

  constructor(sequences: LlamaContextSequence[]) {
    this.#all = sequences
    this.#free = [...sequences]
  }

  /** For the end: waits until all are free, and gives the latest used first. */
  async takeAll(): Promise<LlamaContextSequence[]> {
    const { signal } = new AbortController()
    const slots = await Promise.all(this.#all.map(() => this.take([], signal)))
    return slots.reverse()
  }

  get areIdle() {
    return this.#free.length === this.#all.length
  }

  get areBusy() {
    return this.#free.length === 0
  }

  get isSomeoneWaiting() {
    return this.#waiting.length > 0
  }

  /**
   * Prefers the slot that holds the beginning of this conversation. One that would lose more than half of its tokens
   * holds another conversation, which will go on: then the longest unused is better.
   */
  async take(prompt: Token[], signal: AbortSignal): Promise<LlamaContextSequence> {
    const [own] = this.#free
      .map((slot) => ({ slot, common: commonBeginning(slot, prompt) }))
      .filter(({ slot, common }) => common * 2 > slot.nextTokenIndex)
      .sort((a, b) => b.common - a.common)
    const slot = own?.slot ?? this.#free[0]
    return slot ? this.#remove(slot) : this.#wait(signal)
  }

  /** For work that nobody waits for: takes a free slot only when nobody needs what this text would cost it. */
  takeUnspoilt(tokens: Token[], isNeeded: (slot: LlamaContextSequence) => boolean): LlamaContextSequence | undefined {
    const [spare] = this.#free
      .map((slot) => ({ slot, common: commonBeginning(slot, tokens) }))
      .filter(({ slot, common }) => common === slot.nextTokenIndex || !isNeeded(slot))
      .sort((a, b) => b.common - a.common)
    return spare && this.#remove(spare.slot)
  }

  holds(tokens: Token[]): boolean {
    return this.#all.some((slot) => commonBeginning(slot, tokens) === tokens.length)
  }

  release(slot: LlamaContextSequence): void {
    const next = this.#waiting.shift()
    if (next) next(slot)
    else this.#free.push(slot)
  }

  #remove(slot: LlamaContextSequence) {
    this.#free.splice(this.#free.indexOf(slot), 1)
    return slot
  }

  #wait(signal: AbortSignal): Promise<LlamaContextSequence> {
    const { promise, resolve, reject } = Promise.withResolvers<LlamaContextSequence>()
    this.#waiting.push(resolve)
    signal.addEventListener('abort', () => {
      const place = this.#waiting.indexOf(resolve)
      if (place === -1) return
      this.#waiting.splice(place, 1)
      reject(signal.reason)
    })
    return promise
  }
}

export const commonBeginning = (slot: LlamaContextSequence, tokens: Token[]) =>
  slot.compareContextTokens(tokens).firstDifferentIndex
