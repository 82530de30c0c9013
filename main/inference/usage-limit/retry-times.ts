import { numberOf, textOf } from '#shared/json/fields.ts'

/** Times as providers write them, in milliseconds. What can't be read is undefined. */

const units: readonly (readonly [names: string, ms: number])[] = [
  ['ns|nanoseconds?', 1e-6],
  ['us|[µμ]s|microseconds?', 1e-3],
  ['ms|milliseconds?', 1],
  ['s|secs?|seconds?', 1000],
  ['m|mins?|minutes?', 60_000],
  ['h|hrs?|hours?', 3_600_000],
  ['d|days?', 86_400_000],
]

const number = String.raw`\d+(?:\.\d+)?`
const unit = `(?:${units.map(([names]) => names).join('|')})(?![a-z])`
const amount = String.raw`${number}\s*${unit}`

/** `1h30m`, `2 hours 30 minutes`: a part of patterns that ignore case. */
export const durationPhrase = String.raw`${amount}(?:\s*${amount})*`

/** A date and time that says its time zone: a part of patterns. */
export const zonedTime = String.raw`\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?(?:Z|[+-]\d\d:?\d\d)`

const wholeDuration = new RegExp(`^${durationPhrase}$`, 'i')
const amounts = new RegExp(String.raw`(${number})\s*(${unit})`, 'gi')

/** Reads `1h30m`. A bare number is in seconds. */
export function parseDurationMs(text: string): number | undefined {
  const duration = text.trim()
  if (isNumeric(duration)) return duration.startsWith('-') ? undefined : Math.round(Number(duration) * 1000)
  if (!wholeDuration.test(duration)) return
  const total = [...duration.matchAll(amounts)].reduce(
    (sum, [, count, name]) => sum + Number(count) * msOfUnit(name!),
    0,
  )
  return total > 0 ? Math.max(1, Math.round(total)) : 0
}

const msOfUnit = (name: string) => units.find(([names]) => new RegExp(`^(?:${names})$`, 'i').test(name))?.[1] ?? 0

export function parseDateMs(text: string): number | undefined {
  const time = Date.parse(text.trim())
  return time > 0 ? time : undefined
}

/** Takes seconds or milliseconds since 1970: which of them tells the size. */
export function toEpochMs(time: number): number | undefined {
  if (!Number.isFinite(time) || time <= 0) return
  return Math.round(time < 1e11 ? time * 1000 : time)
}

/** Reads a time however it is given: as a number, as a number in a text, or as a date. */
export function timeOf(value: unknown): number | undefined {
  const text = textOf(value)?.trim()
  if (!text) return toEpochMs(numberOf(value) ?? 0)
  return isNumeric(text) ? toEpochMs(Number(text)) : parseDateMs(text)
}

export const isNumeric = (text: string): boolean => /^[+-]?\d+(?:\.\d+)?$/.test(text)

const clockTime = String.raw`(\d{1,2}:\d\d(?::\d\d)?)`
const dated = new RegExp(
  String.raw`try again at ([a-z]+ \d{1,2})(?:st|nd|rd|th)?,? (\d{4}),? ${clockTime}(?:\s*([ap]m)\b)?`,
  'i',
)
const timeOnly = new RegExp(String.raw`try again at ${clockTime}\s*([ap]m)\b`, 'i')

/** Reads `try again at Mar 5th, 2026 4:10 PM`, or `try again at 4:10 PM`, which is the next time that it is so late. */
export function parseRetryClockTime(text: string, nowMs: number): number | undefined {
  const [, day, year, time, half = ''] = dated.exec(text) ?? []
  if (day) return parseDateMs(`${day} ${year} ${time} ${half} UTC`)
  const [, clock, halfOfDay] = timeOnly.exec(text) ?? []
  if (!clock) return
  const today = parseDateMs(`${new Date(nowMs).toISOString().slice(0, 10)} ${clock} ${halfOfDay} UTC`)
  return today !== undefined && today <= nowMs ? today + 86_400_000 : today
}
