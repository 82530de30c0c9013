import { base64Decode, base64Encode } from '#shared/text/base64.ts'

/** Sound as samples from -1 to 1, and as the Base64 of 16-bit numbers in which it travels. */

export function encodePcm16(samples: Float32Array): string {
  const bytes = new DataView(new ArrayBuffer(samples.length * 2))
  samples.forEach((sample, index) => {
    const within = Math.max(-1, Math.min(1, sample))
    bytes.setInt16(index * 2, Math.round(within * (within < 0 ? 32_768 : 32_767)), true)
  })
  return base64Encode(new Uint8Array(bytes.buffer))
}

/** Half a sample at the end is dropped. */
export function decodePcm16(text: string): Float32Array<ArrayBuffer> {
  const { buffer, byteLength } = base64Decode(text)
  const bytes = new DataView(buffer)
  return Float32Array.from(
    { length: Math.floor(byteLength / 2) },
    (_, index) => bytes.getInt16(index * 2, true) / 32_768,
  )
}

/** The root mean square. */
export const loudness = (samples: Float32Array): number =>
  samples.length === 0 ? 0 : Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length)

/** How far a meter goes for a loudness, both from 0 to 1. Speech is quiet compared with what could be. */
export const meterLevel = (loudness: number): number => Math.min(1, (loudness * 3.8) ** 0.72)

export interface WavSound {
  readonly wavBase64: string
  readonly durationMs: number
  readonly byteLength: number
}

const WAV_HEADER_BYTES = 44

/** A file of one channel, from pieces of 16-bit samples. */
export function encodePcm16Wav(chunks: readonly string[], sampleRate: number) {
  const pieces = chunks.map(base64Decode).map((piece) => piece.subarray(0, piece.length & ~1))
  const dataBytes = pieces.reduce((length, piece) => length + piece.length, 0)
  const wavBytes = new Uint8Array(WAV_HEADER_BYTES + dataBytes)
  const header = new DataView(wavBytes.buffer)
  const write = (at: number, text: string) => wavBytes.set(new TextEncoder().encode(text), at)
  write(0, 'RIFF')
  header.setUint32(4, WAV_HEADER_BYTES - 8 + dataBytes, true)
  write(8, 'WAVEfmt ')
  header.setUint32(16, 16, true)
  header.setUint16(20, 1, true) // samples as they are
  header.setUint16(22, 1, true) // channels
  header.setUint32(24, sampleRate, true)
  header.setUint32(28, sampleRate * 2, true) // bytes a second
  header.setUint16(32, 2, true) // bytes a sample
  header.setUint16(34, 16, true) // bits a sample
  write(36, 'data')
  header.setUint32(40, dataBytes, true)
  let at = WAV_HEADER_BYTES
  for (const piece of pieces) {
    wavBytes.set(piece, at)
    at += piece.length
  }
  const sampleCount = dataBytes / 2
  return { wavBytes, sampleCount, durationMs: Math.round((sampleCount / sampleRate) * 1000) }
}

/** Null when there is nothing to hear. */
export function pcmChunksToWavBase64(chunks: readonly string[], sampleRate: number): WavSound | null {
  const { durationMs, sampleCount, wavBytes } = encodePcm16Wav(chunks, sampleRate)
  return sampleCount > 0 ? { wavBase64: base64Encode(wavBytes), durationMs, byteLength: wavBytes.length } : null
}
