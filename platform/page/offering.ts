import { post } from './loop.ts'
import type { AnyMessage } from './message.ts'
import { same } from './same.ts'
import type { Share } from './share.ts'

/** A shared value as one component offers it to all below, with what they report to it. */
export class Offering {
  readonly share: Share
  /** The next one further up. */
  readonly above: Offering | null
  /** Handles a message as the offering component. */
  readonly receive: (message: AnyMessage) => void
  readonly #collect: (reports: ReadonlyArray<unknown>) => AnyMessage | null
  readonly #readers = new Set<() => void>()
  readonly #reports = new Map<object, unknown>()
  #value: unknown
  #isCollecting = false

  constructor(
    share: Share,
    above: Offering | null,
    receive: (message: AnyMessage) => void,
    collect: (reports: ReadonlyArray<unknown>) => AnyMessage | null = () => null,
  ) {
    this.share = share
    this.above = above
    this.receive = receive
    this.#collect = collect
  }

  get value(): unknown {
    return this.#value
  }

  set value(value: unknown) {
    if (same(value, this.#value)) return
    this.#value = value
    for (const changed of this.#readers) changed()
  }

  /** Calls `changed` for every new value, until the returned function is called. */
  read(changed: () => void): () => void {
    this.#readers.add(changed)
    return () => this.#readers.delete(changed)
  }

  /** Takes the newest report of a component below. */
  report(from: object, report: unknown): void {
    if (this.#reports.has(from) && same(report, this.#reports.get(from))) return
    this.#reports.set(from, report)
    this.#collectSoon()
  }

  withdrawReport(from: object): void {
    if (this.#reports.delete(from)) this.#collectSoon()
  }

  /** Hands the offering component all reports, once for those that arrive together. */
  #collectSoon() {
    if (this.#isCollecting) return
    this.#isCollecting = true
    post(() => {
      this.#isCollecting = false
      const message = this.#collect([...this.#reports.values()])
      if (message) this.receive(message)
    }, 'frame')
  }
}

/** The nearest offering of a share, from `nearest` upwards. */
export function findOffering(share: Share, nearest: Offering | null): Offering | null {
  let offering = nearest
  while (offering && offering.share !== share) offering = offering.above
  return offering
}
