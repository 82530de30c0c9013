import { booleanOf, type JsonRecord, recordOf, textOf } from '../json/fields.ts'
import {
  count,
  flag,
  number,
  numberOrNull,
  oneOf,
  type Reader,
  recordReader,
  textOrNull,
  trimmed,
} from '../json/readers.ts'
import { FIREWORKS_WIRE_MODEL } from '../models/model-ids.ts'

/** How providers, delegates and dictation stand, as the settings show them. `checkedAtMs` is 0 before any check. */

interface EndpointStatus {
  /** An address or key is set. */
  configured: boolean
  reachable: boolean
  /** It answers, but not to this key. */
  refusesKey: boolean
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
  /** Perhaps only a guess. */
  maxCtx: number | null
  /** How many tokens its model holds, as the server has told. */
  contextTokens: number | null
  /** False: its model can only talk. */
  takesTools: boolean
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

/** What reads them gives null for what is no such status. */

const endpoint = {
  configured: flag(),
  reachable: flag(),
  refusesKey: flag(),
  latencyMs: numberOrNull,
  error: textOrNull,
  checkedAtMs: number(),
}

export const decodeErgoStatus = statusReader<ErgoStatus>(
  (told) => textOf(told.url) !== undefined || booleanOf(told.configured) !== undefined,
  {
    ...endpoint,
    url: trimmed(),
    model: textOrNull,
    backend: textOrNull,
    gpus: numberOrNull,
    specK: numberOrNull,
    maxCtx: numberOrNull,
    contextTokens: numberOrNull,
    takesTools: flag(true),
    hasApiKey: flag(),
  },
)

export const decodeSubqStatus = statusReader<SubqStatus>(
  (told) => textOf(told.baseUrl) !== undefined || booleanOf(told.configured) !== undefined,
  { ...endpoint, baseUrl: trimmed(), model: trimmed('subq-savant-latest') },
)

export const decodeFireworksStatus = statusReader<FireworksStatus>(
  (told) => booleanOf(told.configured) !== undefined || booleanOf(told.hasApiKey) !== undefined,
  {
    ...endpoint,
    baseUrl: trimmed(),
    model: trimmed('deepseek-v4p1-flash-1017-ultrafast'),
    wireModel: trimmed(FIREWORKS_WIRE_MODEL),
    maxCtx: number(1_048_576),
    hasApiKey: flag(),
    keySource: oneOf(['desktop_secret', 'env', 'engine_auth', 'none'], 'none'),
  },
)

const authMode = oneOf(['local_cli', 'api_key'], 'local_cli')

export const decodeClaudeDelegateStatus = statusReader<ClaudeDelegateStatus>(
  (told) => booleanOf(told.enabled) !== undefined || booleanOf(told.ready) !== undefined,
  {
    enabled: flag(),
    configured: flag(),
    ready: flag(),
    binaryPath: textOrNull,
    detectedVersion: textOrNull,
    minMcpInitializeVersionMet: flag(),
    authMode,
    hasApiKey: flag(),
    hasLocalCliAuth: flag(),
    activeRuns: count,
    error: textOrNull,
    checkedAtMs: number(),
  },
)

/** `isStatus` tells a status from any other record. */
function statusReader<Status extends object>(
  isStatus: (told: JsonRecord) => boolean,
  fields: { readonly [Name in keyof Status]-?: Reader<Status[Name]> },
) {
  const read = recordReader(fields)
  return (value: unknown): Status | null => {
    const told = recordOf(value)
    return told && isStatus(told) ? read(told) : null
  }
}
