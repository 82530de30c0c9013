import type { Transcript } from '#shared/ipc/calls/voice.ts'

/** Samples of 32 bits, 16,000 a second. */
const bytesPerSecond = 64_000
const longestBytes = 120 * bytesPerSecond
/** Less than this is no speech. */
const shortestBytes = 0.02 * bytesPerSecond
const shortestPartialBytes = 0.5 * bytesPerSecond
const partialPauseMs = 750

interface SessionTools {
  readonly transcribe: (audio: Uint8Array<ArrayBuffer>) => Promise<Transcript>
  readonly onPartial: (text: string) => void
}

/** What a person says, from the moment in which they begin to dictate. */
export class DictationSession {
  readonly id: string
  readonly #tools: SessionTools
  readonly #chunks: Uint8Array[] = []
  #bytes = 0
  #isAsking = false
  #askedAt = Number.NEGATIVE_INFINITY
  /** What was understood so far. */
  partial = ''

  constructor(id: string, tools: SessionTools) {
    this.id = id
    this.#tools = tools
  }

  /** A page stops by itself before it gets too long. */
  add(chunk: Uint8Array): void {
    if (this.#bytes + chunk.length > longestBytes) return
    this.#chunks.push(chunk)
    this.#bytes += chunk.length
  }

  /** Writes down what there is, unless that was only just done. */
  requestPartial(): void {
    const now = performance.now()
    if (this.#isAsking || this.#bytes < shortestPartialBytes || now - this.#askedAt < partialPauseMs) return
    this.#isAsking = true
    this.#askedAt = now
    this.#tools
      .transcribe(Buffer.concat(this.#chunks))
      .then(
        ({ text }) => {
          this.partial = text
          this.#tools.onPartial(text)
        },
        () => {}, // the whole text at the end is what counts
      )
      .finally(() => {
        this.#isAsking = false
      })
  }

  /** Null when hardly anything was recorded. */
  async finish(): Promise<Transcript | null> {
    return this.#bytes < shortestBytes ? null : this.#tools.transcribe(Buffer.concat(this.#chunks))
  }
}
