import { createHash } from 'node:crypto'
import { sanitizeSwarmDisplayName } from '#shared/contracts/swarm-summary.ts'

export interface Computer {
  readonly hostname: string
  readonly platform: string
  readonly arch: string
  /** Of its graphics card. */
  readonly deviceName?: string
}

const longest = { hostname: 64, deviceName: 36, label: 80 }

/** What a computer is called in the account's list. Its id is the same after each start, and tells nobody its name. */
export function buildDesktopHostIdentity({ arch, deviceName = '', hostname: given, platform }: Computer) {
  const plain = given.trim().replace(/\.local$/i, '')
  const hostname = sanitizeSwarmDisplayName(plain, 'desktop').slice(0, longest.hostname)
  const device = sanitizeSwarmDisplayName(deviceName, '').slice(0, longest.deviceName)
  const mark = `vx-desktop-host:v1:${hostname.toLowerCase()}:${platform}:${arch}`
  return {
    hostId: `host-${createHash('sha256').update(mark).digest('hex').slice(0, 24)}`,
    label: (device ? `${hostname} (${device})` : hostname).slice(0, longest.label),
    hostname,
    platform,
    arch,
  }
}
