import { recordOf } from '#shared/json/fields.ts'
import { count, number, numberOrNull, oneOf, recordReader, text, textOrNull } from '#shared/json/readers.ts'
import type { OutboxRequest } from './outbox-requests.ts'

/** A request that waits in the browser. */
export interface OutboxEntry extends OutboxRequest {
  readonly id: string
  /** Goes with every attempt, so that the cloud does it once. */
  readonly idempotencyKey: string
  readonly sequence: number
  readonly status: 'pending' | 'syncing' | 'failed'
  /** Those that have failed. */
  readonly attempts: number
  readonly lastError: string | null
  readonly createdAtMs: number
  /** Not before that, by itself. */
  readonly nextRetryAtMs: number | null
}

/** Null for what isn't one. */
export function readOutboxEntry(value: unknown): OutboxEntry | null {
  const entry = readFields(value)
  return entry.id && entry.idempotencyKey && entry.path ? entry : null
}

const actions = ['', 'settle', 'snooze', 'unsnooze', 'update_state', 'quick_answer'] as const

const readFields = recordReader<OutboxEntry>({
  id: text(),
  idempotencyKey: text(),
  kind: oneOf(['send_message', 'steer_message', 'approval_reply', 'triage_mutation'], 'send_message'),
  method: oneOf(['GET', 'POST', 'PATCH', 'PUT', 'DELETE'], 'POST'),
  path: text(),
  body: (value) => recordOf(value) ?? {},
  scopeKey: text(),
  sessionId: textOrNull,
  projectId: textOrNull,
  threadId: textOrNull,
  action: (value) => oneOf(actions, '')(value) || null,
  label: text(),
  sequence: number(),
  status: oneOf(['pending', 'syncing', 'failed'], 'pending'),
  attempts: count,
  lastError: textOrNull,
  createdAtMs: number(),
  nextRetryAtMs: numberOrNull,
})

/** Where a new request meets those that wait: what is to be stored, and what goes. */
export interface Placing {
  /** Null when there is nothing left to do. */
  readonly entry: OutboxEntry | null
  readonly removed: readonly OutboxEntry[]
}

/** `waiting` in their order. Nothing that is being sent is changed any more, and what was refused stands for nothing. */
export function placeEntry(entry: OutboxEntry, waiting: readonly OutboxEntry[], isOnline: boolean): Placing {
  const same = waiting.find(({ idempotencyKey }) => idempotencyKey === entry.idempotencyKey)
  if (same) return { entry: same, removed: [] }
  const free = waiting.filter(({ scopeKey, status }) => scopeKey === entry.scopeKey && status !== 'syncing')
  if (entry.kind === 'approval_reply') return placeApproval(entry, waiting)
  if (entry.kind !== 'triage_mutation' || entry.action === 'quick_answer') return { entry, removed: [] }

  if (entry.action === 'update_state') {
    const last = free.at(-1)
    const merged = last?.status === 'pending' &&
      last.action === 'update_state' && {
        ...last,
        body: { ...last.body, ...entry.body },
        label: entry.label,
        // The cloud may have done either of them already.
        idempotencyKey: crypto.randomUUID(),
      }
    return { entry: merged || entry, removed: [] }
  }
  const others = free.filter(({ action }) => action === 'settle' || action === 'snooze' || action === 'unsnooze')
  const settled = others.find(({ action, status }) => action === 'settle' && status === 'pending')
  if (entry.action === 'snooze' && settled) return { entry: settled, removed: [] }
  const snoozes = others.filter(({ action, status }) => action === 'snooze' && status === 'pending')
  if (entry.action === 'unsnooze' && snoozes.length > 0 && !isOnline) return { entry: null, removed: snoozes }
  return { entry, removed: others }
}

/** Who denies after all is heard; everything else that is said later comes too late. */
function placeApproval(entry: OutboxEntry, waiting: readonly OutboxEntry[]): Placing {
  const first = waiting.find(
    ({ kind, scopeKey, body }) =>
      kind === 'approval_reply' && scopeKey === entry.scopeKey && body.ticket === entry.body.ticket,
  )
  const isTakenBack = first?.body.answer === true && entry.body.answer === false && first.status !== 'syncing'
  if (!first || isTakenBack || first.status === 'failed') return { entry, removed: first ? [first] : [] }
  return { entry: first, removed: [] }
}
