/*
 * Keeps the state of one conversation while the program runs, and folds what happens into it in
 * place. A turn enters through `addPrompt`, gathers text and activities in the record's draft
 * through `noteEngineEvent`, and leaves through `endTurn`, which makes an assistant message of the
 * draft and clears it. Nothing is sent from here: the caller has to tell subscribers and see that
 * the calls come in this order.
 */
import type { EngineHostEvent } from '../../host/ipc/host-event.ts'
import type {
  AgentTavikActivity,
  AgentTavikSessionMessage,
  AgentTavikSessionSummary,
  PermissionAsked,
  QuestionAsked,
  SessionStatus,
} from './records.ts'

/** The reply that is just being given. */
export interface AgentTavikAssistantDraft {
  readonly startedAtMs: number
  reply: string
  thought: string
  readonly activities: AgentTavikActivity[]
  /** How far both texts were when the model began its latest answer: a failed one is taken back. */
  answerStart: { readonly reply: number; readonly thought: number }
}

/**
 * The count is left out because `summaryOf` takes it from the messages, so the two can't drift
 * apart.
 */
type Kept = Omit<AgentTavikSessionSummary, 'messageCount'>

/** What is kept of a conversation while the program runs. */
export interface AgentTavikSessionRecord extends Pick<Kept, 'id' | 'origin' | 'createdAtMs'> {
  sessionId: string | null
  model: string
  cwd: string
  title: string
  status: SessionStatus
  updatedAtMs: number
  /** A program began it through the control API, and so may answer for it. */
  isOfApi: boolean
  readonly messages: AgentTavikSessionMessage[]
  readonly pendingPermissions: Map<string, PermissionAsked>
  readonly pendingQuestions: Map<string, QuestionAsked>
  draft: AgentTavikAssistantDraft | null
}

export const newSessionRecord = (
  kept: Pick<Kept, 'id' | 'origin' | 'sessionId' | 'model' | 'cwd' | 'title'>,
): AgentTavikSessionRecord => ({
  ...kept,
  status: 'idle',
  createdAtMs: Date.now(),
  updatedAtMs: Date.now(),
  isOfApi: false,
  draft: null,
  messages: [],
  pendingPermissions: new Map(),
  pendingQuestions: new Map(),
})

/**
 * Picks the fields by hand, which keeps messages, draft and waiting requests out of the summary.
 * Prompts and replies both count: one answered prompt gives a `messageCount` of 2.
 */
export const summaryOf = (record: AgentTavikSessionRecord): AgentTavikSessionSummary => {
  const { createdAtMs, cwd, id, messages, model, origin, sessionId, status, title, updatedAtMs } = record
  const messageCount = messages.length
  return { id, sessionId, origin, model, cwd, title, status, messageCount, createdAtMs, updatedAtMs }
}

export function addPrompt(
  record: AgentTavikSessionRecord,
  text: string,
  source: AgentTavikSessionMessage['source'],
): void {
  const atMs = Date.now()
  // The length before the push is the message's own position, so `index` matches the place in the
  // array as long as messages are only appended.
  record.messages.push({ index: record.messages.length, role: 'user', text, activities: [], createdAtMs: atMs, source })
  record.status = 'running'
  record.updatedAtMs = atMs
}

/**
 * Makes the draft at first need, so text that comes without a `turn_started` still has a place.
 * Later calls give the same draft, with its first start time, until `endTurn` takes it away.
 */
export function draftOf(record: AgentTavikSessionRecord): AgentTavikAssistantDraft {
  record.draft ??= {
    startedAtMs: Date.now(),
    reply: '',
    thought: '',
    activities: [],
    answerStart: { reply: 0, thought: 0 },
  }
  return record.draft
}

const longestOutput = 2000

