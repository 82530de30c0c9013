import type { SwarmSummary } from '#shared/contracts/swarm-summary.ts'

/** A computer of the account, with what it last told of the model files that it fetches and shares. */
export interface MonitoredHost {
  readonly id: string
  readonly label: string
  readonly online: boolean
  /** 0 when it never was seen. */
  readonly lastSeenMs: number
  readonly swarmSummary: SwarmSummary
}

/** One of the account's computers; not each has told anything. */
export type AnyHost = Omit<MonitoredHost, 'swarmSummary'> & Partial<Pick<MonitoredHost, 'swarmSummary'>>

export const hasTold = (host: AnyHost): host is MonitoredHost => host.swarmSummary !== undefined

const SILENT_MS = 120_000

/** How old is what one sees of a computer. */
export function hostFreshnessLabel(
  host: MonitoredHost,
  now: number,
): { readonly text: string; readonly isStale: boolean } {
  const lastSign = Math.max(host.lastSeenMs, host.swarmSummary.updatedAtMs)
  const age = Math.max(0, now - lastSign)
  if (!host.online || lastSign === 0 || age > SILENT_MS) return { text: 'Host offline', isStale: true }
  const seconds = Math.floor(age / 1000)
  if (seconds <= 2) return { text: 'Updated just now', isStale: false }
  return { text: `Updated ${seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m`} ago`, isStale: false }
}

/** The one that the person has chosen, else one that is there. */
export const hostToShow = (hosts: readonly MonitoredHost[], chosenId: string | null): MonitoredHost | undefined =>
  hosts.find(({ id }) => id === chosenId) ?? hosts.find(({ online }) => online) ?? hosts[0]
