import type { Emitter, Off } from './types.ts'

type Listeners<E extends Record<string, unknown[]>> = { [K in keyof E]?: Set<(...args: E[K]) => void> }

/** The sending side of an `Emitter`. */
export class Events<E extends Record<string, unknown[]>> implements Emitter<E> {
  readonly #listeners: Listeners<E> = {}

  on<K extends keyof E>(event: K, listener: (...args: E[K]) => void): Off {
    const listeners = this.#listeners[event] ?? new Set()
    this.#listeners[event] = listeners.add(listener)
    return () => listeners.delete(listener)
  }

  /** Calls every listener, also after one that throws; its error then counts as uncaught. */
  emit<K extends keyof E>(event: K, ...args: E[K]): void {
    for (const listener of [...(this.#listeners[event] ?? [])]) {
      try {
        listener(...args)
      } catch (error) {
        queueMicrotask(() => {
          throw error
        })
      }
    }
  }
}