/** Takes up what the engine tells of the conversation, but for the end of a turn. */
export function noteEngineEvent(record: AgentTavikSessionRecord, event: EngineHostEvent): void {
  const did = (activity: Omit<AgentTavikActivity, 'atMs'>) =>
    draftOf(record).activities.push({ ...activity, atMs: Date.now() })
  switch (event.kind) {
    case 'turn_started':
      record.status = 'running'
      draftOf(record)
      break
    case 'answer_started':
      beginAnswer(draftOf(record), event.again)
      break
    case 'thought':
      draftOf(record).thought += event.text
      break
    case 'reply':
      draftOf(record).reply += event.text
      break
    case 'view':
      did({ kind: 'view', summary: `Read ${event.path}`, path: event.path })
      break
    case 'command': {
      const { command, exit, output } = event
      // Of a long output only the beginning stays: 5000 characters become the first 2000.
      did({ kind: 'command', summary: command, command, exit, output: output.slice(0, longestOutput) })
      break
    }
    case 'ask':
      did({ kind: 'ask', summary: event.command, command: event.command })
      break
    case 'subagent_spawned':
      did({ kind: 'subagent', summary: `${event.agent}: ${event.description}` })
      break
    case 'permission_asked':
      record.pendingPermissions.set(event.id, event)
      break
    case 'permission_replied':
      record.pendingPermissions.delete(event.id)
      break
    case 'question_asked':
      record.pendingQuestions.set(event.id, event)
      break
    case 'question_resolved':
      record.pendingQuestions.delete(event.id)
  }
}

/** What a failed attempt has said no longer counts. What was said before the last tool call does. */
function beginAnswer(draft: AgentTavikAssistantDraft, again: boolean): void {
  // `answerStart` stays as it is, so a second failed attempt is cut at the same place. With a
  // start of 7 and 5 characters said since, the reply goes from 12 back to 7.
  if (again) {
    draft.reply = draft.reply.slice(0, draft.answerStart.reply)
    draft.thought = draft.thought.slice(0, draft.answerStart.thought)
    return
  }
  // Parts from before and after a tool call get a blank line between them. "Done. " becomes
  // "Done." and two line breaks, so the new answer starts at 7. The start has to be taken after
  // this, or a retry would cut the break away.
  if (draft.reply.trim()) draft.reply = `${draft.reply.trimEnd()}\n\n`
  draft.answerStart = { reply: draft.reply.length, thought: draft.thought.length }
}

export interface TurnEnd {
  readonly ending: string
  readonly text: string
  readonly stats?: AgentTavikSessionMessage['stats']
}

/**
 * An ending that isn't listed counts as completed, `finished` among them. A new kind of failure
 * has to be added here to be reported as one.
 */
const statuses = new Map<string, SessionStatus>([
  ...['error', 'failed', 'auth_required', 'usage_limit'].map((ending) => [ending, 'failed'] as const),
  ...['interrupted', 'cancelled'].map((ending) => [ending, 'stopped'] as const),
])

/** Makes a message of the draft, and tells how the turn went. */
export function endTurn(record: AgentTavikSessionRecord, { ending, stats, text }: TurnEnd) {
  const { draft } = record
  const atMs = Date.now()
  // The draft was read above and is let go here, so the next turn starts with a new one. Requests
  // that still wait end with the turn and can no longer be found by their id.
  record.draft = null
  record.pendingPermissions.clear()
  record.pendingQuestions.clear()
  record.status = statuses.get(ending) ?? 'completed'
  record.updatedAtMs = atMs

  const hasFailed = record.status === 'failed'
  // The streamed reply goes before the text that came with the end. Without a draft, `error` with
  // "No host" gives an empty reply and "No host" as `errorText`, while `finished` with "Hi" gives
  // "Hi" as the reply. The duration is then 0, raised to 1.
  const end = {
    ok: record.status === 'completed',
    ending,
    reply: (draft?.reply || (hasFailed ? '' : text)).trim(),
    thought: draft?.thought ?? '',
    activities: draft?.activities ?? [],
    errorText: hasFailed ? text : '',
    ...(stats && { stats }),
    durationMs: Math.max(1, atMs - (draft?.startedAtMs ?? atMs)),
  }
  const { activities, durationMs, errorText, reply, thought } = end
  // Empty thoughts and errors are left out of the message, though the returned `end` has them as
  // empty strings. `source` tells who began the conversation, not who sent this prompt.
  record.messages.push({
    index: record.messages.length,
    role: 'assistant',
    text: reply,
    activities,
    ending,
    createdAtMs: atMs,
    ...(thought && { thought }),
    ...(errorText && { errorText }),
    ...(stats && { stats }),
    durationMs,
    source: record.origin,
  })
  return end
}
