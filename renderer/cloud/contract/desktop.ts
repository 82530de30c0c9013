/*
 * Holds the tables for hosts, grants, command runs and audit entries, and the public functions
 * through which a signed-in account works with them. A run starts with a registered host and a
 * grant for it; `enqueueExec` names both, the host finds the run with `pendingForHost`, takes it
 * with `claimExec` and reports with `completeExec`, while `watchExec` follows the row. No function
 * takes an `accountId`, because public functions act for the caller's account. The documents and
 * field sets are exported, and the internal functions for desktop control build on them, so a
 * change here alters both contracts.
 */
import { Schema } from 'effect'
import { SwarmSummary } from '#shared/contracts/swarm-summary.ts'
import {
  HostDrainState,
  HostExecStatus,
  HostRefusalCode,
  HostRight,
  HostUpdateStatus,
} from '../records/remote-hosts.ts'
import { docOf, group, mutation, query, refusal, table } from './define.ts'
import { flag, list, maybe, nullable, number, oneOf, orNull, record, storedFile, text, texts } from './fields.ts'

/** Computers of an account on which turns and commands can run, who may use them, and what was done there. */

const StobaNodeSummary = record({
  ...flag('enabled'),
  atLevel: oneOf('open hardened-os measured-bare-metal tee-gpu tee-cloud'),
  ...number('verifiedPeers rejectedGossipCount'),
  ...text('passiveRouteAlpn'),
  pooledProducts: list(
    Schema.Literals([
      'quorlix.cluster.inference.pooled.remote_whole_request',
      'quorlix.cluster.inference.pooled.replicated',
      'quorlix.cluster.inference.pooled.dense_split',
      'quorlix.cluster.inference.pooled.sparse_expert',
    ]),
  ),
  ...maybe(number('verifiedStobaXp buyerFundedUsdMicros')),
})

/** What a computer reports of itself each time. */
export const hostReport = maybe({
  ...text('daemonVersion workerVersion stagedVersion'),
  drainState: HostDrainState,
  ...number('diskFreeGb uptimeMs'),
  ...text('lastCrashSummary'),
  updateStatus: HostUpdateStatus,
  ...number('activeRuns maxRuns'),
  swarmSummary: record({ ...SwarmSummary.fields, ...maybe({ stoba: StobaNodeSummary }) }),
})

/**
 * The status of a stored run, where the way it ended is part of the status itself. `execOutcome`
 * uses `HostExecStatus` instead, so a new way of ending has to be known to both.
 */
const DesktopExecStatus = oneOf('pending claimed completed failed refused timeout')

/**
 * An index serves lookups from its first field onwards: `by_host_status` can pick one account, one
 * host and `pending`, and then read by `createdMs`. `by_hostId`, `by_grantId` and `by_execId` do
 * not begin with the account, so which account a row belongs to shows only in its `accountId`. In
 * `desktopAudit` the texts are all required, `refusalCode` included, so an entry about something
 * that was not refused must still supply one; only `exitCode` and `durationMs` can be null.
 */
const tables = {
  desktopHosts: table(
    {
      ...text('accountId hostId label hostname platform arch'),
      ...number('generation epoch'),
      ...texts('workspaceRoots capabilities'),
      ...number('lastSeenMs updatedMs'),
      ...hostReport,
    },
    { by_account_hostId: 'accountId hostId', by_account_seen: 'accountId lastSeenMs', by_hostId: 'hostId' },
  ),
  desktopGrants: table(
    {
      ...text('accountId hostId grantId'),
      ...number('epoch'),
      rights: list(HostRight),
      ...texts('workspaceRoots'),
      ...number('issuedMs expiresMs'),
      ...maybe(number('revokedMs')),
    },
    { by_account_host_epoch: 'accountId hostId epoch', by_grantId: 'grantId' },
  ),
  desktopExecs: table(
    {
      ...text('accountId hostId execId grantId'),
      ...number('epoch'),
      status: DesktopExecStatus,
      ...text('command cwd'),
      ...number('timeoutMs'),
      ...maybe({ ...text('claimedBy'), ...number('claimedMs') }),
      ...nullable({ ...number('exitCode'), ...text('signal') }),
      ...text('stdout'),
      ...maybe(storedFile('stdoutStorageId')),
      ...text('stderr'),
      ...flag('truncated'),
      ...maybe({ ...number('durationMs'), refusalCode: HostRefusalCode, ...text('error') }),
      ...number('createdMs'),
      ...maybe(number('completedMs')),
    },
    { by_host_status: 'accountId hostId status createdMs', by_execId: 'execId' },
  ),
  desktopAudit: table(
    {
      ...text('accountId hostId grantId execId action command cwd outcome refusalCode'),
      ...nullable(number('exitCode durationMs')),
      ...number('createdMs'),
    },
    { by_account_time: 'accountId createdMs', by_createdMs: 'createdMs' },
  ),
}
/**
 * Is the whole row, so whatever is added to `hostReport` is at once accepted from a host, stored,
 * and shown to callers.
 */
