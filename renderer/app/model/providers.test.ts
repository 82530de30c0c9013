/*
 * Checks which stored delegate settings fall back to defaults and which yield none.
 */
import { expect, test } from 'vitest'
import { decodeClaudeDelegateSettings } from './providers.ts'

test('the settings of the delegate', () => {
  const settings = (more: object) => decodeClaudeDelegateSettings({ claudeDelegateEnabled: true, ...more })
  // 0 and -1 fail `budget > 0` and become 5.
  expect([0, -1, 7.5].map((usd) => settings({ claudeDelegateMaxBudgetUsd: usd })?.maxBudgetUsd)).toEqual([5, 5, 7.5])
  expect(settings({ claudeDelegatePermissionMode: 'all' })?.permissionMode).toBe('default')
  // Without `claudeDelegateEnabled` the answer is null, not defaults.
  expect(decodeClaudeDelegateSettings({})).toBeNull()
})
