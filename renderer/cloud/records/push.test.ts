/*
 * Checks how changes are merged into push preferences and how an answer of the cloud becomes full
 * settings. Both start from the defaults, so each case names only what differs.
 */
import { expect, test } from 'vitest'
import {
  defaultPushPreferences as base,
  mergePushPreferences,
  type PushDevice,
  type PushPreferencesPatch,
  toPushSettings,
} from './push.ts'

// Minutes wrap around the day of 1440: -30 becomes 1410, and 1500.9 is floored to 1500, then 60.
// Offsets are clamped instead: -800.7 ends at -720. The last case shows that trimming comes before
// the cut to 80, or the space would take one place.
test.each<[PushPreferencesPatch, object]>([
  [{ notifyOnFailure: false }, { notifyOnFailure: false, notifyOnQuestion: true }],
  [
    { quietHoursStartMinute: -30, quietHoursEndMinute: 1500.9 },
    { quietHoursStartMinute: 1410, quietHoursEndMinute: 60 },
  ],
  [{ utcOffsetMinutes: -800.7 }, { utcOffsetMinutes: -720 }],
  [{ utcOffsetMinutes: Number.NaN, timezone: ' ' }, base],
  [{ timezone: ` ${'x'.repeat(100)}` }, { timezone: 'x'.repeat(80) }],
])('preferences with %o', (patch, merged) => {
  expect(mergePushPreferences(base, patch)).toMatchObject(merged)
})

test('a time zone can be taken back', () => {
  const there = { ...base, timezone: 'Europe/Zurich' }
  expect(mergePushPreferences(there)).toEqual(there)
  expect(mergePushPreferences(there, { timezone: null })).toEqual(base)
})

test('an answer without devices leaves those that are known', () => {
  const device = { deviceId: 'phone' } as PushDevice
  expect(toPushSettings({ updatedAtMs: 1, preferences: { notifyOnFailure: false } }, [device])).toEqual({
    preferences: { ...base, notifyOnFailure: false },
    devices: [device],
    updatedAtMs: 1,
  })
  // An empty list is an answer too and replaces the known devices; only a missing one keeps them.
  expect(toPushSettings({ devices: [] }, [device]).devices).toEqual([])
})
