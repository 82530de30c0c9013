/**
 * Holds the rest of the start back while the first window loads its page. The gate opens once no request for the page's
 * files has been under way for `quietMs`, and after `limitMs` however busy they are. Open, it stays open. What is quiet before
 * the page has asked for its first script is only a browser that takes its time.
 */
export class QuietGate {
  readonly #opened = Promise.withResolvers<void>()
  #isOpen = false
  #hasAskedForScript = false
  #underWay = 0
  #quietMs = 40
  #quiet: NodeJS.Timeout | undefined
  #limit: NodeJS.Timeout | undefined

  wait(quietMs: number, limitMs: number): Promise<void> {
    this.#quietMs = quietMs
    if (!this.#isOpen) this.#limit ??= setTimeout(() => this.open(), limitMs)
    this.#openWhenQuiet()
    return this.#opened.promise
  }

  requestStarted({ isScript }: { readonly isScript: boolean }): void {
    this.#hasAskedForScript ||= isScript
    this.#underWay++
    clearTimeout(this.#quiet)
  }

  /** Also for a request that has failed. */
  requestFinished(): void {
    this.#underWay--
    this.#openWhenQuiet()
  }

  open(): void {
    this.#isOpen = true
    clearTimeout(this.#quiet)
    clearTimeout(this.#limit)
    this.#opened.resolve()
  }

  #openWhenQuiet() {
    clearTimeout(this.#quiet)
    if (this.#isOpen || !this.#hasAskedForScript || this.#underWay > 0) return
    this.#quiet = setTimeout(() => this.open(), this.#quietMs)
  }
}

/** The one for the program's own pages. */
export const pageLoadGate = new QuietGate()
