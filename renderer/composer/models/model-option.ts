import type { AgentRuntimeRecord } from '../../cloud/records/agent-runtimes.ts'
import type { HarnessId, ProviderAccount } from '../../cloud/records/provider-accounts.ts'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import type { MentionModel } from '../suggest/types.ts'

/** A model with whoever answers for it: an account at its maker's, or a connected agent. */
export interface ComposerModelOption
  extends MentionModel,
    Partial<Pick<ProviderAccount, 'providerAccountId' | 'authKind' | 'executionScope' | 'status'>>,
    Partial<Pick<ProviderAccount, 'desktopHostId' | 'desktopHostLabel' | 'hostOnline'>>,
    Partial<Pick<AgentRuntimeRecord, 'runtimeId' | 'hostScope'>> {
  readonly providerIcon?: IconName
  /** A word on how it stands. */
  readonly badge?: string
  readonly disabledReason?: string
  readonly providerKind?: ProviderAccount['provider']
  /** It can be told how hard to think. */
  readonly supportsEffort?: boolean
  readonly harness?: HarnessId
  readonly runtimeKind?: AgentRuntimeRecord['kind']
  readonly runtimeLabel?: string
}

/** A connected agent, as far as the composer needs to know it. */
export interface ComposerRuntime
  extends Pick<AgentRuntimeRecord, 'runtimeId' | 'displayName' | 'kind' | 'hostScope' | 'status'>,
    Pick<AgentRuntimeRecord, 'providerAccountId' | 'desktopHostId' | 'registryAgentId'> {
  readonly model?: string
  readonly desktopHostLabel?: string
  readonly supportsEffort?: boolean
}

/** What the view around the composer knows of the models to choose from. */
export interface ModelSources {
  readonly models?: readonly ComposerModelOption[]
  /** Their models are offered when `models` is empty. */
  readonly providerAccounts?: readonly ProviderAccount[]
  readonly runtimes?: readonly ComposerRuntime[]
}
