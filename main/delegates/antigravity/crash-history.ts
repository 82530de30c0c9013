const rememberedMs = 10 * 60_000
const mostCrashes = 3

/** Remembers what has failed again and again, so that nobody tries it for ever. */
export class CrashHistory {
  readonly #crashes = new Map<string, number[]>()

  add(what: string): void {
    this.#crashes.set(what, [...this.#recent(what), Date.now()])
  }

  hasTooMany(what: string): boolean {
    return this.#recent(what).length >= mostCrashes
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
