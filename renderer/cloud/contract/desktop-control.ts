/*
 * Queues two kinds of work for connected computers, control commands and exec operations, and
 * gives the signatures of the backend functions that enqueue, hand out, complete and look up that
 * work. One table row serves a piece of work for its whole life: the request fields and `status`
 * come first, the fields of the result stand inside `maybe` until it is completed. `docOf` turns
 * the tables into documents, `outcome` wraps these into answers, and the functions return them.
 * All the functions are internal, so nothing takes the account from a session, and `accountId` is
 * an argument of each.
 */
import { Schema } from 'effect'
import {
  HostAdminAction,
  HostAdminStatus,
  HostDrainState,
  HostExecOpKind,
  HostRefusalCode,
  HostRight,
  HostUpdateStatus,
} from '../records/remote-hosts.ts'
import { docOf, internalMutation, internalQuery, table } from './define.ts'
import { AuditDoc, ExecDoc, execOutcome, GrantDoc, HostDoc, HostListing, hostReport } from './desktop.ts'
import { flag, list, maybe, nullable, number, oneOf, orNull, record, text, texts, without } from './fields.ts'

/**
 * How the cloud takes care of connected computers and runs commands there that last: it queues what they shall do, and
 * they fetch it. Refusals are answers here, with `ok` false.
 */

export const controlTables = {
  desktopControlCommands: table(
    {
      ...text('accountId hostId commandId actor'),
      action: HostAdminAction,
      ...text('reason'),
      ...maybe({
        ...text('manifestJson'),
        ...flag('manifestIsString'),
        ...text('manifestUrl'),
        ...number('maxBytes drainTimeoutMs'),
      }),
      status: HostAdminStatus,
      ...number('requestedAt'),
      ...maybe({
        ...number('dispatchedAt completedAt'),
        ...flag('ok'),
        ...text('outcome daemonVersion stagedVersion'),
        drainState: HostDrainState,
        updateStatus: HostUpdateStatus,
        ...text('lastCrashSummary logs error'),
        ...number('auditTs'),
      }),
    },
    {
      by_commandId: 'commandId',
      by_host_status: 'accountId hostId status requestedAt',
      by_host_requestedAt: 'accountId hostId requestedAt',
    },
  ),
  desktopExecOps: table(
    {
      ...text('accountId hostId requestId'),
      op: HostExecOpKind,
      ...text('grantId'),
      ...number('epoch'),
      status: oneOf('pending claimed completed'),
      ...maybe({
        ...text('command cwd'),
        ...number('timeoutMs'),
        ...text('handle'),
        ...number('cursor stderrCursor maxBytes'),
      }),
      ...number('createdMs'),
      ...maybe({
        ...number('claimedMs completedMs'),
        ...flag('resultOk'),
        ...text('resultHandle resultStatus'),
        ...flag('resultRunning'),
        ...nullable(number('resultExitCode')),
        ...text('resultStdout resultStderr'),
        ...number('resultCursor resultStderrCursor resultLogHead resultStderrHead'),
        ...flag('resultHasMore resultEof resultReset'),
        ...number('resultPid resultStartedAtMs resultEndedAtMs resultDurationMs'),
        ...nullable(text('resultRefusalCode resultError')),
      }),
    },
    { by_requestId: 'requestId', by_host_status: 'accountId hostId status createdMs' },
  ),
}
/**
 * Derived from the table, so a field added there also reaches the answers that carry a command:
 * enqueueing, completing, heartbeat, claim and audit list.
 */
const Control = docOf(controlTables.desktopControlCommands)
/**
 * The fields of the result have a `result` prefix because the request uses some of the same names:
 * `cursor` is where reading was asked to begin, `resultCursor` is what came back.
 * `completeDesktopExecOpInternal` takes them without the prefix, so its `status` belongs in
 * `resultStatus` and not in the row's own `status`, which knows only pending, claimed and
 * completed.
 */
const ExecOp = docOf(controlTables.desktopExecOps)

/** `status` is that of HTTP. */
const outcome = <const Fields extends Schema.Struct.Fields>(fields: Fields) =>
  record({ ...flag('ok'), ...maybe({ code: HostRefusalCode }), ...number('status'), ...text('message'), ...fields })
/**
 * Serves enqueueing as well as completing. The `command` key is there on a refusal too, but then
 * it can be null, as in `ok` false, `status` 404, `command` null.
 */
const DesktopControlOutcome = outcome({ command: orNull(Control) })
/**
 * Only enqueueing answers with this. Completing an operation gives a bare boolean, and looking one
 * up gives the row or null, both without the envelope.
 */
const DesktopExecOpOutcome = outcome({ execOp: orNull(ExecOp) })
/**
 * A heartbeat can bring back a control command together with the host row. `epoch` is outside
 * `orNull`, so a number has to be sent even when `host` and `control` are null.
 */
const DesktopHeartbeatOutcome = outcome({ ...number('epoch'), host: orNull(HostDoc), control: orNull(Control) })
/**
 * The grant is null when none was issued; `code` and `message` then carry the reason.
 */
const DesktopGrantOutcome = outcome({ grant: orNull(GrantDoc) })
/**
 * Has no part that can be null: a refusal also has to fill in `hostId`, `epoch` and
 * `revokedCount`.
 */
const DesktopRevokeOutcome = outcome({ ...text('hostId'), ...number('epoch revokedCount') })
/**
 * One claim can answer from three tables: `request` is a row of `desktopExecs`, `execOp` and
 * `control` are rows of the two tables above. `request` has to be present, if only as null, while
 * the other two may be null or left out, so a reader must treat both forms as nothing to do.
 */
