/*
 * Turns weekly windows in a world's own time zone into instants, and answers from them whether the
 * world is open, when it closes and when it opens next. Everything goes through
 * expandOpenIntervals, which evaluateWorldSchedule searches for the present and the next opening.
 * Nothing is kept between calls.
 */
import type { OpenWindow, WorldManifest, WorldSchedule } from './model.ts'
import {
  formatClockInZone,
  formatWeekdayClockInZone,
  zonedDateTimeParts,
  zonedWallTimeToEpochMs,
  zoneOrUtc,
} from './time-zone.ts'

/** The weekly hours of a world. The caller says what time it is. */

const MINUTE = 60_000
const DEFAULT_LEAD_MINUTES = 5

export interface OpenInterval {
  readonly startMs: number
  /** The first instant at which the world is closed again. */
  readonly endMs: number
}

export interface ScheduleEvaluation {
  readonly isOpen: boolean
  readonly inClosingWarning: boolean
  readonly minutesUntilClose: number | null
  readonly nextOpenAtMs: number | null
  /** For people: "Open until 17:00". */
  readonly summary: string
}

/** Whether people who don't manage the world may act in it. */
export function isWorldAccessOpen({ accessState, schedule }: WorldManifest, nowMs: number): boolean {
  // A world set to 'scheduled' that has no schedule is closed.
  if (accessState !== 'scheduled') return accessState === 'open'
  return schedule !== undefined && evaluateWorldSchedule(schedule, nowMs).isOpen
}

/** Why somebody is turned away outside the hours. */
export function worldClosedReason({ schedule }: WorldManifest, nowMs: number): string {
  if (!schedule) return 'World is closed outside scheduled hours.'
  const { nextOpenAtMs } = evaluateWorldSchedule(schedule, nowMs)
  if (nextOpenAtMs === null) return 'World is closed. No scheduled open hours are configured.'
  const next = formatWeekdayClockInZone(nextOpenAtMs, schedule.timezone)
  return `World is closed outside scheduled hours. Next open: ${next} (${new Date(nextOpenAtMs).toISOString()}).`
}

export function evaluateWorldSchedule(schedule: WorldSchedule, nowMs: number): ScheduleEvaluation {
  const intervals = expandOpenIntervals(schedule, nowMs)
  // The start belongs to the opening and the end doesn't, so at 11:00 a window from 10:00 to 11:00
  // is over.
  const current = intervals.find(({ startMs, endMs }) => startMs <= nowMs && nowMs < endMs)
  // Relies on the intervals being sorted: the first later start is the nearest. It is filled in
  // while the world is open too.
  const nextOpenAtMs = intervals.find(({ startMs }) => startMs > nowMs)?.startMs ?? null
  if (!current) {
    const opens = nextOpenAtMs !== null && `Opens ${formatWeekdayClockInZone(nextOpenAtMs, schedule.timezone)}`
    const summary = opens || 'Closed, no hours set'
    return { isOpen: false, inClosingWarning: false, minutesUntilClose: null, nextOpenAtMs, summary }
  }
  const leadMinutes = Math.max(0, schedule.warningLeadMinutes ?? DEFAULT_LEAD_MINUTES)
  const remaining = current.endMs - nowMs
  const minutesUntilClose = Math.max(1, Math.ceil(remaining / MINUTE))
  // A lead of 0 means no warning at all.
  const inClosingWarning = leadMinutes > 0 && remaining <= leadMinutes * MINUTE
  const summary = inClosingWarning
    ? `Closing in ${minutesUntilClose}m`
    : `Open until ${formatClockInZone(current.endMs, schedule.timezone)}`
  return { isOpen: true, inClosingWarning, minutesUntilClose, nextOpenAtMs, summary }
}

/** The openings from yesterday on for ten days. Those that touch are one. */
export function expandOpenIntervals({ timezone, windows }: WorldSchedule, nowMs: number): readonly OpenInterval[] {
  const zone = zoneOrUtc(timezone)
  const today = zonedDateTimeParts(nowMs, zone)
  const opened: OpenInterval[] = []
  // Yesterday is included so that an opening that ran past midnight keeps its true start. Day 7
  // brings back a window of today that is already over, and day 8 lets an opening on day 7 run on
  // past midnight.
  for (let offset = -1; offset <= 8; offset++) {
    // Date.UTC carries days over the ends of months, so January 31 plus 1 is February 1. This date
    // serves only as a calendar; the zone comes in with `instant`.
    const date = new Date(Date.UTC(today.year, today.month - 1, today.day + offset))
    const instant = (minute: number) =>
      zonedWallTimeToEpochMs(date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate(), minute, zone)
    for (const { dayOfWeek, startMinute, endMinute } of windows) {
      if (dayOfWeek !== date.getUTCDay() || startMinute >= endMinute) continue
      const interval = { startMs: instant(startMinute), endMs: instant(endMinute) }
      if (interval.endMs > interval.startMs) opened.push(interval) // else its hour was skipped
    }
  }
  // Merging compares each interval with the last merged one only, which works because they are in
  // order of their starts.
  opened.sort((a, b) => a.startMs - b.startMs || a.endMs - b.endMs)

  const merged: OpenInterval[] = []
  for (const interval of opened) {
    const last = merged.at(-1)
    // Strictly later, so 20:00-24:00 and the next day's 00:00-02:00 join. The larger end is kept,
    // as one window may lie within another.
    if (!last || interval.startMs > last.endMs) merged.push(interval)
    else merged[merged.length - 1] = { startMs: last.startMs, endMs: Math.max(last.endMs, interval.endMs) }
  }
  return merged
}

/**
 * Writes the default lead out and copies only the known fields of each window.
 */
export function normalizeWorldSchedule(schedule: WorldSchedule): WorldSchedule {
  return {
    timezone: schedule.timezone,
    windows: schedule.windows.map(
      ({ dayOfWeek, startMinute, endMinute }): OpenWindow => ({ dayOfWeek, startMinute, endMinute }),
    ),
    warningLeadMinutes: schedule.warningLeadMinutes ?? DEFAULT_LEAD_MINUTES,
  }
}

/** The minute of the day that somebody typed, "9:05"; 24:00 is the day's end. */
export function parseClockMinutes(typed: string): number | null {
  const [, hour, minute] = /^(\d{1,2}):(\d{2})$/.exec(typed.trim()) ?? []
  // "9:05" gives 545. Text that doesn't match leaves both parts undefined, and the resulting NaN
  // fails the comparisons below, which gives null.
  const minutes = Number(hour) * 60 + Number(minute)
  const isTime = Number(minute) < 60 && minutes <= 24 * 60
  return isTime ? minutes : null
}