export const HostDoc = docOf(tables.desktopHosts)
/**
 * Expiry and revocation are separate: `expiresMs` is set on each grant, `revokedMs` only on some.
 * A reader who wants to know whether a grant holds must look at both.
 */
export const GrantDoc = docOf(tables.desktopGrants)
/**
 * `stdout` and `stderr` are required from the pending row on, although `execOutcome` lets a host
 * leave them out. Code that completes a run therefore has to keep or supply a text for each.
 */
export const ExecDoc = docOf(tables.desktopExecs)
/**
 * Includes `_id` and `_creationTime`, which code that writes an entry has to strip, since the
 * backend adds them.
 */
export const AuditDoc = docOf(tables.desktopAudit)
/**
 * `online` and `activeGrants` are not columns of the host row, so they have to be worked out for
 * each answer.
 */
export const HostListing = record({ host: HostDoc, ...flag('online'), activeGrants: list(GrantDoc) })

/** How a command ended. */
export const execOutcome = {
  status: HostExecStatus,
  ...maybe({
    ...nullable({ ...number('exitCode'), ...text('signal') }),
    ...text('stdout'),
    ...storedFile('stdoutStorageId'),
    ...text('stderr'),
    ...flag('truncated'),
    ...number('durationMs'),
    refusalCode: HostRefusalCode,
    ...text('error'),
  }),
}

/**
 * `mutation` joins this with the two errors about sign-in and puts it first in the union.
 * `twinsOf` relies on that place when it takes `members[0]`.
 */
const DesktopRefusalError = refusal('DesktopRefusalError', { code: HostRefusalCode, ...text('reason') })
/**
 * Has the same values as `DesktopRevokeOutcome` but no `ok` or `status`, because a refusal here
 * travels as an error.
 */
const RevokeHostResult = record({ ...text('hostId'), ...number('epoch revokedCount') })

/**
 * `group` makes the address from the two names, as in `desktop:claimExec`, so renaming a key
 * changes what callers must call. `enqueueExec` may come without `execId`, `epoch`, `cwd` and
 * `timeoutMs`, but the row requires them all, so they have to be filled in before it is stored.
 * `registerHost` must name its `workspaceRoots`; a heartbeat may omit them.
 */
export const desktop = group('desktop', {
  tables,
  functions: {
    registerHost: mutation(
      {
        ...text('hostId'),
        ...texts('workspaceRoots'),
        ...maybe({ ...text('label hostname platform arch'), ...number('generation'), ...texts('capabilities') }),
        ...hostReport,
      },
      HostDoc,
      DesktopRefusalError,
    ),
    heartbeatHost: mutation(
      { ...text('hostId'), ...maybe(texts('workspaceRoots capabilities')), ...hostReport },
      HostDoc,
      DesktopRefusalError,
    ),
    listHosts: query({}, list(HostListing)),
    issueGrant: mutation(
      {
        ...text('hostId'),
        ...maybe({ ...text('grantId'), rights: list(HostRight), ...texts('workspaceRoots'), ...number('ttlSeconds') }),
      },
      GrantDoc,
      DesktopRefusalError,
    ),
    revokeHost: mutation(
      { ...text('hostId'), ...maybe(text('grantId reason')) },
      RevokeHostResult,
      DesktopRefusalError,
    ),
    enqueueExec: mutation(
      {
        ...text('hostId grantId command'),
        ...maybe({ ...text('execId'), ...number('epoch'), ...text('cwd'), ...number('timeoutMs') }),
      },
      ExecDoc,
      DesktopRefusalError,
    ),
    pendingForHost: query({ ...text('hostId'), ...maybe(number('limit')) }, list(ExecDoc)),
    claimExec: mutation({ ...text('execId'), ...maybe(text('claimedBy')) }, ExecDoc, DesktopRefusalError),
    completeExec: mutation({ ...text('execId'), ...execOutcome }, ExecDoc, DesktopRefusalError),
    watchExec: query(text('execId'), orNull(ExecDoc)),
    listAudit: query(maybe(number('limit')), list(AuditDoc)),
  },
})
