/*
 * Gives the computers of an account together with what was last run on them. In a plain browser
 * one request brings both parts. Over the live connection two separate reads, `hosts` and `audit`,
 * are joined, and the mappers turn the backend's rows into the same record shapes that the request
 * gives. When the connection gives up, the list falls back to the request and the audit to null,
 * which leaves the list's own audit in place.
 */
import { Effect, Schema, Stream } from 'effect'
import { query } from '#platform/page/index.ts'
import { type AuditDoc, desktop, type HostListing } from '../../contract/desktop.ts'
import { type HostExecAudit, RemoteHostList, type RemoteHostRecord } from '../../records/remote-hosts.ts'
import { askFor } from '../ask-for.ts'
import { failedAs, WorkspaceQueryError } from './cloud-query.ts'
import { liveRead } from './live-read.ts'

const MOST_AUDITED = 50
const noHosts: RemoteHostList = { hosts: [], audit: [] }

const ask = Effect.mapError(askFor(RemoteHostList, 'GET', '/api/desktop/hosts'), failedAs(WorkspaceQueryError))

/** The computers of the account, and what was done on them last. */
export const DesktopHostsQuery = query<{ readonly refresh: number }, RemoteHostList, WorkspaceQueryError>(
  'vantrel/DesktopHostsQuery',
).hosts({
  layerBrowser: () => ask,
  // `zipLatestWith` needs a value from both sides, so the null that opens `audit` lets the list
  // show without waiting for rows. An empty array of rows still counts as told and replaces the
  // list's audit.
  layerConvex: () => Stream.zipLatestWith(hosts, audit, (list, rows) => (rows ? { ...list, audit: rows } : list)),
  layerNoop: () => Effect.succeed(noHosts),
})

const hosts = liveRead({
  query: desktop.functions.listHosts,
  args: {},
  show: (told): RemoteHostList => ({ hosts: told.map(toHost), audit: [] }),
  ask,
  copy: {
    kind: 'desktopHosts',
    id: 'page',
    // A stored copy that doesn't fit the schema counts as none, and the first value then comes
    // from the cloud.
    read: (stored) => (Schema.is(RemoteHostList)(stored) ? stored : undefined),
  },
})

/** Null until the backend tells it: the cloud's own answer has both. */
const audit = Stream.concat(
  Stream.succeed(null),
  liveRead({
    query: desktop.functions.listAudit,
    args: { limit: MOST_AUDITED },
    show: (rows): readonly HostExecAudit[] | null => rows.map(toAudit),
    ask: Effect.succeed(null),
  }),
)

function toHost({ host, online, activeGrants }: typeof HostListing.Type): RemoteHostRecord {
  const { accountId, label, hostname, platform, arch, generation, epoch, workspaceRoots, capabilities } = host
  return {
    id: host.hostId,
    accountId,
    label,
    hostname,
    platform,
    arch,
    generation,
    epoch,
    workspaceRoots,
    capabilities,
    online,
    lastSeenMs: host.lastSeenMs,
    updatedAtMs: host.updatedMs,
    activeGrants: activeGrants.map(({ grantId, issuedMs, expiresMs, revokedMs = null, ...grant }) => ({
      id: grantId,
      accountId: grant.accountId,
      hostId: grant.hostId,
      rights: grant.rights,
      epoch: grant.epoch,
      workspaceRoots: grant.workspaceRoots,
      issuedAtMs: issuedMs,
      expiresAtMs: expiresMs,
      revokedAtMs: revokedMs,
    })),
    ...(host.swarmSummary && { swarmSummary: host.swarmSummary }),
  }
}

/** Rows have no number of their own. */
function toAudit(row: typeof AuditDoc.Type, at: number): HostExecAudit {
  // The id is the row's place plus one, so the first row gets 1, and a row's id changes when its
  // place does.
  const { accountId, hostId, grantId, action, command, cwd, outcome, refusalCode, exitCode, durationMs } = row
  return {
    id: at + 1,
    accountId,
    hostId,
    grantId,
    requestId: row.execId,
    action,
    command,
    cwd,
    outcome,
    refusalCode,
    exitCode,
    durationMs,
    createdAtMs: row.createdMs,
  }
}
