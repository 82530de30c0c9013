/*
 * Turns the typed opening hours into a schedule, giving each open day the same window, and
 * switches single days on and off.
 */
import type { WorldSchedule } from '../world/model.ts'
import { parseClockMinutes } from '../world/open-hours.ts'
import { isValidTimeZone } from '../world/time-zone.ts'
import type { TypedTexts } from './hud-model.ts'

type Hours = Pick<TypedTexts, 'opensAt' | 'closesAt' | 'timeZone' | 'warningMinutes'>

const LONGEST_WARNING = 120

/** The hours that the form describes; nothing when they can't be kept. */
export function scheduleFromForm(texts: Hours, openDays: readonly number[]): WorldSchedule | undefined {
  const [startMinute, endMinute] = [parseClockMinutes(texts.opensAt), parseClockMinutes(texts.closesAt)]
  const timezone = texts.timeZone.trim() || 'UTC'
  const lead = Number(texts.warningMinutes)
  // A window can't run past midnight: 22:00 to 02:00 is refused, and so are two equal times.
  if (startMinute === null || endMinute === null || startMinute >= endMinute || openDays.length === 0) return undefined
  // The range is asked for and then negated, so that NaN, from a text such as "ten", fails too.
  if (!isValidTimeZone(timezone) || !(lead >= 0 && lead <= LONGEST_WARNING)) return undefined
  const windows = openDays.map((dayOfWeek) => ({ dayOfWeek, startMinute, endMinute }))
  return { timezone, windows, warningLeadMinutes: Math.round(lead) }
}

/**
 * Gives a new list either way. The plain sort compares as text, which is right for single digits.
 */
export const withDayToggled = (days: readonly number[], day: number) =>
  days.includes(day) ? days.filter((known) => known !== day) : [...days, day].sort()
