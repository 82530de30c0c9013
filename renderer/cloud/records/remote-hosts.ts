import { Schema, Struct } from 'effect'
import { SwarmSummary } from '#shared/contracts/swarm-summary.ts'
import { flag, maybeFlag, maybeNumber, maybeText, maybeTexts, number, text, texts } from '#shared/json/schemas.ts'

/**
 * Computers of an account that others of its devices, and the cloud, may use. A grant says who may do what on one, in
 * which folders and how long; a new `epoch` of the computer ends all grants before it.
 */

export const HostRight = Schema.Literals(['observe', 'consult_read', 'operate', 'terminal', 'infer'])
export type HostRight = typeof HostRight.Type

export const HostRefusalCode = Schema.Literals([
  'forbidden',
  'revoked',
  'expired',
  'stale_epoch',
  'missing_right',
  'outside_workspace',
  'chats_read_disabled',
  'offline',
  'timeout',
  'malformed',
  'not_found',
  'draining',
])
export type HostRefusalCode = typeof HostRefusalCode.Type

/** While it drains, a computer ends what it runs and takes nothing new. */
export const HostDrainState = Schema.Literals(['active', 'draining', 'drained'])
export type HostDrainState = typeof HostDrainState.Type

export const HostUpdateStatus = Schema.Literals(['idle', 'staged', 'draining', 'pending_health', 'rolled_back'])
export type HostUpdateStatus = typeof HostUpdateStatus.Type

export const HostGrant = Schema.Struct({
  id: text,
  accountId: text,
  hostId: text,
  rights: Schema.Array(HostRight),
  workspaceRoots: texts,
  epoch: number,
  issuedAtMs: number,
  expiresAtMs: number,
  revokedAtMs: Schema.NullOr(number),
})
export interface HostGrant extends Schema.Schema.Type<typeof HostGrant> {}

/** How it is reached in the person's own private network. */
export const HostTailnetInfo = Schema.Struct({
  ipv4: maybeText,
  ipv6: maybeText,
  magicDnsName: maybeText,
  rpcPort: number,
  inferPort: maybeNumber,
  httpsServeUrl: maybeText,
})
export interface HostTailnetInfo extends Schema.Schema.Type<typeof HostTailnetInfo> {}

export const HostInferenceModel = Schema.Struct({
  id: text,
  variantId: maybeText,
  displayName: text,
  quantization: maybeText,
  contextTokens: number,
  /** It can draft several tokens at once. */
  mtpReady: flag,
  visionReady: flag,
  measuredTokPerSec: maybeNumber,
})
export interface HostInferenceModel extends Schema.Schema.Type<typeof HostInferenceModel> {}

/** The model server of the computer. */
export const HostInferenceState = Schema.Struct({
  enabled: flag,
  state: Schema.Literals(['stopped', 'starting', 'ready', 'busy', 'idle_unloaded', 'draining', 'error']),
  backend: Schema.Literals(['metal', 'cuda', 'none']),
  gpuName: maybeText,
  vramTotalGb: maybeNumber,
  vramFreeGb: maybeNumber,
  activeModelId: maybeText,
  queueDepth: number,
  models: Schema.Array(HostInferenceModel),
  updatedAtMs: number,
})
export interface HostInferenceState extends Schema.Schema.Type<typeof HostInferenceState> {}

/** What a computer says of itself now and then. */
const hostStatus = {
  daemonVersion: maybeText,
  workerVersion: maybeText,
  /** The version that it changes to when it is next idle. */
  stagedVersion: maybeText,
  drainState: Schema.optional(HostDrainState),
  diskFreeGb: maybeNumber,
  uptimeMs: maybeNumber,
  lastCrashSummary: maybeText,
  updateStatus: Schema.optional(HostUpdateStatus),
  activeRuns: maybeNumber,
  maxRuns: maybeNumber,
  swarmSummary: Schema.optional(SwarmSummary),
  tailnet: Schema.optional(HostTailnetInfo),
  inference: Schema.optional(HostInferenceState),
}

export const RemoteHostRecord = Schema.Struct({
  id: text,
  accountId: text,
  label: text,
  hostname: text,
  platform: text,
  arch: text,
  generation: number,
  epoch: number,
  workspaceRoots: texts,
  capabilities: texts,
  online: flag,
  lastSeenMs: number,
  updatedAtMs: number,
  activeGrants: Schema.Array(HostGrant),
  ...hostStatus,
})
export interface RemoteHostRecord extends Schema.Schema.Type<typeof RemoteHostRecord> {}

export const HostRegistration = Schema.Struct({
  hostId: text,
  workspaceRoots: texts,
  label: maybeText,
  hostname: maybeText,
  platform: maybeText,
  arch: maybeText,
  generation: maybeNumber,
  capabilities: maybeTexts,
  ...hostStatus,
})
export interface HostRegistration extends Schema.Schema.Type<typeof HostRegistration> {}

