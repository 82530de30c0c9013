/** What people type or paste into the join box: the address of a server nearby, an invite link, or only its code. */
export type ParsedJoinInput =
  | {
      readonly kind: 'lan-url'
      /** "http://192.168.1.5:8080" */
      readonly origin: string
      /** Of a socket's address. */
      readonly wsUrl?: string
      readonly worldId?: string
      readonly inviteCode?: string
    }
  | { readonly kind: 'invite-code'; readonly code: string }

const port = String.raw`(?::\d+)?(?:/.*)?$`
const bareAddresses = [
  new RegExp(String.raw`^\d{1,3}(?:\.\d{1,3}){3}${port}`),
  new RegExp(`^localhost${port}`, 'i'),
  new RegExp(String.raw`^[a-z0-9-]+\.local${port}`, 'i'),
]
const invitePath = /\/j\/([\w-]+)/

export function parseJoinInput(typed: string): ParsedJoinInput | null {
  const text = typed.trim()
  const isBare = bareAddresses.some((address) => address.test(text))
  if (isBare || /^(?:https?|wss?):\/\//i.test(text)) return parseAddress(isBare ? `http://${text}` : text, isBare)
  const code = invitePath.exec(text)?.[1] ?? /^[\w-]{3,24}$/.exec(text)?.[0]
  return code ? { kind: 'invite-code', code } : null
}

function parseAddress(address: string, isBare: boolean): ParsedJoinInput | null {
  if (!URL.canParse(address)) return null
  const { protocol, host, hostname, pathname } = new URL(address)
  const origin = `${/^(?:https|wss):$/.test(protocol) ? 'https' : 'http'}://${host}`
  const worldId = protocol.startsWith('ws') ? decodedPart(/^\/ws\/([^/]+)$/.exec(pathname)?.[1]) : undefined
  if (worldId) return { kind: 'lan-url', origin, wsUrl: address, worldId }

  const [path, code = ''] = invitePath.exec(pathname) ?? []
  if (path !== pathname) return { kind: 'lan-url', origin }
  // An invite link of a host that everybody can reach belongs to the cloud's game server.
  const isNearby = isBare || isLocalNetworkHost(hostname)
  return isNearby ? { kind: 'lan-url', origin, inviteCode: code } : { kind: 'invite-code', code }
}

export function isLocalNetworkHost(name: string): boolean {
  const host = name.trim().toLowerCase().replace(/^\[/, '').replace(/\]$/, '')
  if (host === 'localhost' || host === '::1' || host.endsWith('.local')) return true
  const groups = /^\d+(?:\.\d+){3}$/.test(host) ? host.split('.').map(Number) : []
  const [first = -1, second = -1] = groups.every((group) => group <= 255) ? groups : []
  return (
    first === 127 ||
    first === 10 ||
    (first === 192 && second === 168) ||
    (first === 169 && second === 254) ||
    (first === 172 && second >= 16 && second <= 31)
  )
}

/** A part of an address as plain text; nothing when it is damaged. */
export function decodedPart(part: string | undefined): string | undefined {
  try {
    return part && decodeURIComponent(part)
  } catch {
    return undefined
  }
}
