import { type Handlers, type Next, tagged } from '#platform/page/index.ts'
import type { MeshPrivacyTier } from '../cloud/contract/mesh-records.ts'
import { type GraphState, initialGraphState } from '../ui/graph/graph.ts'
import type {
  Answer,
  Credits,
  DesktopPairCode,
  JobList,
  KeyList,
  NewKey,
  PreferenceChange,
  SeedingChange,
  SwarmXpClaimResult,
} from './commands.ts'
import type { CompletionNews, CompletionRequest } from './completion.ts'
import type {
  EarnPreferencesResult,
  MeshApiKey,
  MeshEarnStatus,
  MeshForgeJob,
  MeshOverview,
  MeshTopology,
} from './records.ts'
import type { MeshPageTab } from './tabs.ts'

export interface MeshPageShape {
  props: {
    /** The tab that the page's address names. Without one the page chooses by itself. */
    readonly tab?: MeshPageTab
    /** The id of who is signed in, or null. */
    readonly account: string | null
    /** Nothing around the page says where one is, or leads to the conversations. */
    readonly standsAlone?: boolean
  }
  model: MeshPageModel
  messages: PageMessages & EarnMessages & NetworkMessages & PlaygroundMessages & ForgeMessages & KeyMessages
  events: {
    ChoseTab: { readonly tab: MeshPageTab }
    WentBack: {}
    WantedSignIn: {}
  }
}

/** What the page asks the cloud for. */
export type LoadName = 'overview' | 'earn' | 'topology' | 'jobs' | 'keys' | 'credits'

/** What the cloud or this computer is doing for the person just now. */
export type Work =
  | ('earning' | 'claim' | 'fleet' | 'pair' | 'job' | 'new-key')
  | `${'class' | 'seed' | 'key'}:${string}`
  | `pay:${number}`

export interface MeshNotice {
  readonly tone: 'success' | 'info' | 'warning' | 'danger'
  readonly text: string
}

/** Whatever is null hasn't been told yet. */
export interface MeshPageModel {
  readonly tab: MeshPageTab
  readonly now: number
  readonly notice: MeshNotice | null
  readonly loading: readonly LoadName[]
  /** Why something hasn't been told yet. */
  readonly failures: Readonly<Partial<Record<LoadName, string>>>
  readonly working: readonly Work[]
  readonly overview: MeshOverview | null
  readonly earn: MeshEarnStatus | null
  readonly topology: MeshTopology | null
  /** The newest first. */
  readonly jobs: readonly MeshForgeJob[] | null
  readonly keys: readonly MeshApiKey[] | null
  readonly credits: Credits | null
  readonly openActivityId: string | null
  readonly network: NetworkChoice & { readonly fleetSynced: boolean; readonly pairingCode: string | null }
  readonly playground: Playground
  readonly forge: Forge
  /** That new keys get. */
  readonly keyTier: MeshPrivacyTier
  readonly newKey: { readonly secret: string; readonly label: string } | null
}

export interface NetworkChoice {
  readonly view: 'graph' | 'swarm' | 'fleets'
  readonly graph: GraphState
  readonly detailsOpen: boolean
}

export interface PlaygroundDraft {
  readonly model: string
  readonly tier: MeshPrivacyTier
  readonly temperature: number
  readonly maxTokens: number
  readonly prompt: string
  readonly codeOpen: boolean
}

export interface Playground extends PlaygroundDraft {
  /** What the model is answering just now. */
  readonly run: CompletionRequest | null
  readonly output: string
  /** How fast the answer came, and what it cost. */
  readonly telemetry: string | null
  readonly error: string | null
}

export interface Forge {
  readonly filter: 'all' | 'running' | 'done' | 'failed'
  readonly selectedId: string | null
  readonly formOpen: boolean
  readonly name: string
  readonly mode: MeshForgeJob['mode']
  readonly baseModel: string
}

export interface PageMessages {
  /** A tab is shown, or another person looks at it. */
  SyncedProps: {}
  ClickedTab: { readonly tab: MeshPageTab }
  ClickedBackToChat: {}
  WantedSignIn: {}
  DismissedNotice: {}
  MinutePassed: {}
  LoadedAgain: { readonly name: LoadName }
  CameBack: {}
  SettledOverview: { readonly answer: Answer<MeshOverview> }
  SettledCredits: { readonly answer: Answer<Credits> }
  ClickedAddCredits: { readonly cents: number }
  SettledAddCredits: { readonly cents: number; readonly error: string | null }
}

