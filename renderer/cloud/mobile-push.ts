/*
 * Asks the phone's app for its push tokens over the bridge, and separately posts a device to the
 * cloud. The app's answer is untrusted JSON: each field is read by its own reader, and identity
 * falls back on what the app said at its start. Neither call fails; each gives null when it gets
 * nothing usable. Passing a registration on to the post is left to the caller.
 */
import { Effect } from 'effect'
import { apiHttpClientFacade } from '#shared/http/api-http-client.ts'
import { type JsonRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { type Reader, recordReader } from '#shared/json/readers.ts'
import { callMobileBridge, hasMobileBridge, readMobileInit } from '../host-bridge/phone-bridge.ts'
import type { PushPreferencesPatch } from './records/push.ts'

/** Phones tell what happens while the page isn't open. For that the cloud has to know them. */

interface PushDeviceNames {
  readonly deviceName?: string
  readonly appVersion?: string
  readonly bundleId?: string
  readonly apsEnvironment?: 'sandbox' | 'production'
  /** Null when the phone has none any more; absent when it doesn't say. This goes for the next three as well. */
  readonly pushToken?: string | null
  readonly liveActivityPushToStartToken?: string | null
  readonly liveActivityUpdateToken?: string | null
  readonly liveActivityId?: string | null
}

interface PushDeviceIdentity {
  readonly deviceId: string
  readonly platform: 'ios' | 'android'
}

/**
 * The permission is known from the phone, while the preferences belong only to what is posted to
 * the cloud.
 */
export interface NativePushRegistration extends PushDeviceIdentity, PushDeviceNames {
  readonly permissionStatus?: 'authorized' | 'denied' | 'provisional' | 'not_determined'
}

export interface PushDeviceRegistration extends PushDeviceIdentity, PushDeviceNames {
  readonly preferences?: PushPreferencesPatch
}

const ANSWER_WITHIN_MS = 15_000

/** Asks the phone's app for its tokens; the person is asked for leave unless `requestPermission` is false. */
export function registerMobilePush({ requestPermission = true } = {}): Effect.Effect<NativePushRegistration | null> {
  if (!hasMobileBridge()) return Effect.succeed(null)
  // Only the first method may bring up the question to the person; the second just reads what is
  // there.
  const method = requestPermission ? 'mobile.push.register' : 'mobile.push.getTokens'
  return Effect.match(callMobileBridge(method, { requestPermission }, ANSWER_WITHIN_MS), {
    onSuccess(answer) {
      const told = recordOf(answer)
      if (!told) return null
      // Without any start data an answer that lacks an id gives `ios-device`, which is the same
      // for every such phone.
      const { os = 'ios', buildNumber = 'device', appVersion } = readMobileInit() ?? {}
      return {
        deviceId: trimmedTextOf(told.deviceId) ?? `${os}-${buildNumber}`,
        platform: among(['ios', 'android'])(told.platform) ?? os,
        ...(appVersion && { appVersion }),
        ...readRegistration(told),
      }
    },
    // A refusal or a timeout looks the same to the caller as having no bridge.
    onFailure: () => null,
  })
}

/** Gives the phone as the cloud has it now. */
export const postMobilePushDevice = (device: PushDeviceRegistration): Effect.Effect<JsonRecord | null> =>
  Effect.tryPromise(() =>
    apiHttpClientFacade.request({
      method: 'POST',
      url: '/api/mobile/push/devices',
      headers: { accept: 'application/json' },
      credentials: 'same-origin',
      jsonBody: device,
    }),
  ).pipe(
    Effect.map(({ ok, json }) => (ok && recordOf(recordOf(json())?.device)) || null),
    Effect.orElseSucceed(() => null),
  )

/**
 * Gives the value if it is exactly one of the list, else undefined, so `elsewhere` isn't taken for
 * an environment.
 */
const among =
  <const Values extends readonly string[]>(values: Values): Reader<Values[number] | undefined> =>
  (value) =>
    values.find((known) => known === value)

/**
 * Keeps "none" apart from "not said": null and blank text give null, text is trimmed, and anything
 * else, such as 5 or a missing field, gives undefined.
 */
const token: Reader<string | null | undefined> = (value) =>
  value === null || textOf(value) !== undefined ? (trimmedTextOf(value) ?? null) : undefined

/**
 * These fields are spread last, so an `appVersion` in the answer wins over the one from the start
 * data. A field read as undefined has to stay out of the result, or it would wipe out that earlier
 * value. The id and platform aren't read here because they need their fallbacks.
 */
const readRegistration = recordReader<Omit<NativePushRegistration, keyof PushDeviceIdentity>>({
  deviceName: trimmedTextOf,
  appVersion: trimmedTextOf,
  bundleId: trimmedTextOf,
  apsEnvironment: among(['sandbox', 'production']),
  pushToken: token,
  liveActivityPushToStartToken: token,
  liveActivityUpdateToken: token,
  liveActivityId: token,
  permissionStatus: among(['authorized', 'denied', 'provisional', 'not_determined']),
})
