import type {
  DriftmarkRepoInfo,
  DriftmarkSearchResult,
  InspectedTorrent,
  SwarmPublishReport,
} from '../../contracts/driftmark.ts'
import type { LocalModelSnapshot, Qwen4CompanionId } from '../../contracts/local-model.ts'
import type { DesktopPrefs, LocalModelEntryConfig } from '../../contracts/prefs.ts'
import type { SignedEvent, SwarmXpChallenge, SwarmXpChallengeAnswer } from '../../contracts/swarm-xp.ts'
import type { JsonRecord } from '../../json/fields.ts'
import type { SurgeryCommissionedJob, SurgeryCommissionInput, SurgeryCommissionSpec } from '../../surgery/commission.ts'
import type { SurgeryLayer } from '../../surgery/layer-map.ts'
import type { SurgeryStudioSnapshot } from '../../surgery/snapshot.ts'
import type { SwarmPyramid } from '../../swarm/pyramid.ts'

type Prefs = { prefs: Readonly<DesktopPrefs> }
type Companion = { companionId: Qwen4CompanionId }
type Toggle = { enabled: boolean; autoDownload?: boolean }

/** Which variant a model has, and how it works. Every answer of these areas also holds `snapshot`, the state after it. */
export interface ModelChoiceCalls {
  localModelSelectVariant(said: {
    variantId: string
    activate?: boolean
    verifyOnActivate?: boolean
  }): Prefs & JsonRecord
  localModelSetEntryConfig(said: { modelId: string } & Partial<LocalModelEntryConfig>): Prefs
  localModelSetLora(said: {
    loraPath: string | null
    scale?: number
    fallbackRestart?: boolean
  }): Partial<Prefs> & JsonRecord
  localModelSetBootstrap(said: { enabled: boolean }): Prefs & { enabled: boolean }
  localModelQualify(said: { variantId?: string }): { receipt: object }
}

/** Files that add to a model. DUzeze, the one of Zuzurav, has methods of its own. */
export interface ModelCompanionCalls {
  localModelToggleDuzeze(said: Toggle): Prefs
  localModelDownloadDuzeze(): Prefs & { started: boolean }
  localModelVerifyDuzeze(): { manifest: unknown }
  localModelDeleteDuzeze(): void
  localModelToggleCompanion(said: Companion & Toggle): Prefs
  localModelDownloadCompanion(said: Companion): Prefs & { started: boolean }
  localModelVerifyCompanion(said: Companion): { manifest: unknown }
  localModelDeleteCompanion(said: Companion): void
}

/** How model files come to this computer and leave it. */
export interface ModelFileCalls {
  localModelStartDownload(said: JsonRecord): JsonRecord
  localModelStartBootstrap(said: JsonRecord): JsonRecord
  localModelPauseDownload(): void
  localModelCancelDownload(said: { variantId?: string }): void
  localModelVerify(said: { variantId?: string }): { manifest: unknown }
  localModelDelete(said: { variantId?: string }): void
  localModelImportGguf(said: { customVariantId?: string; activate?: boolean; verifyOnActivate?: boolean }): JsonRecord
  localModelPreflightHf(said: { url: string }): { preflight: object; contextEstimates: readonly object[] }
  localModelSetHfToken(said: { token: string }): void
  localModelClearHfToken(): void
}

/** The servers of the models, and what they run on. */
export interface ModelServerCalls {
  /** Older pages read the snapshot from the answer itself. */
  localModelGetState(): LocalModelSnapshot
  localModelReprobeHardware(): { hardware: object; policy: object | null }
  localModelServerStart(): { baseUrl: string }
  localModelServerRestart(): { baseUrl: string }
  localModelServerStop(): void
  localModelRevealDir(): { path: string }
  localModelOpenLog(): { path: string }
}

/** Adapters that were made for one certain model. */
export interface SurgicalLoraCalls {
  localModelGetSurgicalLora(): JsonRecord
  /** Null takes the adapter away. */
  localModelSetSurgicalLora(said: {
    spec: { adapterPath: string; manifest: unknown; baseModelSha256: string } | null
    ensureRunning?: boolean
    fallbackRestart?: boolean
    timeoutMs?: number
  }): JsonRecord
}