/** A line in the account's book of what was done on its computers. */
export const HostExecAudit = Schema.Struct({
  id: number,
  accountId: text,
  hostId: text,
  grantId: text,
  requestId: text,
  action: text,
  command: text,
  cwd: text,
  outcome: text,
  refusalCode: text,
  exitCode: Schema.NullOr(number),
  durationMs: Schema.NullOr(number),
  createdAtMs: number,
})
export interface HostExecAudit extends Schema.Schema.Type<typeof HostExecAudit> {}

/** The cloud's answer when it is asked for the computers of the account. */
export const RemoteHostList = Schema.Struct({
  hosts: Schema.Array(RemoteHostRecord),
  audit: Schema.Array(HostExecAudit),
})
export interface RemoteHostList extends Schema.Schema.Type<typeof RemoteHostList> {}

/** Lets a computer join the account: the person runs `command` there. */
export const HostPairingToken = Schema.Struct({ token: text, origin: text, expiresAtMs: number, command: text })
export interface HostPairingToken extends Schema.Schema.Type<typeof HostPairingToken> {}

export interface HostGrantRequest {
  readonly rights?: readonly HostRight[]
  readonly workspaceRoots?: readonly string[]
  readonly ttlSeconds?: number
}

/** Ends one grant, or all of the computer. */
export interface HostRevokeRequest {
  readonly grantId?: string
  readonly reason?: string
}

// A command that runs to its end.

export const HostExecRequest = Schema.Struct({
  requestId: text,
  hostId: text,
  grantId: text,
  epoch: number,
  command: text,
  cwd: text,
  timeoutMs: number,
  createdAtMs: number,
})
export interface HostExecRequest extends Schema.Schema.Type<typeof HostExecRequest> {}

export const HostExecStatus = Schema.Literals(['completed', 'failed', 'refused', 'timeout'])
export type HostExecStatus = typeof HostExecStatus.Type

export const HostExecResult = Schema.Struct({
  requestId: text,
  hostId: text,
  grantId: text,
  epoch: number,
  status: HostExecStatus,
  exitCode: Schema.NullOr(number),
  signal: Schema.NullOr(text),
  stdout: text,
  stderr: text,
  truncated: flag,
  durationMs: number,
  refusalCode: Schema.optional(Schema.NullOr(HostRefusalCode)),
  error: Schema.optional(Schema.NullOr(text)),
})
export interface HostExecResult extends Schema.Schema.Type<typeof HostExecResult> {}

/** What an agent asks for. Without a host or a grant the cloud chooses one. */
export interface HostCommandRequest {
  readonly command: string
  readonly cwd?: string
  readonly timeoutMs?: number
  readonly accountId?: string
  readonly hostId?: string
  readonly grantId?: string
  readonly epoch?: number
  readonly conversationId?: string
  readonly turnId?: string
  readonly toolCallId?: string
  readonly idempotencyKey?: string
  readonly verifiedRetry?: boolean
  readonly confirmationToken?: string
  readonly readOnly?: boolean
}

export const HostCommandResult = Schema.Struct({
  status: Schema.Literals(['completed', 'failed', 'refused']),
  exitCode: Schema.optional(Schema.NullOr(number)),
  signal: Schema.optional(Schema.NullOr(text)),
  stdout: maybeText,
  stderr: maybeText,
  truncated: maybeFlag,
  durationMs: maybeNumber,
  refusalCode: Schema.optional(Schema.NullOr(HostRefusalCode)),
  error: Schema.optional(Schema.NullOr(text)),
})
export interface HostCommandResult extends Schema.Schema.Type<typeof HostCommandResult> {}

// A command that runs on: it has a `handle`, and its output is read piece by piece.

export const HostExecOpKind = Schema.Literals(['start_exec', 'poll_exec', 'stream_exec', 'kill_exec'])
export type HostExecOpKind = typeof HostExecOpKind.Type

/** As the computer gets it. */
export const HostExecOp = Schema.Struct({
  requestId: text,
  op: HostExecOpKind,
  grantId: text,
  epoch: number,
  command: maybeText,
  cwd: maybeText,
  timeoutMs: maybeNumber,
  handle: maybeText,
  cursor: maybeNumber,
  stderrCursor: maybeNumber,
  maxBytes: maybeNumber,
})
export interface HostExecOp extends Schema.Schema.Type<typeof HostExecOp> {}

interface UnderGrant {
  readonly grantId?: string
  readonly epoch?: number
  /** How long the caller waits for the computer's answer. */
  readonly waitMs?: number
}

export interface HostExecStart extends UnderGrant {
  readonly command: string
  readonly cwd?: string
  readonly timeoutMs?: number
  readonly handle?: string
}

