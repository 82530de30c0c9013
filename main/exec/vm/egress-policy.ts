import { BlockList, isIP } from 'node:net'

/** Where a virtual machine may connect to. The empty policy lets it reach the internet and nothing else. */
export interface CoworkEgressPolicy {
  /** `example.org`, `*.example.org` with the name itself, or `*`. When there are some, nothing else is allowed. */
  readonly allowedDomains?: readonly string[]
  readonly deniedDomains?: readonly string[]
  /** This computer and those around it. */
  readonly allowPrivateNetwork?: boolean
}

/** Where cloud machines get their own credentials from: refused whatever the policy says. */
const metadataNames = ['metadata.google.internal', 'instance-data']

const ranges: readonly (readonly [label: string, list: BlockList])[] = [
  ['link_local_or_cloud_metadata_ipv4', listOf('169.254.0.0/16')],
  ['loopback_ipv4', listOf('127.0.0.0/8', '0.0.0.0/8')],
  ['rfc1918_private_ipv4', listOf('10.0.0.0/8', '172.16.0.0/12', '192.168.0.0/16')],
  ['cgnat_tailscale_ipv4', listOf('100.64.0.0/10')],
  ['loopback_ipv6', listOf('::/127')],
  ['link_local_or_ula_ipv6', listOf('fe80::/10', 'fc00::/7')],
]

/** Why a host, or the address that its name led to, may not be reached; undefined when it may. */
export function blockedPlace(host: string, { allowPrivateNetwork }: CoworkEgressPolicy): string | undefined {
  const label = placeOf(plain(host))
  return label && (label.includes('metadata') || !allowPrivateNetwork) ? label : undefined
}

/** The reason why a host is refused; undefined when it isn't. */
export function refuseHost(host: string, policy: CoworkEgressPolicy): string | undefined {
  const name = plain(host)
  if (!name) return 'empty_host'
  const blocked = blockedPlace(name, policy)
  if (blocked) return `blocked_${blocked}`
  const denied = policy.deniedDomains?.find((pattern) => matches(name, pattern))
  if (denied !== undefined) return `matched_denylist:${denied}`
  const allowed = policy.allowedDomains?.filter((pattern) => pattern.trim()) ?? []
  return allowed.length === 0 || allowed.some((pattern) => matches(name, pattern)) ? undefined : 'not_in_allowlist'
}

function placeOf(name: string): string | undefined {
  if (name === 'localhost' || /\.(localhost|local)$/.test(name)) return 'loopback_or_mdns_hostname'
  if (metadataNames.includes(name)) return 'cloud_metadata_hostname'
  const version = isIP(name)
  // The lists also find an IPv4 address that is written as an IPv6 one.
  return version ? ranges.find(([, list]) => list.check(name, version === 4 ? 'ipv4' : 'ipv6'))?.[0] : undefined
}

function matches(name: string, pattern: string): boolean {
  const domain = plain(pattern)
  if (!domain.startsWith('*.')) return domain === '*' || domain === name
  return name === domain.slice(2) || name.endsWith(domain.slice(1))
}

const plain = (host: string) =>
  host
    .trim()
    .toLowerCase()
    .replace(/^\[|\]$/g, '')
    .replace(/\.$/, '')

function listOf(...subnets: readonly string[]): BlockList {
  const list = new BlockList()
  for (const subnet of subnets) {
    const [address = '', bits] = subnet.split('/')
    list.addSubnet(address, Number(bits), address.includes(':') ? 'ipv6' : 'ipv4')
  }
  return list
}
