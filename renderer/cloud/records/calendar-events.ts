/*
 * The shape of one calendar event; its start and end are checked only as text, so code that
 * reckons with them must parse them and expect that to fail.
 */
import { Schema } from 'effect'
import { maybeText, text } from '#shared/json/schemas.ts'

export const CalendarEventStatus = Schema.Literals(['confirmed', 'tentative', 'cancelled'])
export type CalendarEventStatus = typeof CalendarEventStatus.Type

export const CalendarEvent = Schema.Struct({
  eventId: text,
  calendarId: text,
  title: text,
  description: maybeText,
  location: maybeText,
  startIso: text,
  endIso: text,
  attendees: Schema.Array(text),
  htmlLink: maybeText,
  status: CalendarEventStatus,
})
export interface CalendarEvent extends Schema.Schema.Type<typeof CalendarEvent> {}