export interface HostExecRead extends UnderGrant {
  readonly handle: string
  /** Bytes of output and of error output that were read before. */
  readonly cursor?: number
  readonly stderrCursor?: number
  readonly maxBytes?: number
  readonly stream?: boolean
}

export interface HostExecKill extends UnderGrant {
  readonly handle: string
}

const execProgress = {
  running: flag,
  exitCode: Schema.NullOr(number),
  stdout: text,
  stderr: text,
  cursor: number,
  stderrCursor: number,
  /** Where the output ends that is kept so far. */
  logHead: number,
  stderrHead: number,
  hasMore: flag,
  eof: flag,
  /** What stood at the cursor is no longer kept. */
  reset: flag,
  pid: number,
  startedAtMs: number,
  endedAtMs: number,
  durationMs: number,
}
const execFailure = {
  refusalCode: Schema.optional(Schema.NullOr(text)),
  error: Schema.optional(Schema.NullOr(text)),
}

/** As the computer tells it. */
export const HostExecOpReport = Schema.Struct({
  ok: flag,
  requestId: text,
  hostId: text,
  op: HostExecOpKind,
  handle: text,
  status: text,
  ...execProgress,
  ...execFailure,
})
export interface HostExecOpReport extends Schema.Schema.Type<typeof HostExecOpReport> {}

/** As the caller gets it. */
export const HostExecOpAnswer = Schema.Struct({
  ok: flag,
  handle: maybeText,
  status: text,
  ...Struct.map(execProgress, Schema.optional),
  ...execFailure,
})
export interface HostExecOpAnswer extends Schema.Schema.Type<typeof HostExecOpAnswer> {}

// Care of the computer itself.

export const HostAdminAction = Schema.Literals([
  'drain',
  'resume',
  'upgrade_now',
  'rollback',
  'restart_daemon',
  'fetch_logs',
])
export type HostAdminAction = typeof HostAdminAction.Type

export const HostAdminStatus = Schema.Literals(['queued', 'dispatched', 'completed', 'failed'])
export type HostAdminStatus = typeof HostAdminStatus.Type

const adminOptions = {
  /** The release to change to, or where it is described. */
  manifest: Schema.optional(Schema.Unknown),
  manifestUrl: maybeText,
  maxBytes: maybeNumber,
  drainTimeoutMs: maybeNumber,
  reason: maybeText,
}

/** As the computer gets it. */
export const HostAdminCommand = Schema.Struct({
  commandId: text,
  action: HostAdminAction,
  actor: text,
  ...adminOptions,
})
export interface HostAdminCommand extends Schema.Schema.Type<typeof HostAdminCommand> {}

export const HostAdminRequest = Schema.Struct({ action: HostAdminAction, ...adminOptions, waitMs: maybeNumber })
export interface HostAdminRequest extends Schema.Schema.Type<typeof HostAdminRequest> {}

const adminOutcome = {
  outcome: maybeText,
  daemonVersion: maybeText,
  stagedVersion: maybeText,
  drainState: Schema.optional(HostDrainState),
  updateStatus: Schema.optional(HostUpdateStatus),
  lastCrashSummary: maybeText,
  logs: maybeText,
  error: maybeText,
  auditTs: maybeNumber,
}

/** As the computer tells it. */
export const HostAdminReport = Schema.Struct({ ok: flag, commandId: text, action: HostAdminAction, ...adminOutcome })
export interface HostAdminReport extends Schema.Schema.Type<typeof HostAdminReport> {}

/** As the caller gets it. */
export const HostAdminAnswer = Schema.Struct({
  ok: flag,
  commandId: maybeText,
  action: Schema.optional(HostAdminAction),
  ...adminOutcome,
})
export interface HostAdminAnswer extends Schema.Schema.Type<typeof HostAdminAnswer> {}

/** As the account's history lists it. */
export const HostAdminRecord = Schema.Struct({
  commandId: text,
  hostId: text,
  accountId: text,
  actor: text,
  action: HostAdminAction,
  reason: text,
  requestedAt: number,
  status: HostAdminStatus,
  dispatchedAt: maybeNumber,
  completedAt: maybeNumber,
  outcome: maybeText,
  error: maybeText,
  logs: maybeText,
  auditTs: maybeNumber,
})
export interface HostAdminRecord extends Schema.Schema.Type<typeof HostAdminRecord> {}

// What the page shows of it.

export interface HostAuditEntry {
  readonly id: string
  readonly action: string
  readonly status: string
  readonly createdAtMs: number
  readonly summary?: string
}

/** A chat that is about to go on elsewhere. */
export interface TargetHandoff {
  readonly targetKind: 'cloud' | 'desktop'
  readonly envId: string
  readonly desktopHostId: string | null
  readonly label: string
  /** The person has to agree that the cloud gets the chat. */
  readonly requiresPromoteConsent: boolean
}
