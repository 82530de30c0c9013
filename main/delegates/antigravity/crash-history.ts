import { ExternalDelegateError } from '../external-delegate-error.ts'

const rememberedMs = 10 * 60_000
const mostCrashes = 3

/** Remembers what has failed again and again, so that nobody tries it for ever. */
export class CrashHistory {
  readonly #crashes = new Map<string, number[]>()
  #trips = 0

  add(what: string): void {
    this.#crashes.set(what, [...this.#recent(what), Date.now()])
  }

  /** How often somebody was kept from trying. */
  get trips(): number {
    return this.#trips
  }

  /** Throws when it has crashed too often of late. */
  check(what: string): void {
    if (this.#recent(what).length < mostCrashes) return
    this.#trips++
    const message = 'Antigravity ACP router crashed 3 times within 10 minutes; circuit breaker open.'
    throw new ExternalDelegateError({ delegate: 'antigravity', code: 'circuit_breaker_open', message })
  }

  clear(): void {
    this.#crashes.clear()
  }

  #recent(what: string): number[] {
    const recent = (this.#crashes.get(what) ?? []).filter((at) => Date.now() - at < rememberedMs)
    if (recent.length === 0) this.#crashes.delete(what)
    return recent
  }
}
