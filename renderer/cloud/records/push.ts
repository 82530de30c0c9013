import { Schema, Struct } from 'effect'
import { booleanOf, numberOf, trimmedTextOf } from '#shared/json/fields.ts'

/** What a person wants to be told on their phone, and the phones that are told. */
export const PushPreferences = Schema.Struct({
  notificationsEnabled: Schema.Boolean,
  liveActivitiesEnabled: Schema.Boolean,
  notifyOnApproval: Schema.Boolean,
  notifyOnQuestion: Schema.Boolean,
  notifyOnCompletion: Schema.Boolean,
  notifyOnFailure: Schema.Boolean,
  quietHoursEnabled: Schema.Boolean,
  /** Minutes of the day, as the next one. */
  quietHoursStartMinute: Schema.Number,
  quietHoursEndMinute: Schema.Number,
  utcOffsetMinutes: Schema.Number,
  timezone: Schema.optional(Schema.String),
})
export interface PushPreferences extends Schema.Schema.Type<typeof PushPreferences> {}

/** Null removes the time zone. */
export type PushPreferencesPatch = Partial<Omit<PushPreferences, 'timezone'>> & { timezone?: string | null }

const maybeText = Schema.NullOr(Schema.String)

/** Its tokens stay in the cloud. */
export const PushDevice = Schema.Struct({
  deviceId: Schema.String,
  platform: Schema.Literals(['ios', 'android']),
  deviceName: maybeText,
  appVersion: maybeText,
  bundleId: maybeText,
  apsEnvironment: Schema.NullOr(Schema.Literals(['sandbox', 'production'])),
  hasPushToken: Schema.Boolean,
  pushTokenSuffix: maybeText,
  hasLiveActivityPushToStartToken: Schema.Boolean,
  hasLiveActivityUpdateToken: Schema.Boolean,
  liveActivityId: maybeText,
  preferences: PushPreferences,
  lastSeenMs: Schema.Number,
  updatedMs: Schema.Number,
})
export interface PushDevice extends Schema.Schema.Type<typeof PushDevice> {}

export const PushSettings = Schema.Struct({
  preferences: PushPreferences,
  devices: Schema.Array(PushDevice),
  updatedAtMs: Schema.Number,
})
export interface PushSettings extends Schema.Schema.Type<typeof PushSettings> {}

export const defaultPushPreferences: Readonly<PushPreferences> = {
  notificationsEnabled: true,
  liveActivitiesEnabled: true,
  notifyOnApproval: true,
  notifyOnQuestion: true,
  notifyOnCompletion: true,
  notifyOnFailure: true,
  quietHoursEnabled: false,
  quietHoursStartMinute: 22 * 60,
  quietHoursEndMinute: 7 * 60,
  utcOffsetMinutes: 0,
}

const DAY = 24 * 60
const LONGEST_TIMEZONE = 80

/** The preferences with changes. Also reads what the cloud tells: fields that make no sense change nothing. */
export function mergePushPreferences(base: PushPreferences, patch: PushPreferencesPatch = {}): PushPreferences {
  const flag = (name: FlagName) => booleanOf(patch[name]) ?? base[name]
  const minute = (name: 'quietHoursStartMinute' | 'quietHoursEndMinute') => {
    const told = numberOf(patch[name])
    return told === undefined ? base[name] : ((Math.floor(told) % DAY) + DAY) % DAY
  }
  const offset = numberOf(patch.utcOffsetMinutes)
  const timezone = patch.timezone === null ? undefined : (trimmedTextOf(patch.timezone) ?? base.timezone)
  return {
    notificationsEnabled: flag('notificationsEnabled'),
    liveActivitiesEnabled: flag('liveActivitiesEnabled'),
    notifyOnApproval: flag('notifyOnApproval'),
    notifyOnQuestion: flag('notifyOnQuestion'),
    notifyOnCompletion: flag('notifyOnCompletion'),
    notifyOnFailure: flag('notifyOnFailure'),
    quietHoursEnabled: flag('quietHoursEnabled'),
    quietHoursStartMinute: minute('quietHoursStartMinute'),
    quietHoursEndMinute: minute('quietHoursEndMinute'),
    // From the far west of the Pacific to its far east.
    utcOffsetMinutes: offset === undefined ? base.utcOffsetMinutes : Math.min(840, Math.max(-720, Math.trunc(offset))),
    ...(timezone && { timezone: timezone.slice(0, LONGEST_TIMEZONE) }),
  }
}

/** What the cloud answers to requests about them. Any of it may be missing. */
export const PushSettingsAnswer = Schema.Struct({
  preferences: Schema.optional(Schema.Struct(Struct.map(PushPreferences.fields, Schema.optional))),
  devices: Schema.optional(Schema.Array(PushDevice)),
  updatedAtMs: Schema.optional(Schema.Number),
})
export interface PushSettingsAnswer extends Schema.Schema.Type<typeof PushSettingsAnswer> {}

/** `known` are the devices that stay when the answer lists none. */
export const toPushSettings = (
  { preferences, devices, updatedAtMs }: PushSettingsAnswer,
  known: readonly PushDevice[] = [],
): PushSettings => ({
  preferences: mergePushPreferences(defaultPushPreferences, preferences),
  devices: devices ?? known,
  updatedAtMs: updatedAtMs ?? Date.now(),
})

type FlagName = {
  [Name in keyof PushPreferences]-?: PushPreferences[Name] extends boolean ? Name : never
}[keyof PushPreferences]