export interface EarnMessages {
  SettledEarnStatus: { readonly answer: Answer<MeshEarnStatus> }
  ChangedPreferences: PreferenceChange
  SettledEarnPrefs: { readonly change: PreferenceChange; readonly answer: Answer<EarnPreferencesResult> }
  ClickedClaimRewards: {}
  SettledClaimRewards: { readonly answer: Answer<SwarmXpClaimResult> }
  ToggledActivityItem: { readonly id: string }
}

export interface NetworkMessages {
  SettledTopology: { readonly answer: Answer<MeshTopology> }
  ChangedNetwork: { readonly choice: Partial<NetworkChoice> }
  ClickedNodeAction: { readonly id: string }
  ClickedToggleSwarmSeed: SeedingChange
  SettledToggleSwarmSeed: SeedingChange & { readonly error: string | null }
  ClickedSyncFleet: {}
  SettledSyncFleet: { readonly answer: Answer<unknown> }
  ClickedPairDevice: {}
  SettledPairDevice: { readonly answer: Answer<DesktopPairCode> }
  DismissedPairingCode: {}
}

export interface PlaygroundMessages {
  ChangedPlayground: { readonly draft: Partial<PlaygroundDraft> }
  ClickedRunPlayground: {}
  /** What has come of the answer stays. */
  StoppedRun: {}
  Heard: { readonly news: CompletionNews }
}

export interface ForgeMessages {
  SettledForgeJobs: { readonly answer: Answer<JobList> }
  ChangedForge: { readonly changes: Partial<Forge> }
  SelectedForgeJob: { readonly id: string }
  SettledForgeJobDetail: { readonly answer: Answer<MeshForgeJob> }
  ClickedCreateForgeJob: {}
  SettledCreateForgeJob: { readonly answer: Answer<MeshForgeJob> }
  ClickedTestForgeJob: { readonly job: MeshForgeJob }
}

export interface KeyMessages {
  SettledApiKeys: { readonly answer: Answer<KeyList> }
  ChangedApiDefaultMinTier: { readonly tier: MeshPrivacyTier }
  /** In place of an old one, when that is given. */
  ClickedCreateApiKey: { readonly old?: MeshApiKey }
  SettledCreateApiKey: { readonly old?: MeshApiKey; readonly answer: Answer<NewKey> }
  DismissedNewlyMintedKey: {}
  ChangedApiKeyMinTier: { readonly keyId: string; readonly tier: MeshPrivacyTier }
  ClickedRevokeApiKey: { readonly keyId: string }
  SettledUpdateApiKey: { readonly keyId: string; readonly done: MeshNotice; readonly answer: Answer<MeshApiKey> }
}

export const Msg = tagged<MeshPageShape['messages']>()
export const Event = tagged<MeshPageShape['events']>()
export type MeshStep = Next<MeshPageShape>
/** The handlers of one part of the page. */
export type MeshHandlers<Messages extends object> = Handlers<
  MeshPageShape,
  keyof Messages & keyof MeshPageShape['messages']
>

/** What the cloud chooses a model for by itself. */
export const AUTOMATIC_MODEL = 'vantrel'

export const initialModel = (now: number): MeshPageModel => ({
  tab: 'earn',
  now,
  notice: null,
  loading: [],
  failures: {},
  working: [],
  overview: null,
  earn: null,
  topology: null,
  jobs: null,
  keys: null,
  credits: null,
  openActivityId: null,
  network: { view: 'graph', graph: initialGraphState, detailsOpen: false, fleetSynced: false, pairingCode: null },
  playground: {
    model: AUTOMATIC_MODEL,
    tier: 'auto',
    temperature: 0.7,
    maxTokens: 1024,
    prompt: '',
    codeOpen: false,
    run: null,
    output: '',
    telemetry: null,
    error: null,
  },
  forge: {
    filter: 'all',
    selectedId: null,
    formOpen: false,
    name: '',
    mode: 'surgical_lora',
    baseModel: AUTOMATIC_MODEL,
  },
  keyTier: 'private',
  newKey: null,
})
