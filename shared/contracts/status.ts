/** How providers, delegates and dictation stand, as the settings show them. `checkedAtMs` is 0 before any check. */

interface EndpointStatus {
  /** An address or key is set. */
  configured: boolean
  reachable: boolean
  latencyMs: number | null
  error: string | null
  checkedAtMs: number
}

/** A remote Ergo server; what only the server can tell is null until it has answered. */
export interface ErgoStatus extends EndpointStatus {
  url: string
  model: string | null
  backend: string | null
  gpus: number | null
  /** How many tokens are drafted at a time. */
  specK: number | null
  maxCtx: number | null
  hasApiKey: boolean
}

export interface SubqStatus extends EndpointStatus {
  baseUrl: string
  model: string
}

/** Where a provider key was found; `engine_auth` is the sign-in file of the agent engine. */
export type ApiKeySource = 'desktop_secret' | 'env' | 'engine_auth' | 'none'

export interface FireworksStatus extends EndpointStatus {
  baseUrl: string
  model: string
  /** The model's name in requests. */
  wireModel: string
  maxCtx: number
  hasApiKey: boolean
  keySource: ApiKeySource
}

export interface ClaudeDelegateStatus {
  enabled: boolean
  /** There is a key or a local sign-in, whichever the settings ask for. */
  configured: boolean
  ready: boolean
  binaryPath: string | null
  detectedVersion: string | null
  minMcpInitializeVersionMet: boolean
  authMode: 'local_cli' | 'api_key'
  hasApiKey: boolean
  hasLocalCliAuth: boolean
  activeRuns: number
  error: string | null
  checkedAtMs: number
}

export type DictationModelId = 'cohere-transcribe-2-nano' | 'cohere-transcribe-2-2b'
export type DictationMode = 'clean' | 'verbatim'

/** What the composer needs to know of dictation. */
export interface DictationStatus {
  binaryReady: boolean
  nanoInstalled: boolean
  bigInstalled: boolean
  mode: DictationMode
  /** A language code, or `auto`. */
  language: string
  modelId: DictationModelId
}
