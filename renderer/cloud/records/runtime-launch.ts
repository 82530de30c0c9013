import { Schema } from 'effect'
import { AgentRuntimeKind } from '#shared/contracts/agent-runtime.ts'
import { maybeText, text } from '#shared/json/schemas.ts'
import { PlatformTarget } from './acp-registry.ts'
import { type RuntimeDistributionKind, RuntimeHostScope, type RuntimeReleaseChannel } from './agent-runtimes.ts'

/** What a person may choose when an agent is installed. */
export interface RuntimeInstallOptions {
  readonly platform?: PlatformTarget
  readonly preferDistribution?: RuntimeDistributionKind
  readonly channel?: RuntimeReleaseChannel
  readonly cwd?: string
  readonly profile?: string
}

/** How an agent is started, and what must be fetched for it. */
export const RuntimeLaunchPlan = Schema.Struct({
  runtimeId: text,
  kind: AgentRuntimeKind,
  hostScope: RuntimeHostScope,
  registryAgentId: maybeText,
  distributionKind: Schema.optional(Schema.Literals(['binary', 'npx', 'uvx', 'local', 'remote', 'native'])),
  platform: Schema.optional(PlatformTarget),
  command: maybeText,
  args: Schema.Array(text),
  cwd: maybeText,
  env: Schema.Record(text, text),
  /** The variables of `env` whose values are left out here. */
  redactedSecretKeys: Schema.Array(text),
  endpointUrl: maybeText,
  archiveUrl: maybeText,
  /** Of the archive. */
  sha256: maybeText,
  packageSpec: maybeText,
  requiresInstall: Schema.Boolean,
})
export interface RuntimeLaunchPlan extends Schema.Schema.Type<typeof RuntimeLaunchPlan> {}
