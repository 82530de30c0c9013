import { isTailnetIpv4 } from './endpoint-class.ts'
import { type FleetHost, mergeFleetHost } from './fleet-hosts.ts'
import type { RemoteInferHost } from './hosts.ts'
import { isOwnComputer, tailnetHostOf } from './own-computers.ts'
import { type HostCandidate, type ProbeOptions, probeInferHostInfo } from './probe-host.ts'
import { parseTailscaleStatus, runTailscaleStatusJson, type TailnetPeer } from './tailscale-status.ts'

export interface DiscoveryOptions extends Omit<ProbeOptions, 'timeoutMs'> {
  readonly inferPort?: number
  readonly probeTimeoutMs?: number
  readonly runTailscaleStatusJson?: () => Promise<string | null>
  readonly includeSelf?: boolean
  readonly fleetHosts?: readonly FleetHost[]
  /** That the person has entered. */
  readonly manualEndpoints?: readonly { readonly label: string; readonly baseUrl: string }[]
}

export const usualInferPort = 47_110
/** For sorting, of a host that nobody has measured. */
const unknownRttMs = 9999

/** The computers that can run models for this one, the best first. Never fails: who doesn't answer isn't there. */
export async function discoverTailnetInferHosts(options: DiscoveryOptions = {}): Promise<readonly RemoteInferHost[]> {
  const { fetchImpl, probeTimeoutMs, fleetHosts = [], manualEndpoints = [], inferPort = usualInferPort } = options
  const probe = (candidates: readonly HostCandidate[]) =>
    Promise.all(candidates.map((each) => probeInferHostInfo(each, { fetchImpl, timeoutMs: probeTimeoutMs })))
  const hosts = new Map<string, RemoteInferHost>()

  const status = await (options.runTailscaleStatusJson ?? runTailscaleStatusJson)()
  const known = parseTailscaleStatus(status ?? '', options.includeSelf)
  for (const host of await probe(known.peers.map((peer) => candidateOf(peer, inferPort)))) {
    if (host) hosts.set(host.hostId, host)
  }
  for (const fleet of fleetHosts) {
    const host = mergeFleetHost(fleet, hosts.get(fleet.id), inferPort)
    if (host) hosts.set(fleet.id, host)
  }
  const entered = manualEndpoints.filter(({ baseUrl }) => {
    const host = tailnetHostOf(baseUrl)
    return !host || isOwnComputer(host, known, true)
  })
  for (const host of await probe(entered.flatMap((entry) => manualCandidate(entry, inferPort)))) {
    if (host && !hosts.has(host.hostId)) hosts.set(host.hostId, host)
  }
  return [...hosts.values()].sort(
    (a, b) =>
      Number(b.online) - Number(a.online) ||
      Number(b.state === 'ready') - Number(a.state === 'ready') ||
      (a.rttMs ?? unknownRttMs) - (b.rttMs ?? unknownRttMs),
  )
}

function candidateOf(peer: TailnetPeer, inferPort: number): HostCandidate {
  const { curAddr, dnsName, hostName, ipv4, ipv6, os, relay } = peer
  return {
    baseUrl: `http://${ipv4 ?? `[${ipv6}]`}:${inferPort}`,
    fallbackLabel: hostName,
    hostname: hostName,
    os,
    source: 'tailscale',
    inferPort,
    directP2p: curAddr !== undefined,
    ...(ipv4 && { tailnetIpv4: ipv4 }),
    ...(ipv6 && { tailnetIpv6: ipv6 }),
    ...(dnsName && { magicDnsName: dnsName }),
    ...(relay && { derpRelay: relay }),
  }
}

function manualCandidate({ baseUrl, label }: { label: string; baseUrl: string }, usualPort: number): HostCandidate[] {
  const url = URL.parse(baseUrl)
  if (!url) return []
  const { hostname, port, protocol } = url
  return [
    {
      baseUrl,
      hostname,
      fallbackLabel: label || hostname,
      os: 'linux',
      source: 'manual',
      directP2p: true,
      inferPort: Number(port) || (protocol === 'https:' ? 443 : usualPort),
      ...(isTailnetIpv4(hostname) && { tailnetIpv4: hostname }),
      ...(hostname.endsWith('.ts.net') && { magicDnsName: hostname }),
    },
  ]
}
