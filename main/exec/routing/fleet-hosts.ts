import { type JsonRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { resolveQwen4EndpointUrls } from './endpoint-urls.ts'
import { type HostCapacitySummary, parseHostStatusLines } from './host-status-lines.ts'
import type { RemoteInferHost } from './hosts.ts'
import { readInferenceInfo, transportOf } from './probe-host.ts'

/** A computer that reports to somebody else, who hands its record in. */
export interface FleetHost {
  readonly id: string
  readonly label?: string
  readonly hostname?: string
  readonly platform?: string
  /** Status lines and plain words, such as `infer`. */
  readonly capabilities: readonly string[]
  readonly online: boolean
  readonly updatedAtMs: number
  readonly workspaceRoots?: readonly string[]
  readonly tailnet?: {
    readonly ipv4?: string
    readonly magicDnsName?: string
    readonly inferPort?: number
    readonly httpsServeUrl?: string
  }
  /** As the host itself answers when it is asked. */
  readonly inference?: JsonRecord
}

/** Completes `seen`, the record of a host that has answered, or makes one. Nothing for a host that runs no models. */
export function mergeFleetHost(
  fleet: FleetHost,
  seen: RemoteInferHost | undefined,
  usualPort: number,
): RemoteInferHost | undefined {
  const { capabilities, id, inference, tailnet = {}, workspaceRoots } = fleet
  const told = parseHostStatusLines(capabilities)
  if (inference?.enabled !== true && !told.inferModel && !capabilities.includes('infer')) return
  const tailnetIpv4 = tailnet.ipv4 ?? told.tailnetIpv4
  const inferPort = tailnet.inferPort ?? told.tailnetInferPort ?? usualPort
  const endpoint = admit(tailnet.httpsServeUrl ?? (tailnetIpv4 && `http://${tailnetIpv4}:${inferPort}`))
  if (!endpoint) return

  const [label, hostname] = [trimmedTextOf(fleet.label), trimmedTextOf(fleet.hostname)]
  const gpuName = told.gpu && { gpuName: told.gpu.name }
  if (seen)
    return { ...gpuName, ...seen, ...(label && { hostLabel: label }), ...(workspaceRoots && { workspaceRoots }) }
  return {
    hostId: id,
    hostLabel: label ?? hostname ?? id,
    hostname: hostname ?? label ?? id,
    os: fleet.platform || 'unknown',
    source: 'fleet',
    baseUrl: endpoint.origin,
    transportKind: transportOf(endpoint.targetClass),
    ...(tailnetIpv4 && { tailnetIpv4 }),
    ...(tailnet.magicDnsName && { magicDnsName: tailnet.magicDnsName }),
    inferPort,
    directP2p: false,
    online: fleet.online,
    ...readInferenceInfo(withStatusLines(inference, told)),
    ...(workspaceRoots && { workspaceRoots }),
    updatedAtMs: fleet.updatedAtMs,
  }
}

/** What the host says of its server goes before what its status lines tell. */
function withStatusLines(inference: JsonRecord = {}, told: HostCapacitySummary): JsonRecord {
  const [model] = Array.isArray(inference.models) ? inference.models : []
  const known = { contextTokens: told.inferCtx, measuredTokPerSec: told.inferTokPerSec }
  return {
    state: told.inferState,
    backend: told.inferBackend,
    gpuName: told.gpu?.name,
    vramTotalGb: told.gpu?.vramGb,
    activeModelId: told.inferModel,
    ...inference,
    models: [{ ...known, ...recordOf(model) }],
  }
}

function admit(address: string | undefined) {
  try {
    return address ? resolveQwen4EndpointUrls(address, { allowRemote: true }) : undefined
  } catch (error) {
    logNonFatalError('routing', error, 'fleet-host')
  }
}
