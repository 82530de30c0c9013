import { isTunnelVirtualHost } from '#shared/net/cloud-invite.ts'
import { isAllowedRelayHostname, isTailnetHttpsHostname } from './relay-host.ts'

/** The kinds of places that prompts may go to. */
export type EndpointClass =
  /** This computer. */
  | 'loopback'
  /** A computer of the person's own tailnet, by address or by name. */
  | 'tailnet_direct'
  | 'tailnet_https'
  /** The far end of an encrypted tunnel. */
  | 'e2ee_tunnel'
  /** A host on the internet whose key is known. */
  | 'direct_https_pinned'
  | 'deny'

export interface EndpointPermissions {
  readonly allowE2eeTunnel?: boolean
  readonly allowPinnedHttps?: boolean
}

export function classifyInferenceEndpoint(address: string, permissions: EndpointPermissions = {}): EndpointClass {
  const url = URL.parse(address.trim())
  if (!url || url.username || url.password) return 'deny'
  const host = url.hostname.toLowerCase()
  if (url.protocol === 'http:') {
    if (host === '127.0.0.1' || host === 'localhost') return 'loopback'
    return isTailnetIpv4(host) || isTailnetIpv6(host) ? 'tailnet_direct' : 'deny'
  }
  if (url.protocol !== 'https:') return 'deny'
  if (isTailnetHttpsHostname(host)) return 'tailnet_https'
  if (permissions.allowE2eeTunnel && isTunnelVirtualHost(host)) return 'e2ee_tunnel'
  return permissions.allowPinnedHttps && isAllowedRelayHostname(host) ? 'direct_https_pinned' : 'deny'
}

/** 100.64.0.0/10 */
export function isTailnetIpv4(address: string): boolean {
  const parts = address.trim().split('.')
  const [first, second = ''] = parts
  return (
    parts.length === 4 &&
    parts.every((part) => /^(0|[1-9]\d{0,2})$/.test(part) && Number(part) <= 255) &&
    first === '100' &&
    Number(second) >= 64 &&
    Number(second) <= 127
  )
}

/** fd7a:115c:a1e0::/48 */
export function isTailnetIpv6(address: string): boolean {
  return /^fd7a:115c:a1e0:[0-9a-f:]*$/i.test(address.trim().replace(/^\[|\]$/g, ''))
}
