import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { promisify } from 'node:util'
import { listOf, numberOf, parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { isTailnetIpv4, isTailnetIpv6 } from './endpoint-class.ts'

/** A computer of the same owner that is online. */
export interface TailnetPeer {
  readonly hostName: string
  readonly dnsName?: string
  /** In lower case. */
  readonly os: string
  readonly ipv4?: string
  readonly ipv6?: string
  /** Its present address, when nothing stands between. */
  readonly curAddr?: string
  /** Else the relay that does. */
  readonly relay?: string
}

export interface TailscaleStatus {
  readonly isRunning: boolean
  readonly selfUserId?: number
  readonly selfIpv4?: string
  readonly peers: readonly TailnetPeer[]
  /** The addresses of this computer and of every other that is online, whoever owns it. */
  readonly online: readonly string[]
}

const usualPlaces = [
  '/Applications/Tailscale.app/Contents/MacOS/Tailscale',
  '/opt/homebrew/bin/tailscale',
  '/usr/local/bin/tailscale',
  '/usr/bin/tailscale',
]
/** So that the program neither opens a browser nor asks anything. */
const quietly = { TAILSCALE_BE_CLI: '1', SSH_CONNECTION: '1', BROWSER: '/usr/bin/true', TERM: 'dumb' }
const timeoutMs = 3000
const largestStatus = 4 * 1024 * 1024

/** What the tailnet's own program says, as JSON; null when there is none, or when it isn't running. */
export async function runTailscaleStatusJson(): Promise<string | null> {
  try {
    const { stdout } = await promisify(execFile)(usualPlaces.find(existsSync) ?? 'tailscale', ['status', '--json'], {
      timeout: timeoutMs,
      maxBuffer: largestStatus,
      env: { ...process.env, ...quietly },
    })
    return stdout.trim().startsWith('{') ? stdout : null
  } catch (error) {
    logNonFatalError('routing', error, 'tailscale-status')
    return null
  }
}

/** Computers without an owner, or of another one, are never trusted. `includeSelf` adds this one. */
export function parseTailscaleStatus(json: string, includeSelf = false): TailscaleStatus {
  const status = parseRecord(json)
  // When it is off, it goes on naming the computers that it knew.
  const isRunning = status !== undefined && (textOf(status.BackendState) ?? 'Running') === 'Running'
  const self = recordOf(status?.Self)
  const selfUserId = userOf(self?.UserID)
  const selfIpv4 = listOf(self?.TailscaleIPs, textOf).find(isTailnetIpv4)
  const owner = { isRunning, ...(selfUserId && { selfUserId }), ...(selfIpv4 && { selfIpv4 }) }
  if (!isRunning || !selfUserId) return { ...owner, peers: [], online: [] }
  const others = listOf(Object.values(recordOf(status.Peer) ?? {}), recordOf)
  return {
    ...owner,
    peers: listOf([...(includeSelf ? [self] : []), ...others], (peer) => readPeer(peer, selfUserId)),
    online: [self, ...others.filter(({ Online }) => Online === true)].flatMap((each) =>
      listOf(each?.TailscaleIPs, textOf),
    ),
  }
}

function userOf(id: unknown): number | undefined {
  const user = numberOf(id)
  return user && user > 0 ? Math.trunc(user) : undefined
}

function readPeer(value: unknown, owner: number): TailnetPeer | undefined {
  const peer = recordOf(value)
  if (!peer || userOf(peer.UserID) !== owner || peer.Online !== true) return
  // A tagged computer belongs to whoever may set the tag.
  if (listOf(peer.Tags, trimmedTextOf).length > 0) return
  const addresses = listOf(peer.TailscaleIPs, textOf)
  const [ipv4, ipv6] = [addresses.find(isTailnetIpv4), addresses.find(isTailnetIpv6)]
  if (!ipv4 && !ipv6) return
  const dnsName = trimmedTextOf(peer.DNSName)?.replace(/\.$/, '')
  const [curAddr, relay] = [trimmedTextOf(peer.CurAddr), trimmedTextOf(peer.Relay)]
  return {
    hostName: trimmedTextOf(peer.HostName) ?? (dnsName || ipv4 || ipv6 || 'tailnet-host'),
    ...(dnsName && { dnsName }),
    os: trimmedTextOf(peer.OS)?.toLowerCase() ?? 'unknown',
    ...(ipv4 && { ipv4 }),
    ...(ipv6 && { ipv6 }),
    ...(curAddr && { curAddr }),
    ...(relay && { relay }),
  }
}
