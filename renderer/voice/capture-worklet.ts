/** Hands what the microphone hears to the page, in blocks of `blockSamples`. It runs on the browser's audio thread. */
class VxPcmCaptureProcessor extends AudioWorkletProcessor {
  readonly #blockSamples: number
  #block: Float32Array<ArrayBuffer>
  #filled = 0

  constructor({ processorOptions }: { processorOptions: { blockSamples: number } }) {
    super()
    this.#blockSamples = processorOptions.blockSamples
    this.#block = new Float32Array(this.#blockSamples)
    // The page wants the rest.
    this.port.onmessage = () => {
      this.#handOver()
      this.port.postMessage(null)
    }
  }

  process([input]: readonly (readonly Float32Array[])[]): boolean {
    for (const sample of input?.[0] ?? []) {
      this.#block[this.#filled++] = sample
      if (this.#filled === this.#blockSamples) this.#handOver()
    }
    return true
  }

  #handOver() {
    this.port.postMessage(this.#block.subarray(0, this.#filled), [this.#block.buffer])
    this.#block = new Float32Array(this.#blockSamples)
    this.#filled = 0
  }
}

registerProcessor('vx-pcm-capture-processor', VxPcmCaptureProcessor)
