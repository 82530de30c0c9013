/** Wall-clock times of IANA time zones. What isn't a zone counts as UTC, except where it is asked about. */

export interface ZonedDateTimeParts {
  readonly year: number
  /** From 1 to 12. */
  readonly month: number
  readonly day: number
  /** Sunday is 0. */
  readonly dayOfWeek: number
  readonly hour: number
  readonly minute: number
  readonly second: number
}

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const weekdays = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat']

export function isValidTimeZone(zone: unknown): zone is string {
  if (typeof zone !== 'string' || !zone || zone !== zone.trim()) return false
  try {
    clockFormat(zone)
    return true
  } catch {
    return false
  }
}

export const zoneOrUtc = (zone: string) => (isValidTimeZone(zone) ? zone : 'UTC')

export function zonedDateTimeParts(epochMs: number, zone: string): ZonedDateTimeParts {
  const found: Record<string, string> = {}
  for (const { type, value } of partsFormat(zone).formatToParts(epochMs)) found[type] = value
  const number = (name: string, missing: number) => Number(found[name] ?? missing)
  return {
    year: number('year', 1970),
    month: number('month', 1),
    day: number('day', 1),
    dayOfWeek: Math.max(0, weekdays.indexOf(found.weekday ?? 'Thu')),
    hour: number('hour', 0) % 24,
    minute: number('minute', 0),
    second: number('second', 0),
  }
}

/**
 * The instant at which a zone's clocks show a time. Of a time that occurs twice it is the first; for one that is skipped
 * it is the first minute after the jump. `minuteOfDay` 1440 is the next day's midnight.
 */
export function zonedWallTimeToEpochMs(
  year: number,
  month: number,
  day: number,
  minuteOfDay: number,
  zone: string,
): number {
  const wanted = Date.UTC(year, month - 1, day) + minuteOfDay * MINUTE
  const offset = (epochMs: number) => wallClock(epochMs, zone) - epochMs
  const guess = wanted - offset(wanted)
  const found = wanted - offset(guess)
  if (wallClock(found, zone) === wanted) {
    return wallClock(found - HOUR, zone) === wanted ? found - HOUR : found
  }
  let low = Math.floor((Math.min(guess, found) - HOUR) / MINUTE) * MINUTE
  let high = Math.ceil((Math.max(guess, found) + HOUR) / MINUTE) * MINUTE
  while (low < high) {
    const middle = low + Math.floor((high - low) / (2 * MINUTE)) * MINUTE
    if (wallClock(middle, zone) >= wanted) high = middle
    else low = middle + MINUTE
  }
  return low
}

/** "09:05" */
export const formatClockInZone = (epochMs: number, zone: string) => clockFormat(zoneOrUtc(zone)).format(epochMs)

/** "Mon 09:05" */
export const formatWeekdayClockInZone = (epochMs: number, zone: string) =>
  `${weekdays[zonedDateTimeParts(epochMs, zoneOrUtc(zone)).dayOfWeek]} ${formatClockInZone(epochMs, zone)}`

/** What a zone's clocks show, as if it were a time in UTC. Whole seconds. */
function wallClock(epochMs: number, zone: string): number {
  const { year, month, day, hour, minute, second } = zonedDateTimeParts(epochMs, zone)
  return Date.UTC(year, month - 1, day, hour, minute, second)
}

/** Making a format takes long, so there is one for each zone. A zone that doesn't exist throws. */
function formatOfZone(fields: Intl.DateTimeFormatOptions) {
  const known = new Map<string, Intl.DateTimeFormat>()
  return (zone: string) => {
    const format = known.get(zone) ?? new Intl.DateTimeFormat('en-US', { ...fields, hourCycle: 'h23', timeZone: zone })
    known.set(zone, format)
    return format
  }
}

const time = { hour: '2-digit', minute: '2-digit' } as const
const clockFormat = formatOfZone(time)
const partsFormat = formatOfZone({
  ...time,
  weekday: 'short',
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  second: '2-digit',
})
