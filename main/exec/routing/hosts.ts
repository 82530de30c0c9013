import type { ConnectedHostSummary } from '#shared/ipc/calls/split-routing.ts'
import type { TunnelKexMode } from '../tunnel/transport.ts'
import type { InferenceRoute } from './route.ts'

/** A computer of the person's own that can run the model, as it was last seen. */
export interface RemoteInferHost extends ConnectedHostSummary {
  readonly transportKind: 'tailscale_direct' | 'tailscale_https'
  readonly tailnetIpv6?: string
  readonly magicDnsName?: string
  readonly inferPort: number
  /** The relay between the two computers, if there is one. */
  readonly derpRelay?: string
  /** Folders that the host offers to agents. */
  readonly workspaceRoots?: readonly string[]
  readonly updatedAtMs: number
}

/** A rented GPU that is connected. */
export interface CloudGpuSummary
  extends Pick<InferenceRoute, 'hostId' | 'hostLabel' | 'backend' | 'gpuName' | 'zdr' | 'attestationKind'> {
  readonly kind: 'cloud_e2ee_tunnel' | 'cloud_https_pinned'
  /** These three only of a tunnel. */
  readonly relayOrigin?: string
  readonly directUdpRttMs?: number
  readonly kexMode?: TunnelKexMode
  readonly transportPath: 'relay' | 'direct_udp' | 'https_pinned'
  readonly connectedAtMs: number
}

/** What others are told of a host. */
export function summarizeHost(host: RemoteInferHost): ConnectedHostSummary {
  const {
    transportKind: _kind,
    tailnetIpv6: _ipv6,
    magicDnsName: _name,
    inferPort: _port,
    derpRelay: _relay,
    workspaceRoots: _roots,
    updatedAtMs: _time,
    ...summary
  } = host
  return summary
}
