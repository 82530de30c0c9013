import { Schema } from 'effect'
import { maybeText, text } from '#shared/json/schemas.ts'
import { builtinModelCatalog } from './builtin-models.ts'

/** Connections to makers of models: a subscription, a key, a program on a desktop, or what the service itself provides. */

/** The service itself is the last one. */
export const ProviderKind = Schema.Literals(['anthropic', 'openai', 'google', 'vantrel'])
export type ProviderKind = typeof ProviderKind.Type

export const ProviderAuthKind = Schema.Literals([
  'oauth_subscription',
  'api_key',
  'setup_token',
  'vertex_adc',
  'local_cli_discovered',
  'managed_credits',
])
export type ProviderAuthKind = typeof ProviderAuthKind.Type

/** Where the maker's models are reached. */
export const ProviderBackend = Schema.Literals(['first_party', 'bedrock', 'vertex'])
export type ProviderBackend = typeof ProviderBackend.Type

/** Where turns with the account may run. */
export const ExecutionScope = Schema.Literals(['cloud_and_local', 'local_only', 'cloud_only'])
export type ExecutionScope = typeof ExecutionScope.Type

export const ProviderAccountStatus = Schema.Literals([
  'connected',
  'needs_reauth',
  'rate_limited',
  'error',
  'disconnected',
])
export type ProviderAccountStatus = typeof ProviderAccountStatus.Type

export const ProviderModelInfo = Schema.Struct({
  id: text,
  label: text,
  supportsEffort: Schema.Boolean,
  supportsPlan: Schema.Boolean,
  supportsVision: Schema.Boolean,
  /** In tokens. */
  contextWindow: Schema.Number,
})
export interface ProviderModelInfo extends Schema.Schema.Type<typeof ProviderModelInfo> {}

export const ProviderAccount = Schema.Struct({
  providerAccountId: text,
  /** The account of the service that it belongs to, and the team that shares it. */
  accountId: text,
  teamId: maybeText,
  provider: ProviderKind,
  label: text,
  authKind: ProviderAuthKind,
  backend: Schema.optional(ProviderBackend),
  executionScope: ExecutionScope,
  /** The desktop that holds the credential. */
  desktopHostId: maybeText,
  desktopHostLabel: maybeText,
  hostOnline: Schema.optional(Schema.Boolean),
  /** Who or what the account is, in one line. */
  identitySummary: text,
  availableModels: Schema.Array(ProviderModelInfo),
  status: ProviderAccountStatus,
  statusDetail: maybeText,
  /** When a limit of requests is lifted. */
  resetAtMs: Schema.optional(Schema.Number),
  updatedMs: Schema.Number,
})
export interface ProviderAccount extends Schema.Schema.Type<typeof ProviderAccount> {}

export const ProviderAccountList = Schema.Struct({
  accounts: Schema.Array(ProviderAccount),
  /** When the list was read. */
  checkedAtMs: Schema.Number,
})
export interface ProviderAccountList extends Schema.Schema.Type<typeof ProviderAccountList> {}

export const providerLabel: Readonly<Record<ProviderKind, string>> = {
  anthropic: 'Claude',
  openai: 'OpenAI / Codex',
  google: 'Google / Gemini',
  vantrel: 'Vantrel Managed',
}

/** The program that runs turns. */
export type HarnessId = 'vx-worker' | 'claude-code' | 'codex-app-server' | 'gemini-acp' | 'antigravity-acp' | 'acp'

export const providerHarness: Readonly<Record<ProviderKind, HarnessId>> = {
  anthropic: 'claude-code',
  openai: 'codex-app-server',
  google: 'gemini-acp',
  vantrel: 'vx-worker',
}

export const MANAGED_PROVIDER_ACCOUNT_ID = 'managed_vantrel_default'

/** The service's own account, which every signed-in person has without any setup. */
export const makeManagedProviderAccount = (accountId: string, nowMs = Date.now()): ProviderAccount => ({
  providerAccountId: MANAGED_PROVIDER_ACCOUNT_ID,
  accountId,
  provider: 'vantrel',
  label: providerLabel.vantrel,
  authKind: 'managed_credits',
  backend: 'first_party',
  executionScope: 'cloud_and_local',
  identitySummary: 'Vantrel USD Credits (zero-setup default)',
  availableModels: builtinModelCatalog.vantrel,
  status: 'connected',
  updatedMs: nowMs,
})

/** Providers whose sign-in can start from the page. */
export const OAuthProvider = Schema.Literals(['openai', 'google'])
export type OAuthProvider = typeof OAuthProvider.Type

/** Whether a sign-in comes back by itself, or the person pastes the address that it ended at. */
export const OAuthCallbackMode = Schema.Literals(['redirect', 'paste'])
export type OAuthCallbackMode = typeof OAuthCallbackMode.Type

const Failed = Schema.TaggedStruct('Failed', { message: text })

export const StartProviderOAuthResult = Schema.Union([
  Schema.TaggedStruct('Started', {
    flowId: text,
    provider: OAuthProvider,
    authorizeUrl: text,
    redirectUri: text,
    callbackMode: OAuthCallbackMode,
    expiresAtMs: Schema.Number,
  }),
  Failed,
])
export type StartProviderOAuthResult = typeof StartProviderOAuthResult.Type

export const ProviderAccountSaveResult = Schema.Union([
  Schema.TaggedStruct('Saved', { account: ProviderAccount }),
  Failed,
])
export type ProviderAccountSaveResult = typeof ProviderAccountSaveResult.Type

export const ProviderAccountDisconnectResult = Schema.Union([
  Schema.TaggedStruct('Disconnected', { providerAccountId: text }),
  Failed,
])
export type ProviderAccountDisconnectResult = typeof ProviderAccountDisconnectResult.Type
