import { booleanOf, numberOf, trimmedTextOf } from '#shared/json/fields.ts'

/** What a person wants to be told on their phone, and the phones that are told. */
export interface PushPreferences {
  notificationsEnabled: boolean
  liveActivitiesEnabled: boolean
  notifyOnApproval: boolean
  notifyOnQuestion: boolean
  notifyOnCompletion: boolean
  notifyOnFailure: boolean
  quietHoursEnabled: boolean
  /** Minutes of the day, as the next one. */
  quietHoursStartMinute: number
  quietHoursEndMinute: number
  utcOffsetMinutes: number
  timezone?: string
}

/** Null removes the time zone. */
export type PushPreferencesPatch = Partial<Omit<PushPreferences, 'timezone'>> & { timezone?: string | null }

export interface PushDevice {
  deviceId: string
  platform: 'ios' | 'android'
  deviceName: string | null
  appVersion: string | null
  bundleId: string | null
  apsEnvironment: 'sandbox' | 'production' | null
  hasPushToken: boolean
  pushTokenSuffix: string | null
  hasLiveActivityPushToStartToken: boolean
  hasLiveActivityUpdateToken: boolean
  liveActivityId: string | null
  preferences: PushPreferences
  lastSeenMs: number
  updatedMs: number
}

export interface PushSettings {
  preferences: PushPreferences
  devices: readonly PushDevice[]
  updatedAtMs: number
}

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

type FlagName = {
  [Name in keyof PushPreferences]-?: PushPreferences[Name] extends boolean ? Name : never
}[keyof PushPreferences]
