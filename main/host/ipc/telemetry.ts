import type { LocalModelTelemetry } from '#shared/contracts/local-model.ts'

/** How one model request went, as its provider measured it. Optional members are present only when they are known. */
export interface InferenceTelemetry extends LocalModelTelemetry {
  modelId?: string
  /** What a server of another make calls the model that answered. */
  servedName?: string
  sessionId?: string
  avgAccept?: number
  draftK?: number
  xmlSkippedTokens?: number
  visionTokens?: number
  /** Size of the request body before and after compression. */
  requestRawBytes?: number
  requestWireBytes?: number
  requestEncoding?: string
  compressMs?: number
}

/** How an answer comes along. */
export interface StreamProgress {
  readonly modelId?: string
  readonly sessionId?: string
  readonly isReasoning: boolean
  readonly isToolCall: boolean
  /** So far, as the two below. */
  readonly completionTokens: number
  readonly reasoningTokens: number
  readonly ttftMs: number
  /** Tokens a second, with one decimal. */
  readonly instantTokPerSec: number
  /** The beginning of the latest piece. */
  readonly latestPiece: string
  readonly atMs: number
}

export type InferenceLocation = 'local' | 'remote_tailnet' | 'cloud_e2ee_tunnel' | 'cloud_https_pinned'

/** Where requests are answered, for those who show it. */
export interface RouteTelemetry {
  readonly sessionId?: string
  readonly location: InferenceLocation
  readonly hostId: string
  readonly hostLabel: string
  readonly backend?: 'cuda' | 'metal' | 'unknown'
  readonly gpuName?: string
  readonly rttMs?: number
  /** The host promises to keep nothing. */
  readonly zdr?: boolean
  readonly attestationKind?: 'none' | 'tdx' | 'sev_snp' | 'nvidia_cc'
  readonly queuePosition?: number
  readonly scrubbedSecretsCount?: number
}
