import { Schema } from 'effect'
import { AgentRuntimeRecord } from './agent-runtimes.ts'
import { SecretRequestCard } from './secret-requests.ts'

/** Providers of models that a person connects by address and key. */

export const CustomProviderPreset = Schema.Literals(['openrouter', 'xai', 'fireworks', 'together', 'ollama', 'custom'])
export type CustomProviderPreset = typeof CustomProviderPreset.Type

export interface CustomProviderInput {
  readonly preset: CustomProviderPreset
  readonly modelId: string
  readonly baseUrl?: string
  readonly displayName?: string
  /** The key itself, or where it is kept: in a password manager or in an environment variable. */
  readonly apiKey?: string
  readonly secretReference?: string
  readonly secretEnvVar?: string
  readonly teamId?: string
  readonly sessionId?: string
  readonly desktopHostId?: string
}

export const CustomProviderResult = Schema.Struct({
  ok: Schema.Boolean,
  preset: CustomProviderPreset,
  providerLabel: Schema.String,
  baseUrl: Schema.String,
  modelId: Schema.String,
  runtime: AgentRuntimeRecord,
  requiresAuth: Schema.Boolean,
  /** Null when no key is missing. */
  secretRequest: Schema.NullOr(SecretRequestCard),
  summary: Schema.String,
})
export interface CustomProviderResult extends Schema.Schema.Type<typeof CustomProviderResult> {}
