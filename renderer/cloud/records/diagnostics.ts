/*
 * Describes the diagnostics report and supplies the one that stands in until a check has been
 * made. The report gathers connections, traces, resources, the trace export and the policy, each
 * with a schema of its own. `emptyDiagnosticsReport` is built from `unmanagedPolicy` and
 * `unchecked`, which must therefore be defined before it. The types are derived from the schemas,
 * so the compiler compares these constants with them.
 */
import { Schema } from 'effect'
import { flag, list, maybe, nullable, number, oneOf, record, text, texts } from '../contract/fields.ts'

/** How the cloud is: its connections, its latest traces, its load, and what an organisation has decided for its people. */

const OtlpProtocol = Schema.Literals(['http/protobuf', 'http/json'])

/**
 * `latencyMs` may be null, as it is before a check. The counts may be left out, and the empty
 * report gives them only for `desktop`.
 */
export const DiagnosticsConnection = record({
  /** The realtime backend, the computers in the cloud, and those of the person. */
  id: oneOf('convex sandbox desktop'),
  status: oneOf('healthy degraded offline unconfigured'),
  ...text('detail'),
  ...nullable(number('latencyMs')),
  ...maybe(number('onlineCount totalCount')),
})
export interface DiagnosticsConnection extends Schema.Schema.Type<typeof DiagnosticsConnection> {}

/**
 * `model` may be null, so a reader can't count on having a name to show.
 */
export const DiagnosticsTrace = record({
  ...text('traceId source'),
  ...nullable(text('model')),
  ...number('stepCount'),
  ...flag('hasError'),
  ...number('createdAtMs'),
})
export interface DiagnosticsTrace extends Schema.Schema.Type<typeof DiagnosticsTrace> {}

/**
 * `pressureLevel` arrives ready-made beside the figures and isn't worked out from them here.
 * `pressureReasons` may be empty, as it is at the level `normal` in the empty report.
 */
export const DiagnosticsResources = record({
  ...number('cpuCount loadAvg1m loadAvg5m loadPerCore totalMemoryBytes freeMemoryBytes usedMemoryPct'),
  ...number('processRssBytes uptimeSeconds'),
  pressureLevel: oneOf('normal elevated critical'),
  ...texts('pressureReasons'),
})
export interface DiagnosticsResources extends Schema.Schema.Type<typeof DiagnosticsResources> {}

/** Where traces are sent. The headers that authorise it stay in the cloud. */
export const OtlpExportConfig = record({
  ...flag('enabled'),
  ...text('endpoint'),
  protocol: OtlpProtocol,
  ...text('serviceName'),
  ...number('sampleRate'),
  ...flag('hasAuthHeaders lockedByPolicy'),
})
export interface OtlpExportConfig extends Schema.Schema.Type<typeof OtlpExportConfig> {}

/** A list that is null allows every one. */
export const ManagedPolicy = record({
  ...flag('managed'),
  ...text('source'),
  ...nullable(text('organization fingerprint')),
  ...maybe(text('supportUrl')),
  ...nullable({ maxRuntimeMode: oneOf('plan ask auto'), ...texts('allowedProviders') }),
  ...maybe({
    ...nullable(texts('allowedRuntimes allowedBrowserOrigins')),
    ...flag('allowCustomLocalAcp allowExternalBrowserSessions'),
  }),
  ...flag('disableWebhooks disablePreviewTunnel'),
  ...texts('lockedSettings'),
})
export interface ManagedPolicy extends Schema.Schema.Type<typeof ManagedPolicy> {}

/**
 * No part is optional, so `emptyDiagnosticsReport` has to fill in every one, even figures that
 * nobody has measured yet. A part added here must be added there as well.
 */
export const DiagnosticsReport = record({
  ...number('checkedAtMs'),
  connections: list(DiagnosticsConnection),
  recentTraces: list(DiagnosticsTrace),
  resources: DiagnosticsResources,
  otlp: OtlpExportConfig,
  policy: ManagedPolicy,
})
export interface DiagnosticsReport extends Schema.Schema.Type<typeof DiagnosticsReport> {}

/** The cloud's answer when the export was changed. */
export const OtlpExportAnswer = record({ otlp: OtlpExportConfig })

/**
 * Restricts nothing, which takes different values by field: null for the allowed lists and the
 * highest mode, true for the `allow` flags, false for the `disable` flags. `lockedSettings` names
 * what is locked, so there it is the empty list that leaves everything open.
 */
export const unmanagedPolicy: ManagedPolicy = {
  managed: false,
  source: 'unmanaged',
  organization: null,
  fingerprint: null,
  maxRuntimeMode: null,
  allowedProviders: null,
  allowedRuntimes: null,
  allowCustomLocalAcp: true,
  allowExternalBrowserSessions: true,
  allowedBrowserOrigins: null,
  disableWebhooks: false,
  disablePreviewTunnel: false,
  lockedSettings: [],
}

/**
 * `as const` keeps the status as the literal `unconfigured`; widened to a string, it wouldn't fit
 * the type of a connection. It is spread before other fields, so that `desktop` can put its own
 * `detail` over this one.
 */
const unchecked = { status: 'unconfigured', detail: 'Waiting for diagnostics check', latencyMs: null } as const

/** What is shown before the first check. */
export const emptyDiagnosticsReport: DiagnosticsReport = {
  checkedAtMs: 0,
  connections: [
    { id: 'convex', ...unchecked },
    { id: 'sandbox', ...unchecked },
    { id: 'desktop', ...unchecked, detail: 'No desktop hosts checked', onlineCount: 0, totalCount: 0 },
  ],
  recentTraces: [],
  resources: {
    cpuCount: 1,
    loadAvg1m: 0,
    loadAvg5m: 0,
    loadPerCore: 0,
    totalMemoryBytes: 0,
    freeMemoryBytes: 0,
    usedMemoryPct: 0,
    processRssBytes: 0,
    uptimeSeconds: 0,
    pressureLevel: 'normal',
    pressureReasons: [],
  },
  otlp: {
    enabled: false,
    endpoint: '',
    protocol: 'http/protobuf',
    serviceName: 'vantrel-control-plane',
    sampleRate: 1,
    hasAuthHeaders: false,
    lockedByPolicy: false,
  },
  policy: unmanagedPolicy,
}
