/*
 * Pins down how incomplete snapshots are decoded: null without hardware or a list of variants,
 * otherwise defaults in place of unusable values.
 */
import { expect, test } from 'vitest'
import { decodeLocalModelSnapshot } from './local-model.ts'

test('a snapshot of the models on this machine', () => {
  expect([{ hardware: null, variants: [] }, { hardware: {} }].map(decodeLocalModelSnapshot)).toEqual([null, null])
  const variants = [{ id: 'qwen4-x', shardCount: 1, minRamGB: 0, state: 'lost' }, { name: 'no id' }, null]
  // Entries without an id drop out, so `qwen4-x` comes first and fills both variant ids that the
  // input leaves out.
  expect(decodeLocalModelSnapshot({ snapshot: { hardware: {}, variants, download: { pct: 120 } } })).toMatchObject({
    activeVariantId: 'qwen4-x',
    hardware: { verdict: 'LM_HW_NO_GPU', recommendedCtx: 32_768, recommendedVariantId: 'qwen4-x' },
    variants: [{ modelFamily: 'qwen4-35b-a3b', minRamGB: 12, state: 'not_installed' }],
    download: { phase: 'idle', pct: 100 },
    rollbackNotice: null,
  })
})
