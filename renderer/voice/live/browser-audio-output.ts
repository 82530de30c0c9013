import { decodePcm16, loudness, meterLevel } from '../samples.ts'

/** After a pause, the next piece starts this much later than now: others can come until then without a gap. */
const LEAD_SECONDS = 0.02
/** A pause between two sentences isn't the end. */
const LEAST_LEVEL = 0.01

/** Plays what the model says, piece after piece as it comes. */
export class BrowserAudioOutput {
  readonly #onLevel: (level: number) => void
  readonly #playing = new Set<AudioBufferSourceNode>()
  #context: AudioContext | null = null
  /** In the context's time. */
  #nextStart = 0

  /** Hears how loud each piece is, and 0 when nothing is left to play. */
  constructor(onLevel: (level: number) => void) {
    this.#onLevel = onLevel
  }

  enqueuePcm16Base64(data: string, sampleRate: number): void {
    const samples = decodePcm16(data)
    if (samples.length === 0) return
    this.#context ??= new AudioContext()
    const context = this.#context
    context.resume().catch(() => {}) // the call has ended before the browser let it be heard
    const buffer = context.createBuffer(1, samples.length, sampleRate)
    buffer.copyToChannel(samples, 0)
    const piece = new AudioBufferSourceNode(context, { buffer })
    piece.connect(context.destination)
    piece.onended = () => {
      if (this.#playing.delete(piece) && this.#playing.size === 0) this.#onLevel(0)
    }
    this.#nextStart = Math.max(this.#nextStart, context.currentTime + LEAD_SECONDS)
    piece.start(this.#nextStart)
    this.#nextStart += buffer.duration
    this.#playing.add(piece)
    this.#onLevel(Math.max(LEAST_LEVEL, meterLevel(loudness(samples))))
  }

  /** Nothing of what has come is heard any more. */
  flush(): void {
    for (const piece of this.#playing) piece.stop()
    this.#playing.clear()
    this.#nextStart = 0
    this.#onLevel(0)
  }

  async close(): Promise<void> {
    this.flush()
    await this.#context?.close()
    this.#context = null
  }
}
