import type { DesktopPrefs } from '../../contracts/prefs.ts'

/** Where the model and the tools of a conversation run: `local`, or another computer by its label. */
export interface SplitRoutingState {
  readonly inferenceTarget: string
  readonly executionTarget: string
  readonly executionCwd: string
  readonly secretEgressPolicy: DesktopPrefs['agentTavikSecretEgressPolicy']
  readonly failoverPolicy: DesktopPrefs['agentTavikFailoverPolicy']
  readonly shareInferenceOverTailnet: boolean
  readonly idleUnloadMin: number
}

/** A computer of the person's own that can run the model. */
export interface ConnectedHostSummary {
  readonly hostId: string
  readonly hostLabel: string
  readonly hostname: string
  readonly os: string
  readonly source: 'tailscale' | 'fleet' | 'manual'
  readonly baseUrl: string
  readonly tailnetIpv4?: string
  /** Nothing stands between the two computers. */
  readonly directP2p: boolean
  readonly rttMs?: number
  readonly online: boolean
  readonly state: 'stopped' | 'starting' | 'ready' | 'busy' | 'idle_unloaded' | 'draining' | 'error'
  readonly backend: 'cuda' | 'metal' | 'none'
  readonly gpuName?: string
  readonly vramTotalGb?: number
  readonly vramFreeGb?: number
  readonly activeModelId: string
  readonly contextTokens: number
  readonly mtpReady: boolean
  readonly visionReady: boolean
  readonly measuredTokPerSec?: number
  /** Requests that wait there. */
  readonly queueDepth: number
}

export interface HostQualification {
  readonly location?: 'local'
  readonly hostLabel: string
  readonly note?: string
  readonly baseUrl?: string
  readonly rttMs?: number
  readonly tokPerSec?: number
  /** What the host said, or what was measured. */
  readonly qualify?: Readonly<Record<string, unknown>>
  readonly hosts?: readonly ConnectedHostSummary[]
}

/** Of the conversation that is named, else of the shown one. */
interface OfConversation {
  conversationId?: string
}

interface Hosts {
  hosts: readonly ConnectedHostSummary[]
  routing: SplitRoutingState
}

/** Models and tools on other computers. */
export interface SplitRoutingCalls {
  splitRoutingListHosts(said: OfConversation & { /** Look again. */ force?: boolean }): Hosts
  splitRoutingGetState(said: OfConversation): Hosts
  splitRoutingSetInferenceTarget(said: OfConversation & { target?: string }): { routing: SplitRoutingState }
  splitRoutingSetExecutionTarget(said: OfConversation & { target?: string; cwd?: string }): {
    routing: SplitRoutingState
  }
  splitRoutingQualifyHost(said: { host?: string; hostId?: string }): HostQualification
  /** Forgets a host, and brings back whoever works there. */
  splitRoutingRevokeHost(said: OfConversation & { hostId?: string; baseUrl?: string }): {
    revoked: string
    routing: SplitRoutingState
  }
  splitRoutingUpdateShareSettings(
    said: OfConversation & {
      shareInferenceOverTailnet?: boolean
      idleUnloadMin?: number
      secretEgressPolicy?: string
      failoverPolicy?: string
      manualInferenceUrls?: readonly string[]
    },
  ): { prefs: DesktopPrefs; routing: SplitRoutingState }
}
