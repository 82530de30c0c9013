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
