/*
 * Checks the WAV file that is built from Base64 pieces, an empty one among them.
 */
import { expect, test } from 'vitest'
import { encodePcm16, encodePcm16Wav, pcmChunksToWavBase64 } from './samples.ts'

test('pieces of sound make a file', () => {
  const second = encodePcm16(new Float32Array(16_000).fill(0.5))
  const { durationMs, wavBytes } = encodePcm16Wav([second, '', second], 16_000)
  // Two seconds of 16,000 samples at two bytes each, after the header.
  expect([durationMs, wavBytes.length]).toEqual([2000, 44 + 64_000])
  const header = new DataView(wavBytes.buffer)
  expect(new TextDecoder().decode(wavBytes.subarray(0, 4))).toBe('RIFF')
  // 0.5 × 32,767 is 16,383.5, rounded to 16,384.
  expect([header.getUint32(24, true), header.getUint32(40, true), header.getInt16(44, true)]).toEqual([
    16_000, 64_000, 16_384,
  ])
  expect(pcmChunksToWavBase64([''], 16_000)).toBeNull()
})
