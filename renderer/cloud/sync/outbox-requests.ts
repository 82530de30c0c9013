/*
 * Turns what a person does in a session or thread into plain request records that can be sent at
 * once or stored. `ofSession` and `ofThread` supply the shared fields, and the exported builders
 * spread them first and then override or add their own. The outbox later goes by `scopeKey`,
 * `kind`, `action` and parts of `body` to order, join or replace what waits.
 */
import { type JsonRecord, numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { HttpMethod } from '../http-json.ts'

/** Requests that are worth keeping until there is a network, with their bodies just as they are sent at once. */

export type OutboxKind = 'send_message' | 'steer_message' | 'approval_reply' | 'triage_mutation'

/**
 * Stored entries extend this and are read back field by field, so a new field also needs a reader
 * in `readFields`.
 */
export interface OutboxRequest {
  readonly kind: OutboxKind
  readonly method: HttpMethod
  readonly path: string
  readonly body: JsonRecord
  /** Requests of one scope are sent in their order. */
  readonly scopeKey: string
  readonly sessionId: string | null
  readonly projectId: string | null
  readonly threadId: string | null
  /** Of thread changes: the newer one may replace an older one. */
  readonly action: ThreadAction | null
  /** For people. */
  readonly label: string
}

/**
 * `quick_answer` is never joined or replaced, so two replies to a thread both go out.
 */
export type ThreadAction = 'settle' | 'snooze' | 'unsnooze' | 'update_state' | 'quick_answer'

/** `body.task` is what the person says. */
export const startTurn = (sessionId: string, body: JsonRecord): OutboxRequest => ({
  ...ofSession('send_message', sessionId, 'turn', body),
  projectId: trimmedTextOf(body.projectId) ?? null,
  threadId: trimmedTextOf(body.projectId) ? sessionId : null,
  label: trimmedTextOf(body.task)?.slice(0, 80) ?? attachmentLabel(body.attachments),
})

/**
 * The cut at 72 characters leaves the label at 79 at most, prefix included.
 */
export const steerTurn = (
  sessionId: string,
  body: { readonly steer: string; readonly turn: number },
): OutboxRequest => ({
  ...ofSession('steer_message', sessionId, 'steer', body),
  label: `Steer: ${body.steer.trim().slice(0, 72)}`,
})

export interface ApprovalReply {
  readonly ticket: number
  /** True allows. */
  readonly answer: boolean
  readonly why?: string
  readonly option?: string
}

/**
 * An option wins over yes or no in the label: ticket 3 with option "Once" gives "Approval #3:
 * Once", without it "Approve #3" or "Deny #3".
 */
export const answerApproval = (sessionId: string, body: ApprovalReply): OutboxRequest => ({
  ...ofSession('approval_reply', sessionId, 'approve', { ...body }),
  label: body.option
    ? `Approval #${body.ticket}: ${body.option}`
    : `${body.answer ? 'Approve' : 'Deny'} #${body.ticket}`,
})

export const answerThread = (projectId: string, threadId: string, answer: string): OutboxRequest => ({
  ...ofThread(projectId, threadId),
  method: 'POST',
  path: `${threadPath(projectId, threadId)}/answer`,
  body: { answer },
  action: 'quick_answer',
  label: `Reply: ${answer.slice(0, 64)}`,
})

export function changeThread(projectId: string, threadId: string, body: JsonRecord): OutboxRequest {
  const action = threadActionOf(body)
  const labels = { settle: 'Settle thread', snooze: 'Snooze thread', unsnooze: 'Unsnooze thread' }
  const label = action === 'update_state' ? `Update thread (${textOf(body.triageState) ?? 'triage'})` : labels[action]
  return {
    ...ofThread(projectId, threadId),
    method: 'PATCH',
    path: threadPath(projectId, threadId),
    body,
    action,
    label,
  }
}

/**
 * The order decides. A body that resolves and also has `snoozedUntilMs: null` is a settle. Without
 * resolving, null means unsnooze, 9 means snooze, and a missing field means `update_state`.
 */
function threadActionOf({ settledAtMs, snoozedUntilMs, triageState }: JsonRecord) {
  if (triageState === 'resolved' || numberOf(settledAtMs) !== undefined) return 'settle'
  if (snoozedUntilMs === undefined) return 'update_state'
  return snoozedUntilMs === null ? 'unsnooze' : 'snooze'
}

/**
 * Turns, steers and approvals of a session share one scope, so a turn that must wait holds back
 * those behind it. Only the path is encoded; the scope key keeps the id as it is.
 */
const ofSession = (kind: OutboxKind, sessionId: string, part: string, body: JsonRecord) => ({
  kind,
  method: 'POST' as const,
  path: `/api/sessions/${encodeURIComponent(sessionId)}/${part}`,
  body,
  scopeKey: `session:${sessionId}`,
  sessionId,
  projectId: null,
  threadId: null,
  action: null,
})

/**
 * The thread id doubles as session id, yet the scope differs from that of `ofSession`, so thread
 * changes and turns don't wait for each other.
 */
const ofThread = (projectId: string, threadId: string) => ({
  kind: 'triage_mutation' as const,
  scopeKey: `project:${projectId}:thread:${threadId}`,
  sessionId: threadId,
  projectId,
  threadId,
})

const threadPath = (projectId: string, threadId: string) =>
  `/api/projects/${encodeURIComponent(projectId)}/threads/${encodeURIComponent(threadId)}`

/**
 * Names a turn without text: one attachment gives "1 draft attachment", two give "2 draft
 * attachments", and anything but a filled array "Queued message".
 */
function attachmentLabel(attachments: unknown): string {
  const count = Array.isArray(attachments) ? attachments.length : 0
  if (count === 0) return 'Queued message'
  return `${count} draft attachment${count > 1 ? 's' : ''}`
}