/** All that has to do with models that people share. */
export interface DriftmarkCalls extends DriftmarkKeyCalls, ModelSwarmCalls, SeedingRewardCalls {}

/** The key for their catalogue. */
export interface DriftmarkKeyCalls {
  localModelSetDriftmarkKey(said: { key: string }): void
  localModelClearDriftmarkKey(): void
}

type Started = { id: string; outPath: string }

/** Model files that come from other people's computers and go there. */
export interface ModelSwarmCalls {
  /** Limits are MB/s; 0 is none. */
  localModelSetSwarmConfig(said: {
    seedEnabled?: boolean
    maxUploadMbps?: number
    maxDownloadMbps?: number
    hfFirst?: boolean
  }): Prefs
  /** On one file, or on all. */
  localModelSwarmAction(said: { action: string; torrentId?: string; filePath?: string }): {
    action?: string
    revealed?: boolean
    filePath?: string
  }
  localModelSwarmSearch(said: { query: string; offline?: boolean; syncIndex?: boolean }): DriftmarkSearchResult
  localModelSwarmRepoInfo(said: { repoId: string }): DriftmarkRepoInfo
  /** Without a path the person chooses the file. */
  localModelSwarmPickTorrent(said: { torrentPath?: string }): Partial<InspectedTorrent> & { canceled?: boolean }
  localModelSwarmPickPublishFiles(): { canceled: boolean; filePaths: readonly string[] }
  /** One of the first four is needed. */
  localModelSwarmAddTransfer(said: {
    magnet?: string
    torrentPath?: string
    repoId?: string
    webseedUrl?: string
    pathInRepo?: string
    sha256?: string
    displayName?: string
    expectedBytes?: number
  }): Started
  /** A trial run unless `dryRun` is false. */
  localModelSwarmSubmit(said: {
    repoId: string
    filePaths: readonly string[]
    quant?: string
    revision?: string
    license?: string
    direct?: boolean
    dryRun?: boolean
  }): SwarmPublishReport
  /** No catalogue is set: then there is nothing to try again. */
  localModelSwarmDriftmarkPyramid(): { view?: SwarmPyramid; hasCatalogue?: boolean }
}

type SeederKey = { pubkeyHex: string; npub: string }

/** How this computer proves to the cloud that it shares model files. */
export interface SeedingRewardCalls {
  localModelGetSwarmXpIdentity(): SeederKey & { seedableFileCount: number }
  localModelSignSwarmXpLink(said: { accountId: string }): SeederKey & { linkEvent: SignedEvent }
  localModelAnswerSwarmXpChallenge(said: SwarmXpChallenge): { answer: SwarmXpChallengeAnswer }
}

/** The studio that shows how an adapter changes a model. */
export interface SurgeryStudioCalls {
  surgeryStudioGetSnapshot(said: { modelFamily?: string; selectedArmId?: string; protectEditedPreview?: boolean }): {
    poppedOut: boolean
    snapshot: SurgeryStudioSnapshot
  }
  surgeryStudioInspectAdapter(said: { adapterPath: string; modelFamily?: string }): {
    adapterPath: string
    sizeBytes: number
    sha256: string
    pairCount: number
    rank: number
    hasMoeOrGateEdits: boolean
    offendingKeys: readonly string[]
    meanRelDelta: number
    maxRelDelta: number
    normsComputedFromWeights: boolean
    layers: readonly SurgeryLayer[]
  }
  /** Only writes it down: nobody trains it or takes money for it yet. */
  surgeryStudioCommissionJob(said: Partial<SurgeryCommissionInput>): {
    job: SurgeryCommissionedJob
    spec: SurgeryCommissionSpec
    recentCommissionedJobs: readonly SurgeryCommissionedJob[]
  }
  surgeryStudioSetPopout(said: { poppedOut: boolean }): { poppedOut: boolean }
}
