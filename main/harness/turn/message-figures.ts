import type { ModelMessage } from '#platform/engine/index.ts'
import { makeGiveWay } from '../../base/give-way.ts'
import { messageLength } from '../core/messages.ts'
import { messageDigest } from '../prompt/prefix-digest.ts'

interface Figures {
  /** Undefined for one that was changed on its way to the model. */
  message?: ModelMessage
  size?: number
  digest?: string
}

/**
 * Sizes and digests of a session's messages. A request may hold thousands, and each comes as a new object every time, so
 * those of the transcript are remembered by their ids.
 */
export class MessageFigures {
  /** An answer and its results have one id. */
  #answers = new Map<string, Figures>()
  #results = new Map<string, Figures>()
  readonly #changed = new WeakMap<ModelMessage, Figures>()
  #providerID = ''

  /** Takes the messages as they come from the transcript. Those of a long conversation take a while. */
  async read(messages: readonly ModelMessage[], providerID: string): Promise<void> {
    this.#meet(messages, providerID)
    const giveWay = makeGiveWay()
    for (const message of messages) {
      this.sizeOf(message)
      this.digestOf(message)
      await giveWay()
    }
  }

  /** Other providers are sent other parts of the same messages. */
  #meet(messages: readonly ModelMessage[], providerID: string): void {
    if (this.#providerID !== providerID || this.#answers.size > messages.length) {
      this.#answers = new Map()
      this.#results = new Map()
    }
    this.#providerID = providerID
    for (const message of messages) {
      if (!message.id) continue
      const known = this.#known(message)
      if (known) known.message = message
      else this.#mapFor(message).set(message.id, { message })
    }
  }

  /** In bytes. */
  readonly sizeOf = (message: ModelMessage): number => {
    const figures = this.#of(message)
    figures.size ??= messageLength(message)
    return figures.size
  }

  readonly digestOf = (message: ModelMessage): string => {
    const figures = this.#of(message)
    figures.digest ??= messageDigest(message)
    return figures.digest
  }

  #of(message: ModelMessage): Figures {
    const known = this.#known(message)
    if (known?.message === message) return known
    const changed = this.#changed.get(message)
    if (changed) return changed
    const figures = {}
    this.#changed.set(message, figures)
    return figures
  }

  #known = (message: ModelMessage) => (message.id ? this.#mapFor(message).get(message.id) : undefined)
  #mapFor = ({ role }: ModelMessage) => (role === 'tool' ? this.#results : this.#answers)
}
