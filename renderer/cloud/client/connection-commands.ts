/*
 * Defines the commands that change the account's connected devices, browser sessions, apps and
 * runtimes, and the export of traces. Most are built by `cloudCommand` from a request line, an
 * input, the schema of the answer and a `done` that makes the result; `noop` stands in on a page
 * without the cloud. The tags under `invalidates` say which queries are read again afterwards.
 * Registering a phone takes several steps, so it is a `hostCommand` with its own effect,
 * `registerThisPhone`.
 */
import { Effect, Schema, Struct } from 'effect'
import { hostCommand, type Tagged, tagged } from '#platform/page/index.ts'
import { hasMobileBridge } from '../../host-bridge/phone-bridge.ts'
import { maybe, nullable, number, record, text } from '../contract/fields.ts'
import { postMobilePushDevice, registerMobilePush } from '../mobile-push.ts'
import type { RuntimeHealthCheck } from '../records/agent-runtimes.ts'
import { RuntimeTestAnswer } from '../records/command-answers.ts'
import { ConnectorProvider } from '../records/connectors.ts'
import { DiagnosticsReport, OtlpExportAnswer, type OtlpExportConfig } from '../records/diagnostics.ts'
import { PushDevice, PushPreferences, type PushSettings, PushSettingsAnswer, toPushSettings } from '../records/push.ts'
import { askFor } from './ask-for.ts'
import { cloudCommand, type Failed } from './cloud-command.ts'
import { AgentRuntimesTag, BrowserSessionsTag, ConsumerAppsTag, MobilePushSettingsTag } from './connection-tags.ts'
import { noCloud } from './without-cloud.ts'

/** Phones, browsers, apps and agents that are connected to the account, and where the cloud sends its traces. */

interface PushResults {
  Saved: { settings: PushSettings }
}
const PushResult = tagged<PushResults>()

interface Results {
  Removed: { deviceId: string }
  Wiped: { sessionId: string }
  Tested: { result: RuntimeHealthCheck }
}
const Result = tagged<Results>()

interface OtlpResults {
  Saved: { otlp: OtlpExportConfig }
}
const OtlpResult = tagged<OtlpResults>()

/**
 * Settings made from an answer with nothing but a time of 0. Both commands that save push settings
 * return them on a page without the cloud.
 */
const noPushSettings = toPushSettings({ updatedAtMs: 0 })
const savedNothing = () => PushResult.Saved({ settings: noPushSettings })

/**
 * Each preference may be left out, so a caller sends just what changes. `timezone` is taken out of
 * the shared fields and added again because here it may also be `null`.
 */
const preferencePatch = record({
  ...maybe(Struct.omit(PushPreferences.fields, ['timezone'])),
  ...maybe(nullable(text('timezone'))),
})
/**
 * The fields of the report are used for the input as well, so what can be saved keeps the same
 * types as what is shown.
 */
const exported = DiagnosticsReport.fields.otlp.fields

