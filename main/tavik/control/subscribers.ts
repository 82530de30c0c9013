import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { AgentTavikStreamEvent } from './records.ts'

type Listener = (event: AgentTavikStreamEvent) => void

/** Who listens to which conversation. */
export class Subscribers {
  readonly #listeners = new Map<string, Set<Listener>>()

  /** Gives the way to stop listening. */
  add(conversationId: string, listener: Listener): () => void {
    const key = conversationId.trim()
    const listeners = this.#listeners.get(key) ?? new Set()
    this.#listeners.set(key, listeners.add(listener))
    return () => {
      listeners.delete(listener)
      if (listeners.size === 0 && this.#listeners.get(key) === listeners) this.#listeners.delete(key)
    }
  }

  /** One that fails doesn't keep the others from hearing. */
  tell(event: AgentTavikStreamEvent): void {
    for (const listener of this.#listeners.get(event.conversationId) ?? []) {
      try {
        listener(event)
      } catch (error) {
        logNonFatalError('tavik-control', error, 'subscriber')
      }
    }
  }

  clear(): void {
    this.#listeners.clear()
  }
}
