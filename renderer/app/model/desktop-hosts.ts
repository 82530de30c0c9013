import { normalizeSwarmSeedingSnapshot, type SwarmSummary } from '#shared/contracts/swarm-summary.ts'
import { listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'

/** A machine of the account on which chats can run. */
export interface DesktopHost {
  id: string
  label: string
  hostname: string
  platform: string
  arch: string
  online: boolean
  /** 0 when it never was seen. */
  lastSeenMs: number
  /** Folders that it offers. */
  workspaceRoots: readonly string[]
  capabilities: readonly string[]
  /** Who may use it now, and when the first of them no longer may. */
  activeGrantsCount: number
  nearestGrantExpiresAtMs?: number
  /** It takes no new runs. */
  drainState?: string
  activeRuns?: number
  /** How it is reached. */
  transportPath?: string
  directUdpRttMs?: number
  kexMode?: string
  /** What it last told of the model files that it fetches and shares. */
  swarmSummary?: SwarmSummary
}

/**
 * Reads a host from whatever the cloud sent: the host itself, or a record that holds it beside what is known of it at
 * the moment. Null when it has no id.
 */
export function normalizeDesktopHostRecord(value: unknown): DesktopHost | null {
  const live = recordOf(value) ?? {}
  const host = recordOf(live.host) ?? live
  const id = (textOf(host.id) || textOf(host.hostId) || textOf(host.host_pubkey) || '').trim()
  if (!id) return null

  const hostname = textOf(host.hostname)?.trim() ?? ''
  const grantEnds = listOf(live.activeGrants, (grant) =>
    positiveOf(recordOf(grant)?.expiresMs ?? recordOf(grant)?.expiresAtMs),
  )
  const current = {
    nearestGrantExpiresAtMs: grantEnds.length > 0 ? Math.min(...grantEnds) : undefined,
    drainState: trimmedTextOf(live.drainState) ?? trimmedTextOf(host.drainState),
    activeRuns: amountOf(live.activeRuns),
    transportPath: trimmedTextOf(live.transportPath) ?? trimmedTextOf(host.transportPath),
    directUdpRttMs: amountOf(live.directUdpRttMs),
    kexMode: trimmedTextOf(live.kexMode) ?? trimmedTextOf(host.kexMode),
    swarmSummary: normalizeSwarmSeedingSnapshot(live.swarmSummary ?? host.swarmSummary) ?? undefined,
  }
  return {
    id,
    label: (textOf(host.label) || textOf(host.display_name) || hostname || id.slice(0, 12)).trim(),
    hostname,
    platform: textOf(host.platform) ?? '',
    arch: textOf(host.arch) ?? '',
    online: live.online === true,
    lastSeenMs: numberOf(host.lastSeenMs) || numberOf(host.last_seen_ms) || 0,
    workspaceRoots: listOf(host.workspaceRoots, filledTextOf),
    capabilities: listOf(host.capabilities, filledTextOf),
    activeGrantsCount: Array.isArray(live.activeGrants)
      ? live.activeGrants.length
      : (numberOf(host.activeGrantsCount) ?? 0),
    ...Object.fromEntries(Object.entries(current).filter(([, known]) => known !== undefined)),
  }
}

const amountOf = (value: unknown) => {
  const amount = numberOf(value)
  return amount !== undefined && amount >= 0 ? amount : undefined
}
const positiveOf = (value: unknown) => amountOf(value) || undefined

/** As it was sent, unless it is blank: a folder's name may end in a blank. */
const filledTextOf = (value: unknown) => (trimmedTextOf(value) ? textOf(value) : undefined)
