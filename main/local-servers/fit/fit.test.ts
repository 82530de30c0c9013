/*
 * Checks the memory estimate of a model, then the verdict on whether a computer can hold it. The
 * first test compares estimates with figures worked out from layers, heads, bytes and tokens. The
 * estimate of the larger model goes on to the second test, where each row changes a few members of
 * a computer that has nothing and names the exact reason expected.
 */
import { expect, test } from 'vitest'
import { checkHardwareFit, type HardwareFitCapacity } from './check-hardware-fit.ts'
import { estimateModelMemoryFootprint } from './model-memory.ts'

const qwen4 = estimateModelMemoryFootprint({
  architecture: 'Qwen4 35B-A3B MoE (qwen4exp)',
  expectedBytes: 36_007_915_136,
  gpuResidentBytes: 24_764_705_216,
  pleMmapBytes: 14_080_315_392,
  mtpBytes: 1_288_913_120,
  mmprojBytes: 902_822_368,
})

test('what a model takes follows from its files, its build and the length of its conversations', () => {
  // A head takes 256 × 2 bytes for its key and as many for its value, so 1024 per token. The index
  // takes 10 layers × 32,768 / 4 entries × 128 × 2 bytes.
  expect(qwen4).toMatchObject({
    fullAttentionKvBytes: 10 * 2 * 1024 * 32_768,
    qsaIndexerBytes: 20_971_520,
    slidingWindowKvBytes: 0,
    recurrentStateBytes: 66_846_720,
    totalDeviceGiB: expect.closeTo(26.51, 2),
    totalHostBytes: 14_080_315_392 + 2 * 66_846_720,
  })

  // 20 of its 24 layers look back 1024 tokens only.
  const zuzurav = { architecture: 'zuzurav2_loop' }
  // 1024 + 512 makes 6 blocks of 256, thus 1536 cells; a head takes 128 × 2 + 128 × 2 = 512 bytes
  // in each.
  const slidingWindowKvBytes = 20 * 8 * 512 * 1536
  expect(estimateModelMemoryFootprint(zuzurav)).toMatchObject({
    slidingWindowCells: 1536,
    slidingWindowKvBytes,
    fullAttentionKvBytes: 4 * 8 * 512 * 32_768,
    hostCheckpointBytes: 2 * slidingWindowKvBytes,
  })
  expect(estimateModelMemoryFootprint(zuzurav, { ctxTokens: 1000 }).slidingWindowCells).toBe(1000)
  // 0 counts as an answer and doesn't fall back to the usual 1024, so all 24 layers keep the whole
  // conversation.
  expect(estimateModelMemoryFootprint({ ...zuzurav, slidingWindow: 0 }).fullAttentionKvBytes).toBe(
    24 * 8 * 512 * 32_768,
  )

  // Two of these four layers have attention, with three heads on average.
  const mixed = { architecture: 'other', headCountKv: [0, 4, 0, 2], keyLength: 64 }
  // The value length isn't told, so it follows the key: 64 + 64 = 128 numbers per head.
  const compact = estimateModelMemoryFootprint(mixed, { ctxTokens: 32, kvCacheDtype: 'q8_0' })
  expect(compact.fullAttentionKvBytes).toBe(2 * 3 * 128 * 1.0625 * 32)
})

const nothing = { vramTotalMB: 0, vramFreeMB: 0, workingSetMB: 0, systemRamMB: 0, unifiedMemory: false }

test.each<[string, Partial<HardwareFitCapacity>, string]>([
  [
    'a card that is too small',
    { backend: 'cuda', vramTotalMB: 24_576 },
    'Requires 26.51 GiB GPU memory, exceeding 23.28 GiB usable capacity (24.0 GiB VRAM minus 0.72 GiB display reserve).',
  ],
  [
    'a card that others use',
    { backend: 'cuda', vramTotalMB: 32_768, vramFreeMB: 8192 },
    'Requires 26.51 GiB GPU memory; hardware supports 31.04 GiB, but other processes leave only 8.00 GiB free right now.',
  ],
  [
    'a large card in a small computer',
    { backend: 'cuda', vramTotalMB: 32_768, systemRamMB: 100 },
    'Host checkpoint state (0.12 GiB) exceeds available host RAM (0.1 GiB).',
  ],
  [
    'memory that the GPU shares',
    { backend: 'metal', systemRamMB: 65_536, unifiedMemory: true },
    'Fits in unified GPU working set (26.51 GiB / 48.00 GiB usable, +21.49 GiB headroom).',
  ],
  ['no GPU', { backend: 'none' }, 'No supported Metal or CUDA GPU backend detected.'],
])('%s', (_, capacity, reason) => {
  // The row comes last, so that its members win over the zeros and the missing backend.
  const verdict = checkHardwareFit(qwen4, { ...nothing, backend: 'none', ...capacity })
  expect(verdict).toMatchObject({ reason, fits: reason.startsWith('Fits') })
})
