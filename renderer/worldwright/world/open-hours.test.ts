/*
 * Pins down the weekly hours from typed clock times to the words people read. Fixed instants are
 * passed in, so the results don't depend on the day of the run. The cases cover the closing
 * warning, openings that meet at midnight, clock changes, unknown zones and what the schedule's
 * schema refuses.
 */
import { Schema } from 'effect'
import { expect, it } from 'vitest'
import { type OpenWindow, WorldSchedule } from './model.ts'
import { evaluateWorldSchedule, expandOpenIntervals, parseClockMinutes } from './open-hours.ts'
import { formatWeekdayClockInZone, zonedWallTimeToEpochMs } from './time-zone.ts'

const opening = (dayOfWeek: number, from: string, to: string): OpenWindow => ({
  dayOfWeek,
  startMinute: parseClockMinutes(from) ?? 0,
  endMinute: parseClockMinutes(to) ?? 0,
})
const summary = (time: string, windows: OpenWindow[], more: Partial<WorldSchedule> = {}) =>
  evaluateWorldSchedule({ timezone: 'UTC', windows, ...more }, Date.parse(time)).summary

it('says in a few words when a world is open', () => {
  // With 4 minutes left the default lead of 5 applies, and 30 seconds round up to 1m. A lead of 0
  // turns the warning off. At 11:00 sharp the world is already closed.
  const morning = [opening(1, '10:00', '11:00')] // Mondays; the 4th of January 2027 is one
  expect(summary('2027-01-04T10:30Z', morning)).toBe('Open until 11:00')
  expect(summary('2027-01-04T10:56Z', morning)).toBe('Closing in 4m')
  expect(summary('2027-01-04T10:59:30Z', morning)).toBe('Closing in 1m')
  expect(summary('2027-01-04T10:59:30Z', morning, { warningLeadMinutes: 0 })).toBe('Open until 11:00')
  expect(summary('2027-01-04T11:00Z', morning)).toBe('Opens Mon 10:00')
  expect(summary('2027-01-04T11:00Z', [])).toBe('Closed, no hours set')
  // Two windows that meet at midnight count as one opening, so the end shown is 02:00 and not
  // midnight.
  const overnight = [opening(1, '20:00', '24:00'), opening(2, '00:00', '02:00')]
  expect(summary('2027-01-04T23:30Z', overnight)).toBe('Open until 02:00')
})

it('follows clocks that are set forward and back', () => {
  const zone = 'America/Chicago'
  const at = (month: number, day: number, minute: number) =>
    new Date(zonedWallTimeToEpochMs(2027, month, day, minute, zone)).toISOString()
  // Minute 150 doesn't exist on this day, so it becomes the instant of the jump, 03:00 local time.
  expect(at(3, 14, 150)).toBe('2027-03-14T08:00:00.000Z') // 02:30 is skipped
  // The earlier of the two is taken, while summer time still holds.
  expect(at(11, 7, 90)).toBe('2027-11-07T06:30:00.000Z') // 01:30 comes twice
  expect(formatWeekdayClockInZone(Date.parse('2027-07-01T00:05Z'), zone)).toBe('Wed 19:05')
  // An unknown zone is reckoned as UTC here, though the schema refuses it when decoding.
  const schedule = { timezone: 'Mars/Olympus', windows: [opening(1, '10:00', '11:00')] }
  expect(expandOpenIntervals(schedule, Date.parse('2027-01-04T10:30Z'))[0]?.startMs).toBe(
    Date.parse('2027-01-04T10:00Z'),
  )
})

it('reads typed times, and refuses hours that make no sense', () => {
  const typed = ['9:05', ' 09:05 ', '24:00', '24:30', '7:5', '12:60', 'noon']
  // 24:00 is the last minute accepted, and minutes need two digits.
  expect(typed.map(parseClockMinutes)).toEqual([545, 545, 1440, null, null, null, null])

  const decode = (schedule: object) => Schema.decodeUnknownSync(WorldSchedule)({ timezone: 'UTC', ...schedule })
  const opened = (startMinute: number, endMinute: number) =>
    decode({ windows: [{ dayOfWeek: 0, startMinute, endMinute }] })
  expect(opened(600, 1440).windows).toHaveLength(1)
  expect(() => opened(600, 600)).toThrow('OpenWindow startMinute must be strictly less than endMinute')
  expect(() => opened(1440, 1440)).toThrow('Start minute of day (0-1439)')
  expect(() => decode({ timezone: ' UTC', windows: [] })).toThrow('Valid IANA timezone string')
  expect(() => decode({ timezone: 'Mars/Olympus', windows: [] })).toThrow('Valid IANA timezone string')
  expect(() => decode({ windows: [], warningLeadMinutes: 121 })).toThrow('(0-120)')
})