export const connectionCommands = {
  UpdateNotificationPreferences: cloudCommand(
    'vantrel/UpdateNotificationPreferences',
    'PUT /api/mobile/push/preferences',
    { ...maybe(text('deviceId')), preferences: preferencePatch },
    {
      leavesOutEmpty: true,
      invalidates: [MobilePushSettingsTag],
      failure: ['status', 'Could not save notification preferences'],
      answer: PushSettingsAnswer,
      done: (answer) => PushResult.Saved({ settings: toPushSettings(answer) }),
      noop: savedNothing,
    },
  ),
  UnregisterPushDevice: cloudCommand(
    'vantrel/UnregisterPushDevice',
    'DELETE /api/mobile/push/devices/{deviceId}',
    text('deviceId'),
    {
      invalidates: [MobilePushSettingsTag],
      failure: ['status', 'Could not remove device'],
      answer: Schema.Unknown,
      // The body of the answer is ignored, so the id in the result is the one the command was
      // called with.
      done: (_, { deviceId }) => Result.Removed({ deviceId }),
      // Unlike the other removals here, this one succeeds without the cloud.
      noop: ({ deviceId }) => Result.Removed({ deviceId }),
    },
  ),
  /** Lets the cloud know the phone that shows the page. */
  SyncMobilePushDevice: hostCommand<{}, Tagged<PushResults> | Failed>('vantrel/SyncMobilePushDevice', {
    mode: 'queue',
    invalidates: [MobilePushSettingsTag],
  }).hosts({
    // The arrow function matters: `registerThisPhone` is a `const` further down, and naming it
    // directly would read it before it is set.
    layerBrowser: () => registerThisPhone(),
    layerNoop: () => Effect.sync(savedNothing),
  }),

  WipeBrowserSession: cloudCommand(
    'vantrel/WipeBrowserSession',
    'DELETE /api/browser-sessions/{sessionId}',
    text('sessionId'),
    {
      mode: 'concurrent',
      invalidates: [BrowserSessionsTag],
      names: 'sessionId',
      failure: ['status', 'Could not wipe browser session'],
      answer: Schema.Unknown,
      done: (_, { sessionId }) => Result.Wiped({ sessionId }),
      // `noCloud` is the same failure for all; `names` is what adds the session's id to it.
      noop: () => noCloud,
    },
  ),
  DisconnectConsumerApp: cloudCommand(
    'vantrel/DisconnectConsumerApp',
    'DELETE /api/consumer-apps/{provider}',
    { provider: ConnectorProvider },
    {
      mode: 'concurrent',
      invalidates: [ConsumerAppsTag],
      names: 'provider',
      failure: ['status', 'Could not disconnect consumer app'],
      answer: Schema.Unknown,
      // Written out and not made by `Result`, because DisconnectRuntime uses the same tag with a
      // `runtimeId` in place of `provider`. `as const` keeps the tag a literal type.
      done: (_, { provider }) => ({ _tag: 'Disconnected', provider }) as const,
      noop: () => noCloud,
    },
  ),

  TestRuntime: cloudCommand('vantrel/TestRuntime', 'POST /api/runtimes/{runtimeId}/health-check', text('runtimeId'), {
    mode: 'concurrent',
    invalidates: [AgentRuntimesTag],
    names: 'runtimeId',
    failure: ['status', 'Health check failed'],
    answer: RuntimeTestAnswer,
    done: ({ result }) => Result.Tested({ result }),
    noop: () => noCloud,
  }),
  DisconnectRuntime: cloudCommand('vantrel/DisconnectRuntime', 'DELETE /api/runtimes/{runtimeId}', text('runtimeId'), {
    mode: 'concurrent',
    invalidates: [AgentRuntimesTag],
    names: 'runtimeId',
    failure: ['status', 'Could not disconnect runtime'],
    answer: Schema.Unknown,
    done: (_, { runtimeId }) => ({ _tag: 'Disconnected', runtimeId }) as const,
    noop: () => noCloud,
  }),

  /** The query of the diagnostics isn't read again: the answer has the new settings. */
  UpdateOtlpConfig: cloudCommand(
    'vantrel/UpdateOtlpConfig',
    'PUT /api/diagnostics/otlp',
    { ...Struct.pick(exported, ['enabled', 'endpoint', 'protocol']), ...maybe(number('sampleRate')) },
    {
      answer: OtlpExportAnswer,
      done: ({ otlp }) => OtlpResult.Saved({ otlp }),
      // Echoes the choice as if it were saved. With no `sampleRate` it shows 1, and the three
      // fields that the input lacks get fixed values.
      noop: ({ sampleRate = 1, ...chosen }) =>
        OtlpResult.Saved({
          otlp: {
            ...chosen,
            sampleRate,
            serviceName: 'vantrel-control-plane',
            hasAuthHeaders: false,
            lockedByPolicy: false,
          },
        }),
    },
  ),
}

const readDevice = Schema.decodeUnknownEffect(PushDevice)
const failed = (message: string): Failed => ({ _tag: 'Failed', message })

/** The cloud has the phone once it has answered; a list that can't be read after that changes nothing. */
const registerThisPhone = Effect.fnUntraced(function* (): Effect.fn.Return<Tagged<PushResults> | Failed> {
  // Each early return is a `Failed` value and not an error of the effect, so the page gets a
  // message for every step that stops.
  if (!hasMobileBridge()) return failed('Open Vantrel on iOS or Android to register device push tokens.')
  const phone = yield* registerMobilePush()
  if (!phone) return failed('Could not obtain native push tokens from this device.')
  // The permission status is only taken out here, so that it isn't posted with the registration.
  const { permissionStatus: _, ...registration } = phone
  // `Effect.option` turns a failed request and an unreadable answer alike into `None`, so both end
  // in the one message below.
  const device = yield* Effect.option(Effect.flatMap(postMobilePushDevice(registration), readDevice))
  if (device._tag === 'None') return failed('Failed to register push tokens with the server.')
  const known = device.value
  // Reads the full list after registering. If that fails, the settings are built from the one
  // device just returned, with its own preferences and time, and the command still reports
  // `Saved`.
  const settings = yield* askFor(PushSettingsAnswer, 'GET', '/api/mobile/push/devices').pipe(
    Effect.map((answer) => toPushSettings(answer, [known])),
    Effect.orElseSucceed(() => ({
      preferences: known.preferences,
      devices: [known],
      updatedAtMs: known.updatedMs,
    })),
  )
  return PushResult.Saved({ settings })
})
