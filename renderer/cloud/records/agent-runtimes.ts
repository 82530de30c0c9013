import { Schema } from 'effect'
import { AgentRuntimeCapabilities, AgentRuntimeKind } from '#shared/contracts/agent-runtime.ts'
import { maybeText, maybeTexts, text, texts } from '#shared/json/schemas.ts'
import { ProviderKind } from './provider-accounts.ts'

/** Agents that are connected to an account: programs on a machine of the person's, or services elsewhere. */

const maybeTextMap = Schema.optional(Schema.Record(text, text))

export const RuntimeHostScope = Schema.Literals(['cloud', 'desktop', 'remote'])
export type RuntimeHostScope = typeof RuntimeHostScope.Type

export const AgentRuntimeStatus = Schema.Literals([
  'connected',
  'installing',
  'auth_required',
  'degraded',
  'offline',
  'disabled',
])
export type AgentRuntimeStatus = typeof AgentRuntimeStatus.Type

export const RuntimeDistributionKind = Schema.Literals(['binary', 'npx', 'uvx'])
export type RuntimeDistributionKind = typeof RuntimeDistributionKind.Type

export const RuntimeReleaseChannel = Schema.Literals(['stable', 'preview'])
export type RuntimeReleaseChannel = typeof RuntimeReleaseChannel.Type

/** How a program is started. `envSecretKeys` names the variables whose values are secrets. */
const start = { cwd: maybeText, env: maybeTextMap, envSecretKeys: maybeTexts }
/** `authSecretRef` says where the secret is kept; it is no secret. */
const endpoint = { endpointUrl: text, headers: maybeTextMap, authSecretRef: maybeText }
const api = {
  baseUrl: text,
  model: maybeText,
  profile: maybeText,
  webhookEnabled: Schema.optional(Schema.Boolean),
  extraHeaders: maybeTextMap,
}

/** How a runtime is reached. These kinds are not those of the runtimes. */
export const RuntimeTransportConfig = Schema.Union([
  Schema.Struct({ kind: Schema.Literal('acp_stdio'), command: text, args: texts, ...start }),
  Schema.Struct({
    kind: Schema.Literal('acp_registry'),
    registryAgentId: text,
    version: maybeText,
    channel: Schema.optional(RuntimeReleaseChannel),
    distributionKind: Schema.optional(RuntimeDistributionKind),
    args: maybeTexts,
    ...start,
    profile: maybeText,
  }),
  Schema.Struct({ kind: Schema.Literals(['acp_http', 'acp_ws']), ...endpoint }),
  Schema.Struct({ kind: Schema.Literals(['remote_api', 'remote_ws', 'openai_compat', 'a2a']), ...api }),
  Schema.Struct({
    kind: Schema.Literal('native'),
    provider: ProviderKind,
    providerAccountId: maybeText,
    harness: maybeText,
  }),
])
export type RuntimeTransportConfig = typeof RuntimeTransportConfig.Type

export const AgentRuntimeRecord = Schema.Struct({
  runtimeId: text,
  accountId: text,
  teamId: maybeText,
  displayName: text,
  kind: AgentRuntimeKind,
  registryAgentId: maybeText,
  transportConfig: RuntimeTransportConfig,
  hostScope: RuntimeHostScope,
  /** The desktop that runs it. */
  desktopHostId: maybeText,
  capabilities: AgentRuntimeCapabilities,
  status: AgentRuntimeStatus,
  version: maybeText,
  /** Only those who manage the team may change it. */
  managedPolicyLocked: Schema.Boolean,
  providerAccountId: maybeText,
  lastCheckedAtMs: Schema.optional(Schema.Number),
  lastError: maybeText,
  createdAtMs: Schema.Number,
  updatedAtMs: Schema.Number,
})
export interface AgentRuntimeRecord extends Schema.Schema.Type<typeof AgentRuntimeRecord> {}

/** Connects an agent, or changes the one that has the id. The rest of its record is the cloud's to say. */
export type AgentRuntimeInput = Pick<AgentRuntimeRecord, 'displayName' | 'kind' | 'transportConfig'> &
  Partial<
    Pick<
      AgentRuntimeRecord,
      | 'runtimeId'
      | 'teamId'
      | 'registryAgentId'
      | 'hostScope'
      | 'desktopHostId'
      | 'capabilities'
      | 'status'
      | 'version'
      | 'providerAccountId'
    >
  >

/** A null removes the last error. */
export type AgentRuntimePatch = { readonly lastError?: string | null } & Partial<
  Pick<
    AgentRuntimeRecord,
    'displayName' | 'transportConfig' | 'hostScope' | 'desktopHostId' | 'capabilities' | 'status' | 'version'
  >
>

export const AgentRuntimeRegistrySnapshot = Schema.Struct({
  runtimes: Schema.Array(AgentRuntimeRecord),
  policy: Schema.Struct({
    managed: Schema.Boolean,
    /** Null allows every one. */
    allowedRuntimes: Schema.NullOr(texts),
    allowCustomLocalAcp: Schema.Boolean,
  }),
  checkedAtMs: Schema.Number,
})
export interface AgentRuntimeRegistrySnapshot extends Schema.Schema.Type<typeof AgentRuntimeRegistrySnapshot> {}

export const noRuntimes: AgentRuntimeRegistrySnapshot = {
  runtimes: [],
  policy: { managed: false, allowedRuntimes: null, allowCustomLocalAcp: true },
  checkedAtMs: 0,
}

export const RuntimeHealthCheck = Schema.Struct({
  runtimeId: text,
  displayName: text,
  ok: Schema.Boolean,
  status: AgentRuntimeStatus,
  latencyMs: Schema.Number,
  checkedAtMs: Schema.Number,
  transportKind: text,
  hostScope: RuntimeHostScope,
  detail: text,
  diagnostics: texts,
  recommendedAction: maybeText,
})
export interface RuntimeHealthCheck extends Schema.Schema.Type<typeof RuntimeHealthCheck> {}

/** The cloud's answer when it is asked to check a runtime, with the record as it is after that. */
export const RuntimeHealthCheckAnswer = Schema.Struct({
  ok: Schema.Boolean,
  result: RuntimeHealthCheck,
  runtime: Schema.optional(AgentRuntimeRecord),
})
export interface RuntimeHealthCheckAnswer extends Schema.Schema.Type<typeof RuntimeHealthCheckAnswer> {}