const DesktopClaimOutcome = outcome({
  request: orNull(ExecDoc),
  ...maybe(nullable({ execOp: ExecOp, control: Control })),
  ...number('epoch'),
})
/**
 * The entries are the command rows themselves, not `AuditDoc` records, so they show commands that
 * are still waiting as well. A refusal still needs a list, which can be empty.
 */
const DesktopControlAuditOutcome = outcome({ entries: list(Control) })

/**
 * Is spread into the arguments, so callers pass `accountId` and `hostId` side by side and not as a
 * nested `host`.
 */
const host = text('accountId hostId')
/**
 * Hosts and audit entries come in one answer. It has no `ok`, so unlike the outcomes above it
 * cannot express a refusal.
 */
const DesktopHostList = record({ hosts: list(HostListing), audit: list(AuditDoc) })

/**
 * Work passes from an enqueue function through `claimNextDesktopExecInternal` to the matching
 * complete function, tied together by `requestId`, `commandId` or `execId`. Enqueueing an
 * operation may leave out `epoch`, yet the row requires it, so it has to be settled before
 * storing. Grants last `ttlMs` here but `ttlSeconds` in the public `issueGrant`: an hour is
 * 3600000 here and 3600 there. In `recordDesktopAuditInternal` the order of the spreads matters:
 * the later `maybe` replaces the required `createdMs` with an optional one, and reversing them
 * would make it required again.
 */
export const controlFunctions = {
  registerDesktopHostInternal: internalMutation(
    {
      ...host,
      ...text('label hostname platform arch'),
      ...number('generation'),
      ...texts('workspaceRoots capabilities'),
      ...hostReport,
    },
    HostListing,
  ),
  heartbeatDesktopHostInternal: internalMutation(
    {
      ...host,
      ...maybe({
        ...text('label hostname platform arch'),
        ...number('generation'),
        ...texts('workspaceRoots capabilities'),
      }),
      ...hostReport,
    },
    DesktopHeartbeatOutcome,
  ),
  issueDesktopGrantInternal: internalMutation(
    { ...host, ...text('grantId'), rights: list(HostRight), ...maybe(texts('workspaceRoots')), ...number('ttlMs') },
    DesktopGrantOutcome,
  ),
  revokeDesktopHostInternal: internalMutation({ ...host, ...maybe(text('grantId reason')) }, DesktopRevokeOutcome),
  listDesktopHostsInternal: internalQuery(text('accountId'), DesktopHostList),
  claimNextDesktopExecInternal: internalMutation({ ...host, ...maybe(flag('draining')) }, DesktopClaimOutcome),
  enqueueDesktopExecOpInternal: internalMutation(
    {
      ...host,
      ...text('requestId'),
      op: HostExecOpKind,
      ...text('grantId'),
      ...maybe({
        ...number('epoch'),
        ...text('command cwd'),
        ...number('timeoutMs'),
        ...text('handle'),
        ...number('cursor stderrCursor maxBytes'),
      }),
    },
    DesktopExecOpOutcome,
  ),
  completeDesktopExecOpInternal: internalMutation(
    {
      ...host,
      ...text('requestId'),
      ...flag('ok'),
      ...maybe(text('handle')),
      ...text('status'),
      ...maybe({
        ...flag('running'),
        ...nullable(number('exitCode')),
        ...text('stdout stderr'),
        ...number('cursor stderrCursor logHead stderrHead'),
        ...flag('hasMore eof reset'),
        ...number('pid startedAtMs endedAtMs durationMs'),
        ...nullable(text('refusalCode error')),
      }),
    },
    Schema.Boolean,
  ),
  getDesktopExecOpInternal: internalQuery(text('accountId requestId'), orNull(ExecOp)),
  enqueueDesktopControlInternal: internalMutation(
    {
      ...host,
      ...text('commandId actor'),
      action: HostAdminAction,
      ...text('reason'),
      ...maybe({
        ...text('manifestJson'),
        ...flag('manifestIsString'),
        ...text('manifestUrl'),
        ...number('maxBytes drainTimeoutMs'),
      }),
    },
    DesktopControlOutcome,
  ),
  completeDesktopControlInternal: internalMutation(
    {
      ...host,
      ...text('commandId'),
      ...flag('ok'),
      ...maybe({
        action: HostAdminAction,
        ...text('outcome daemonVersion stagedVersion'),
        drainState: HostDrainState,
        updateStatus: HostUpdateStatus,
        ...text('lastCrashSummary logs error'),
        ...number('auditTs'),
      }),
    },
    DesktopControlOutcome,
  ),
  getDesktopControlInternal: internalQuery(text('accountId commandId'), orNull(Control)),
  listDesktopControlAuditInternal: internalQuery({ ...host, ...maybe(number('limit')) }, DesktopControlAuditOutcome),
  completeDesktopExecInternal: internalMutation(
    { ...host, ...text('execId'), ...without(execOutcome, 'stdoutStorageId') },
    Schema.Boolean,
  ),
  enqueueDesktopExecInternal: internalMutation(
    { ...host, ...text('grantId execId'), ...maybe(number('epoch')), ...text('command cwd'), ...number('timeoutMs') },
    outcome({ exec: orNull(ExecDoc) }),
  ),
  getDesktopExecInternal: internalQuery(text('accountId execId'), orNull(ExecDoc)),
  timeoutDesktopExecInternal: internalMutation(text('accountId execId error'), Schema.Boolean),
  recordDesktopAuditInternal: internalMutation(
    { ...without(AuditDoc.fields, '_id _creationTime'), ...maybe(number('createdMs')) },
    Schema.Null,
  ),
}
