/*
 * Pins down how typed text becomes a schedule or a gate, and how ages and sizes are worded. The
 * functions are called directly, without a screen or a game.
 */
import { expect, test } from 'vitest'
import { defaultAccessGate } from '../world/access-gate.ts'
import { gateFromTexts, gateWithMode } from './access-gate-form.ts'
import { formatByteSize, formatRelativeAge } from './formats.ts'
import { scheduleFromForm, withDayToggled } from './open-hours-form.ts'

/**
 * Good but awkward input: an hour of one digit, midnight as 24:00, a blank time zone and a
 * fraction of a minute.
 */
const hours = { opensAt: '9:00', closesAt: '24:00', timeZone: ' ', warningMinutes: '7.6' }

test('hours are kept when they can be, one opening for each day', () => {
  // Times count in minutes from midnight: 9 × 60 = 540 and 24 × 60 = 1440. The blank zone becomes
  // UTC and 7.6 is rounded to 8.
  const openings = [1, 3].map((dayOfWeek) => ({ dayOfWeek, startMinute: 540, endMinute: 1440 }))
  expect(scheduleFromForm(hours, [1, 3])).toEqual({ timezone: 'UTC', windows: openings, warningLeadMinutes: 8 })
  expect(scheduleFromForm(hours, [])).toBeUndefined()
  for (const wrong of [
    { opensAt: '18:00', closesAt: '15:00' },
    { opensAt: 'noon' },
    { timeZone: 'Mars/Basin' },
    { warningMinutes: '121' },
    { warningMinutes: '-1' },
    { warningMinutes: 'soon' },
  ]) {
    expect(scheduleFromForm({ ...hours, ...wrong }, [1])).toBeUndefined()
  }
  // A day switched on takes its sorted place, so 0 goes to the front; one already there is taken
  // out.
  expect([withDayToggled([1, 3, 5], 0), withDayToggled([1, 3, 5], 3)]).toEqual([
    [0, 1, 3, 5],
    [1, 5],
  ])
})

test('a gate keeps what its form leaves empty', () => {
  // The tier and handle are filled in so that a blank field wiping them would show.
  const gate = { ...defaultAccessGate, requiredTier: 'gold', allowedHandles: ['old'] }
  const empty = { gateTarget: ' ', gateTier: '', gateHandles: '' }
  expect(gateFromTexts(gate, empty)).toEqual(gate)
  expect(gateFromTexts(gate, { ...empty, gateTarget: ' mars ', gateHandles: 'ana, bo  cy,,dee' })).toEqual({
    ...gate,
    channelOrCourseId: 'mars',
    allowedHandles: ['ana', 'bo', 'cy', 'dee'],
  })
  expect(gateWithMode(gate, 'community_role').provider).toBe('twitch')
  expect(gateWithMode({ ...gate, provider: 'youtube' }, 'classroom_roster').provider).toBe('youtube')
})

test('ages and sizes are short', () => {
  // In minutes these are 0, 1 and 1500; the last makes 25 hours, hence one day.
  const ages = [59, 60, 25 * 3600].map((seconds) => formatRelativeAge(0, seconds * 1000))
  expect(ages).toEqual(['Just now', '1m ago', '1d ago'])
  // 1535 / 1024 is just under 1.5 and rounds down, while 1536 is exactly 1.5 and rounds up.
  expect([1000, 1535, 1536].map(formatByteSize)).toEqual(['1000 B', '1 KB', '2 KB'])
})
