/** Every invite begins like this; base64url of its record follows. */
export const CLOUD_INVITE_PREFIX = 'vxt1_'

/** The single-use invite of a cloud GPU host. Keys and ids are lower-case hex. */
export interface CloudTunnelInvite {
  v: 1
  /** The origin of the relay. */
  r: string
  /** The tunnel session. */
  s: string
  /** The host's public key. */
  h: string
  /** The secret that claims the session, once. */
  k: string
  /** When it expires, in milliseconds since the epoch. */
  exp: number
  label?: string
  /** The host says that it keeps nothing. */
  zdr?: boolean
  /** How the host says that it can prove what it runs. */
  att?: 'none' | 'tdx' | 'sev_snp' | 'nvidia_cc'
  /** The host's post-quantum key, base64url. */
  pq?: string
  pqRequired?: boolean
}

/** Names below `.invalid` never resolve, so a tunnel's address leads nowhere but through the tunnel. */
const tunnelHostSuffix = '.vx-tunnel.invalid'

/** The address under which a tunnel session is asked. */
export function tunnelVirtualOrigin(sessionId: string): string {
  const id = sessionId.trim().toLowerCase()
  if (!/^[0-9a-f]{32}$/.test(id)) throw new Error('E2EE tunnel session ID must be 32 lowercase hex characters.')
  return `https://${id}${tunnelHostSuffix}`
}

export function isTunnelVirtualHost(hostname: string): boolean {
  const name = hostname.trim().toLowerCase().replace(/\.$/, '')
  return name.endsWith(tunnelHostSuffix) && /^[0-9a-f]{32}$/.test(name.slice(0, -tunnelHostSuffix.length))
}

/** Hides invites in a text that is shown or kept: whoever holds one can take the session. */
export function redactCloudTunnelInvites(text: string): string {
  return text.replace(/\bvxt1_[\w-]{12,}\b/g, '[REDACTED_CLOUD_INVITE]')
}
