import type { RemoteInferHost } from './hosts.ts'

/** A person may write `tailnet:lab`, `LAB`, the host's id or its address. */
export const withoutScheme = (target: string): string =>
  target
    .trim()
    .replace(/^tailnet:/i, '')
    .trim()
    .toLowerCase()

/** `auto` is the quickest host that can answer now; any other target names one. */
export function findHostByTarget(target: string, hosts: readonly RemoteInferHost[]): RemoteInferHost | null {
  if (target === 'auto') return quickest(hosts)
  const name = withoutScheme(target)
  const address = target.trim().toLowerCase()
  const isMeant = ({ baseUrl, hostId, hostLabel, tailnetIpv4 }: RemoteInferHost) =>
    [hostId, hostLabel, tailnetIpv4].some((known) => known?.toLowerCase() === name) || baseUrl.toLowerCase() === address
  return hosts.find(isMeant) ?? null
}

const unknownRttMs = 50

/** Of equal ones the first. */
function quickest(hosts: readonly RemoteInferHost[]): RemoteInferHost | null {
  const speed = ({ measuredTokPerSec = 0, rttMs = unknownRttMs }: RemoteInferHost) => measuredTokPerSec * 10 - rttMs
  const able = hosts.filter(({ online, state }) => online && (state === 'ready' || state === 'busy'))
  return able.toSorted((a, b) => speed(b) - speed(a))[0] ?? null
}
