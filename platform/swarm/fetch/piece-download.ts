import type { Piece } from '../file-pieces.ts'
import { elapsed, type Pace } from '../pace.ts'

/** Somebody who has pieces of the file. */
export interface PieceSource {
  readonly kind: 'hf' | 'swarm'
  /** Whether it gives out this piece now. Most peers let others wait for minutes, or for ever. */
  has(piece: Piece): boolean
  /** How much of a piece has come, of those that are just being fetched. */
  received(piece: Piece): number
  /** The file's part of each of these neighbours, already checked. A failure ends the work with this source. */
  fetch(pieces: readonly Piece[], signal: AbortSignal): Promise<Buffer[]>
}

/** Small pieces are asked for together, as many as these bytes hold. */
const SPAN_BYTES = 1_048_576
/** How far ahead of the file's beginning pieces are fetched. They wait in memory until it reaches them. */
const AHEAD_BYTES = 64 * SPAN_BYTES
const LEAST_SPANS_AHEAD = 4
/** What takes longer may be fetched from others, too: everything behind it waits. */
const SLOW_MS = 1000
const MOST_RACERS = 3

interface Span {
  readonly pieces: readonly Piece[]
  readonly racers: Map<PieceSource, AbortController>
  startedMs: number
  parts?: Buffer[]
}

/** Hands out pieces to many sources, and puts them in order. */
export class PieceDownload {
  readonly #spans: Span[]
  readonly #append: (bytes: Buffer) => Promise<void>
  readonly #pace: Pace
  /** The first span that isn't written yet. */
  #next = 0
  #written = Promise.resolve()
  readonly #sources = new Set<PieceSource>()
  /** How long each source took for its last span. */
  readonly #tookMs = new WeakMap<PieceSource, number>()
  #changed = Promise.withResolvers<void>()

  /** When `append` fails, the signals of all work have to be aborted. */
  constructor(pieces: readonly Piece[], append: (bytes: Buffer) => Promise<void>, pace: Pace) {
    this.#spans = spansOf(pieces)
    this.#append = append
    this.#pace = pace
  }

  get isDone(): boolean {
    return this.#next === this.#spans.length
  }

  /** Pieces that are just being fetched, and by whom. */
  get active(): { piece: Piece; source: PieceSource }[] {
    return this.#window().flatMap(({ pieces, racers, parts }) => {
      const [racer] = racers.keys()
      return racer && !parts ? pieces.map((piece) => ({ piece, source: racer })) : []
    })
  }

  /** Pieces that wait until the file reaches them. */
  get early(): Piece[] {
    return this.#window().flatMap(({ pieces, parts }) => (parts ? pieces : []))
  }

  /** Resolves when the file is whole, and rejects when the source fails. */
  async work(source: PieceSource, signal: AbortSignal): Promise<void> {
    signal.addEventListener('abort', () => this.tellChange(), { once: true })
    this.#sources.add(source)
    try {
      while (!this.isDone) await this.#fetchNext(source, signal)
    } finally {
      this.#sources.delete(source)
    }
  }

  async #fetchNext(source: PieceSource, signal: AbortSignal): Promise<void> {
    await this.#pace.whileRunning(signal)
    const span = this.#choose(source)
    if (!span) {
      await Promise.race([this.#changed.promise, elapsed(SLOW_MS, [signal])])
      return signal.throwIfAborted()
    }
    const racer = new AbortController()
    span.racers.set(source, racer)
    const startedMs = performance.now()
    span.startedMs = startedMs
    const { interruption } = this.#pace
    try {
      const parts = await source.fetch(span.pieces, AbortSignal.any([signal, racer.signal, interruption]))
      span.parts ??= parts
      this.#tookMs.set(source, performance.now() - startedMs)
      for (const other of span.racers.values()) other.abort()
      this.#write()
    } catch (error) {
      if (signal.aborted || !(racer.signal.aborted || interruption.aborted)) throw error
    } finally {
      span.racers.delete(source)
      this.tellChange()
    }
  }

  #window(): Span[] {
    const size = this.#spans[0]?.pieces.reduce((sum, { start, end }) => sum + end - start, 0) ?? 1
    const count = Math.max(LEAST_SPANS_AHEAD, Math.floor(AHEAD_BYTES / size))
    return this.#spans.slice(this.#next, this.#next + count)
  }

  /** The next span that nobody fetches, or else one that somebody else is slow with. */
  #choose(source: PieceSource): Span | undefined {
    const open = this.#window().filter(
      ({ parts, pieces, racers }) => !parts && !racers.has(source) && pieces.every((piece) => source.has(piece)),
    )
    const free = open.filter((span) => countGiving(span) === 0)
    // A web server gives long stretches best, so peers come towards it from the other end.
    const hasWeb = source.kind === 'swarm' && [...this.#sources].some(({ kind }) => kind === 'hf')
    const tookMs = this.#tookMs.get(source) ?? Number.POSITIVE_INFINITY
    const slow = (span: Span) => {
      const ms = performance.now() - span.startedMs
      // A quick one may always help: a few slow ones would hold up everything.
      return ms > SLOW_MS && (countGiving(span) < MOST_RACERS || ms > tookMs)
    }
    return free.at(hasWeb ? -1 : 0) ?? open.find(slow)
  }

  /** Appends what is complete, one after the other also when several sources finish at once. */
  #write(): void {
    const write = async () => {
      for (let span = this.#spans[this.#next]; span?.parts; span = this.#spans[this.#next]) {
        await this.#append(Buffer.concat(span.parts))
        span.parts = []
        this.#next++
        // There is room for another span now, while the rest is still being written.
        this.tellChange()
      }
    }
    this.#written = this.#written.then(write)
    // Whoever appends knows of it, and ends the work.
    this.#written.catch(() => undefined)
  }

  /** To be called when a source has got more pieces, too. */
  tellChange(): void {
    this.#changed.resolve()
    this.#changed = Promise.withResolvers()
  }
}

/** Racers that have been stopped on the way wait, perhaps for ever, and keep nobody else from the span. */
const countGiving = ({ pieces, racers }: Span) => [...racers.keys()].filter((racer) => racer.has(pieces[0]!)).length

function spansOf(pieces: readonly Piece[]): Span[] {
  const spans: (Span & { pieces: Piece[] })[] = []
  let bytes = Number.POSITIVE_INFINITY
  for (const piece of pieces) {
    const length = piece.end - piece.start
    if (bytes + length > SPAN_BYTES) {
      spans.push({ pieces: [], racers: new Map(), startedMs: 0 })
      bytes = 0
    }
    spans.at(-1)!.pieces.push(piece)
    bytes += length
  }
  return spans
}
