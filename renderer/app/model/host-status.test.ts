/*
 * Checks that the decoders of host data refuse foreign records, and that they replace single bad
 * fields in the records they accept.
 */
import { expect, test } from 'vitest'
import { decodeLocalModelSnapshot } from './decode-local-model.ts'
import {
  decodeClaudeDelegateSettings,
  decodeErgoStatus,
  decodeFireworksStatus,
  decodeSubqStatus,
} from './host-status.ts'

test('only what tells of the right thing is a status', () => {
  // `model` alone doesn't mark an Ergo status; a `url` or a boolean `configured` has to be there.
  expect([decodeErgoStatus({ model: 'm' }), decodeSubqStatus(null), decodeFireworksStatus([])]).toEqual([
    null,
    null,
    null,
  ])
  // The text `8` isn't taken for a number, and a blank error counts as none.
  expect(decodeErgoStatus({ configured: true, error: ' ', gpus: '8' })).toEqual({
    url: '',
    configured: true,
    reachable: false,
    model: null,
    backend: null,
    gpus: null,
    specK: null,
    maxCtx: null,
    latencyMs: null,
    error: null,
    hasApiKey: false,
    checkedAtMs: 0,
  })
})

test('the settings of the delegate', () => {
  const settings = (more: object) => decodeClaudeDelegateSettings({ claudeDelegateEnabled: true, ...more })
  // A budget of 0 or less falls back to 5, and 7.5 is kept.
  expect([0, -1, 7.5].map((usd) => settings({ claudeDelegateMaxBudgetUsd: usd })?.maxBudgetUsd)).toEqual([5, 5, 7.5])
  expect(settings({ claudeDelegatePermissionMode: 'all' })?.permissionMode).toBe('default')
  expect(decodeClaudeDelegateSettings({})).toBeNull()
})

test('a snapshot of the models on this machine', () => {
  expect([{ hardware: null, variants: [] }, { hardware: {} }].map(decodeLocalModelSnapshot)).toEqual([null, null])
  // Only the first entry has an id, so the other two are dropped, and that id also becomes the
  // active and the recommended one.
  const variants = [{ id: 'qwen4-x', shardCount: 1, minRamGB: 0, state: 'lost' }, { name: 'no id' }, null]
  expect(decodeLocalModelSnapshot({ snapshot: { hardware: {}, variants, download: { pct: 120 } } })).toMatchObject({
    activeVariantId: 'qwen4-x',
    hardware: { verdict: 'LM_HW_NO_GPU', recommendedCtx: 32_768, recommendedVariantId: 'qwen4-x' },
    variants: [{ modelFamily: 'qwen4-35b-a3b', minRamGB: 12, state: 'not_installed' }],
    download: { phase: 'idle', pct: 100 },
    rollbackNotice: null,
  })
})
