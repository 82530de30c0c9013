import { Schema } from 'effect'
import { booleanOf, numberOf, recordOf, textOf } from '../json/fields.ts'
import { recordReader } from '../json/readers.ts'
import { flag, maybeFlag, maybeNumber, maybeText, number, text } from '../json/schemas.ts'
import { AgentRuntimeCapabilities, AgentRuntimeKind } from './agent-runtime.ts'
import { ContextChip, FileAttachment, ImageAttachment, QueuedTurn } from './composer-payload.ts'
import { GoalVerificationReceipt } from './goal-verification.ts'
import { McpAppView } from './mcp-app.ts'
import { FastPathInfo } from './turn-stats.ts'

/** One chat session as pages show it and as the cloud stores and streams it. */

const maybeTextOrNull = Schema.optional(Schema.NullOr(text))

/** One finished tool call. `exit` is null for a file view. */
export const ToolRun = Schema.Struct({
  id: text,
  kind: Schema.Literals(['command', 'view']),
  command: text,
  path: text,
  found: flag,
  exit: Schema.NullOr(number),
  timedOut: flag,
  output: text,
})
export interface ToolRun extends Schema.Schema.Type<typeof ToolRun> {}

const activityKinds = ['thought', 'said', 'command', 'view', 'subagent'] as const

/**
 * One entry of a message's timeline: a thought, text that was said before later work, a command, a file view or a
 * subagent. Which optional fields are set depends on the kind. What somebody has said to the agent has `user` as `agent`.
 */
export const ActivityItem = Schema.Struct({
  id: text,
  kind: Schema.Literals(activityKinds),
  text: maybeText,
  command: maybeText,
  path: maybeText,
  found: maybeFlag,
  /** Null until the command ends. */
  exit: Schema.optional(Schema.NullOr(number)),
  timedOut: maybeFlag,
  output: maybeText,
  running: maybeFlag,
  interrupted: maybeFlag,
  startedAtMs: maybeNumber,
  durationMs: maybeNumber,
  subagentId: maybeText,
  agent: maybeText,
  description: maybeText,
  directory: maybeText,
  status: maybeText,
  toolCount: maybeNumber,
  currentAction: maybeText,
  waitingPermission: maybeFlag,
  /** As in the subagent's own record. */
  resumesAtMs: maybeNumber,
})
export interface ActivityItem extends Schema.Schema.Type<typeof ActivityItem> {}

/** Reads an entry that the host tells. A field of another type is left out, an id that is missing replaced. */
export function decodeActivityItem(value: unknown, fallbackId: string): ActivityItem | null {
  const kind = activityKinds.find((known) => known === recordOf(value)?.kind)
  return kind ? { ...readItem(value), kind, id: textOf(recordOf(value)?.id) || fallbackId } : null
}

const readItem = recordReader<Omit<ActivityItem, 'id' | 'kind'>>({
  text: textOf,
  command: textOf,
  path: textOf,
  found: booleanOf,
  exit: (value) => (value === null ? null : numberOf(value)),
  timedOut: booleanOf,
  output: textOf,
  running: booleanOf,
  interrupted: booleanOf,
  startedAtMs: numberOf,
  durationMs: numberOf,
  subagentId: textOf,
  agent: textOf,
  description: textOf,
  directory: textOf,
  status: textOf,
  toolCount: numberOf,
  currentAction: textOf,
  waitingPermission: booleanOf,
  resumesAtMs: numberOf,
})

/** The hooks that run on a push, shown with the approval of that push. */
export const PushHookSet = Schema.Struct({
  branch: text,
  remote: maybeText,
  files: Schema.Array(text),
  commands: Schema.Array(Schema.Struct({ name: text, command: text, events: Schema.optional(Schema.Array(text)) })),
  digest: text,
})
export interface PushHookSet extends Schema.Schema.Type<typeof PushHookSet> {}

/** The approval or question that a session waits for; the answer names its ticket. */
export const PendingPermit = Schema.Struct({
  ticket: number,
  kind: Schema.Literals(['ask', 'permit']),
  question: flag,
  title: text,
  command: text,
  options: Schema.Array(text),
  pushHooks: Schema.optional(PushHookSet),
})
export interface PendingPermit extends Schema.Schema.Type<typeof PendingPermit> {}

export const TodoItem = Schema.Struct({ id: text, content: text, status: text })
export interface TodoItem extends Schema.Schema.Type<typeof TodoItem> {}

/** The part of a turn's statistics that the cloud keeps. */
export const ChatTurnStats = Schema.Struct({
  ttftMs: number,
  decodeMs: number,
  outputTokens: number,
  fastPath: Schema.optional(FastPathInfo),
})
export interface ChatTurnStats extends Schema.Schema.Type<typeof ChatTurnStats> {}

export const MessageAuthor = Schema.Struct({
  accountId: text,
  name: text,
  email: maybeText,
  avatarUrl: maybeText,
})
export interface MessageAuthor extends Schema.Schema.Type<typeof MessageAuthor> {}

export const ElicitationField = Schema.Struct({
  name: text,
  type: Schema.Literals(['string', 'number', 'integer', 'boolean']),
  title: maybeText,
  description: maybeText,
  required: maybeFlag,
  defaultValue: maybeText,
  enumValues: Schema.optional(Schema.Array(text)),
  enumLabels: Schema.optional(Schema.Array(text)),
  format: maybeText,
})
export interface ElicitationField extends Schema.Schema.Type<typeof ElicitationField> {}

