import type { ConnectedHostSummary } from '#shared/ipc/calls/split-routing.ts'
import { type JsonRecord, listOf, numberOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { EndpointClass } from './endpoint-class.ts'
import { resolveQwen4EndpointUrls } from './endpoint-urls.ts'
import type { RemoteInferHost } from './hosts.ts'

/** What is known of a host before it is asked. */
export interface HostCandidate
  extends Pick<
    RemoteInferHost,
    | 'baseUrl'
    | 'hostname'
    | 'os'
    | 'source'
    | 'tailnetIpv4'
    | 'tailnetIpv6'
    | 'magicDnsName'
    | 'inferPort'
    | 'directP2p'
    | 'derpRelay'
  > {
  /** For a host that doesn't name itself. */
  readonly fallbackLabel: string
}

export interface ProbeOptions {
  readonly fetchImpl?: typeof fetch
  readonly timeoutMs?: number
}

export const defaultModelId = 'qwen4-35b-a3b'
export const defaultContextTokens = 262_144
const usualTimeoutMs = 1500

/** Asks a host whether it runs models for others. Null when it doesn't, or doesn't answer. */
export async function probeInferHostInfo(
  { fallbackLabel, ...candidate }: HostCandidate,
  { fetchImpl = fetch, timeoutMs = usualTimeoutMs }: ProbeOptions = {},
): Promise<RemoteInferHost | null> {
  try {
    const { origin, targetClass } = resolveQwen4EndpointUrls(candidate.baseUrl, { allowRemote: true })
    const startedAt = performance.now()
    const signal = AbortSignal.timeout(Math.min(Math.max(Math.floor(timeoutMs), 250), 5000))
    const response = await fetchImpl(`${origin}/v1/infer/info`, { signal })
    const info = response.ok ? recordOf(await response.json()) : undefined
    if (info?.enabled !== true) return null
    const label = trimmedTextOf(info.label)
    return {
      ...candidate,
      hostId: trimmedTextOf(info.hostId) ?? `${candidate.source}:${candidate.hostname}`,
      hostLabel: label && label !== 'vantrel-host' ? label : fallbackLabel,
      baseUrl: origin,
      transportKind: transportOf(targetClass),
      rttMs: tenths(performance.now() - startedAt),
      online: true,
      ...readInferenceInfo(info),
      updatedAtMs: Date.now(),
    }
  } catch (error) {
    logNonFatalError('routing', error, 'probe-host')
    return null
  }
}

export const transportOf = (targetClass: EndpointClass): RemoteInferHost['transportKind'] =>
  targetClass === 'tailnet_https' ? 'tailscale_https' : 'tailscale_direct'

export const tenths = (value: number): number => Math.round(value * 10) / 10

type InferenceInfo = Pick<
  ConnectedHostSummary,
  | 'state'
  | 'backend'
  | 'gpuName'
  | 'vramTotalGb'
  | 'vramFreeGb'
  | 'activeModelId'
  | 'contextTokens'
  | 'mtpReady'
  | 'visionReady'
  | 'measuredTokPerSec'
  | 'queueDepth'
>

/** What a host says of its model server, with the usual values for what it leaves out. */
export function readInferenceInfo(info: JsonRecord): InferenceInfo {
  const [model] = listOf(info.models, recordOf)
  const gpuName = trimmedTextOf(info.gpuName)
  const [vramTotalGb, vramFreeGb] = [numberOf(info.vramTotalGb), numberOf(info.vramFreeGb)]
  const measuredTokPerSec = numberOf(model?.measuredTokPerSec)
  return {
    state: hostState(info.state),
    backend: hostBackend(info.backend),
    ...(gpuName && { gpuName }),
    ...(vramTotalGb !== undefined && { vramTotalGb }),
    ...(vramFreeGb !== undefined && { vramFreeGb }),
    activeModelId: trimmedTextOf(info.activeModelId) ?? defaultModelId,
    contextTokens: Math.round(numberOf(model?.contextTokens) ?? defaultContextTokens),
    mtpReady: model?.mtpReady === true,
    visionReady: model?.visionReady === true,
    ...(measuredTokPerSec !== undefined && { measuredTokPerSec }),
    queueDepth: Math.max(0, Math.floor(numberOf(info.queueDepth) ?? 0)),
  }
}

const states = ['stopped', 'starting', 'ready', 'busy', 'idle_unloaded', 'draining', 'error'] as const
const backends: Readonly<Record<string, ConnectedHostSummary['backend']>> = {
  cuda: 'cuda',
  'quorlix-cuda': 'cuda',
  metal: 'metal',
  'quorlix-metal': 'metal',
  'quorlix-qwen4-metal': 'metal',
}

export const hostState = (value: unknown) => states.find((state) => state === value) ?? 'stopped'
export const hostBackend = (value: unknown) => backends[trimmedTextOf(value) ?? ''] ?? 'none'