/** What an MCP server asks of the person: values, a visit to a page, or a sign-in. */
export const McpElicitationRequest = Schema.Struct({
  requestKey: text,
  mode: Schema.Literals(['form', 'url', 'oauth']),
  title: maybeText,
  serverName: maybeText,
  connectorId: maybeText,
  toolName: maybeText,
  message: text,
  fields: Schema.optional(Schema.Array(ElicitationField)),
  url: maybeText,
  elicitationId: maybeText,
  requestState: maybeText,
  toolArgumentsJson: maybeText,
  scopes: Schema.optional(Schema.Array(text)),
})
export interface McpElicitationRequest extends Schema.Schema.Type<typeof McpElicitationRequest> {}

/** One message of the transcript. `ending` is null on a person's messages and until a reply has ended. */
export const ChatMessage = Schema.Struct({
  id: text,
  role: Schema.Literals(['user', 'assistant']),
  turn: number,
  thinking: text,
  text,
  author: Schema.optional(MessageAuthor),
  attachments: Schema.optional(Schema.Array(ImageAttachment)),
  fileAttachments: Schema.optional(Schema.Array(FileAttachment)),
  contextChips: Schema.optional(Schema.Array(ContextChip)),
  tools: Schema.Array(ToolRun),
  activity: Schema.optional(Schema.Array(ActivityItem)),
  mcpElicitations: Schema.optional(Schema.Array(McpElicitationRequest)),
  mcpApps: Schema.optional(Schema.Array(McpAppView)),
  startedAtMs: maybeNumber,
  durationMs: maybeNumber,
  model: maybeText,
  providerAccountId: maybeText,
  providerLabel: maybeText,
  harness: maybeText,
  stats: Schema.optional(ChatTurnStats),
  verification: Schema.optional(GoalVerificationReceipt),
  ending: Schema.NullOr(text),
  /** Why the reply ended too soon. */
  errorText: maybeText,
  streaming: flag,
})
export interface ChatMessage extends Schema.Schema.Type<typeof ChatMessage> {}

export const ExecutionTarget = Schema.Literals(['cloud', 'desktop'])
export type ExecutionTarget = typeof ExecutionTarget.Type

/** A move of the session to another provider, execution target or runtime. */
export const SessionHandoff = Schema.Struct({
  kind: Schema.Literals(['provider_handoff', 'target_handoff', 'runtime_handoff']),
  fromModel: maybeText,
  toModel: maybeText,
  fromProviderAccountId: maybeText,
  toProviderAccountId: maybeText,
  fromRuntimeId: maybeText,
  toRuntimeId: maybeText,
  fromRuntimeLabel: maybeText,
  toRuntimeLabel: maybeText,
  fromRuntimeKind: maybeText,
  toRuntimeKind: maybeText,
  fromHarness: maybeText,
  toHarness: maybeText,
  fromTarget: Schema.optional(ExecutionTarget),
  toTarget: Schema.optional(ExecutionTarget),
  toDesktopHostId: maybeTextOrNull,
  desktopHostLabel: maybeTextOrNull,
  branchName: maybeText,
  headSha: maybeText,
  remotePrUrl: maybeText,
  remotePrBranch: maybeText,
  remotePrCheckedOut: maybeFlag,
  dirtyPatchApplied: maybeFlag,
  estimatedTokens: number,
  tokenBudget: number,
  omittedTurnsCount: number,
  wasCompacted: flag,
  createdAtMs: number,
})
export interface SessionHandoff extends Schema.Schema.Type<typeof SessionHandoff> {}

/** Who may see a conversation. */
export const ConversationAccess = Schema.Literals(['private', 'people', 'team'])
export type ConversationAccess = typeof ConversationAccess.Type

export const ChatSessionStatus = Schema.Literals([
  'starting',
  'ready',
  'running',
  'waiting_approval',
  'exited',
  'error',
])
export type ChatSessionStatus = typeof ChatSessionStatus.Type

/** `seq` is the highest event that is folded into the snapshot. */
export const ChatSessionSnapshot = Schema.Struct({
  sessionId: text,
  seq: number,
  status: ChatSessionStatus,
  activeTurn: number,
  title: text,
  cwd: text,
  model: text,
  providerAccountId: maybeTextOrNull,
  providerLabel: maybeTextOrNull,
  runtimeId: maybeTextOrNull,
  runtimeKind: Schema.optional(Schema.NullOr(AgentRuntimeKind)),
  runtimeLabel: maybeTextOrNull,
  runtimeCapabilities: Schema.optional(Schema.NullOr(AgentRuntimeCapabilities)),
  harness: maybeTextOrNull,
  executionTarget: Schema.optional(ExecutionTarget),
  desktopHostId: maybeTextOrNull,
  branchName: maybeTextOrNull,
  lastHandoff: Schema.optional(Schema.NullOr(SessionHandoff)),
  messages: Schema.Array(ChatMessage),
  pendingPermit: Schema.NullOr(PendingPermit),
  todos: Schema.Array(TodoItem),
  stats: Schema.NullOr(ChatTurnStats),
  lastError: Schema.NullOr(text),
  workerPid: Schema.NullOr(number),
  phase: maybeTextOrNull,
  phaseDetail: maybeTextOrNull,
  environmentId: maybeTextOrNull,
  teamId: maybeTextOrNull,
  projectId: maybeTextOrNull,
  access: Schema.optional(ConversationAccess),
  memberAccountIds: Schema.optional(Schema.Array(text)),
  isShared: maybeFlag,
  queuedTurns: Schema.optional(Schema.Array(QueuedTurn)),
})
export interface ChatSessionSnapshot extends Schema.Schema.Type<typeof ChatSessionSnapshot> {}
