import {
  activityDurationMs,
  closeRunningThoughts,
  flushSaidText,
  nextActivityId,
} from '#shared/contracts/activity-timeline.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import type { AppModel } from '../../model/app-model.ts'
import { StreamDelta } from '../../model/commands/page.ts'
import type { AppMessage } from '../../model/transcript.ts'
import { growingReply, isOwnTurn, type Turn } from './turn.ts'

/** What an agent thinks, says and does in a turn. */
export type ReplyEvent = Extract<
  AgentWorkerEvent,
  {
    kind:
      | 'turn_status'
      | 'answer_started'
      | 'thought'
      | 'reply'
      | 'ask'
      | 'command_output'
      | 'command'
      | 'view'
      | 'subagent_spawned'
  }
>

/**
 * A reply after one more event of its turn. Text is added to what has arrived; how much of it shows is decided
 * elsewhere. When other work follows, the text becomes an item of the activity.
 */
export function growReply(reply: AppMessage, event: ReplyEvent, at: number): AppMessage {
  switch (event.kind) {
    case 'turn_status': {
      const { phase, detail, servedName = reply.servedName } = event
      return { ...reply, statusPhase: phase, statusDetail: detail, ...(servedName && { servedName }) }
    }
    case 'answer_started': {
      const begun = event.again ? dropAnswer(reply) : endText(reply, at)
      const heard = event.again ? heardOfAnswer(reply) : ''
      return { ...begun, answerStart: { items: begun.activity.length, text: begun.rawText, heard } }
    }
    case 'reply': {
      if (!event.text) return reply
      const activity = closeRunningThoughts(reply.activity, at)
      return { ...hasBegun(reply, at), activity, rawText: reply.rawText + event.text }
    }
    case 'thought': {
      if (!event.text) return reply
      const begun = hasBegun(reply.rawText ? endText(reply, at) : reply, at)
      const last = begun.activity.at(-1)
      if (last?.kind !== 'thought' || !last.running) {
        return addItem(begun, { kind: 'thought', text: event.text, running: true, startedAtMs: at })
      }
      return { ...begun, activity: begun.activity.with(-1, { ...last, text: `${last.text}${event.text}` }) }
    }
    case 'ask': {
      const command = event.command || 'command'
      return addItem(beginStep(reply, at), { kind: 'command', command, output: '', running: true, startedAtMs: at })
    }
    case 'command_output': {
      const { activity } = reply
      const index = runningCommand(activity, event.command)
      const call = activity[index]
      return call ? { ...reply, activity: activity.with(index, { ...call, output: event.output }) } : reply
    }
    case 'command':
      return endCommand(beginStep(reply, at), event, at)
    case 'view': {
      const { path, found, output } = event
      return addItem(beginStep(reply, at), { kind: 'view', path, found, output, running: false })
    }
    case 'subagent_spawned':
      return showSubagent(reply, event, at)
  }
}

/** Of a failed attempt nothing stays. It has only added to the end: until an answer is complete, none of its calls run. */
function dropAnswer(reply: AppMessage): AppMessage {
  const { activity, answerStart } = reply
  if (!answerStart) return reply
  const { items, text } = answerStart
  return { ...reply, activity: activity.slice(0, items), text, rawText: text }
}

/** The first word, thought or step takes the place of the status. */
function hasBegun(reply: AppMessage, at: number): AppMessage {
  const { statusPhase: _, statusDetail: __, ...begun } = reply
  return { ...begun, firstTokenAtMs: reply.firstTokenAtMs ?? at }
}

function endText(reply: AppMessage, at: number): AppMessage {
  const { id, rawText } = reply
  const { items, text } = flushSaidText({ id, text: rawText }, closeRunningThoughts(reply.activity, at))
  return { ...reply, activity: items, text, rawText: text }
}

const beginStep = (reply: AppMessage, at: number) => endText(hasBegun(reply, at), at)

const addItem = (reply: AppMessage, item: Omit<ActivityItem, 'id'> & { id?: string }): AppMessage => ({
  ...reply,
  activity: [...reply.activity, { ...item, id: item.id ?? nextActivityId(reply, item.kind) }],
})

/** The host names only the command: the latest such call that runs is meant, else the latest of all. */
function runningCommand(activity: readonly ActivityItem[], command: string): number {
  const isRunning = (item: ActivityItem) => item.kind === 'command' && item.running === true
  const sameCommand = activity.findLastIndex((item) => isRunning(item) && item.command === command)
  return sameCommand >= 0 ? sameCommand : activity.findLastIndex(isRunning)
}

function endCommand(
  reply: AppMessage,
  { command, exit, timed_out: timedOut, output }: Extract<ReplyEvent, { kind: 'command' }>,
  at: number,
): AppMessage {
  const { activity } = reply
  const index = runningCommand(activity, command)
  const ended = { exit, timedOut, output, running: false }
  const call = activity[index]
  if (!call) return addItem(reply, { kind: 'command', command: command || 'command', ...ended })
  const durationMs = activityDurationMs(call.startedAtMs, at)
  return {
    ...reply,
    activity: activity.with(index, { ...call, ...ended, command: command || call.command, durationMs }),
  }
}

/** The host tells of a subagent several times; only later ones know its session. */
function showSubagent(
  reply: AppMessage,
  { id, ticket, agent, description, directory, output, status }: Extract<ReplyEvent, { kind: 'subagent_spawned' }>,
  at: number,
): AppMessage {
  const subagentId = sessionIdOf(id)
  const rowId = `act-sub-t${ticket}`
  const known = reply.activity.findIndex((row) => row.id === rowId || (subagentId && row.subagentId === subagentId))
  // A row that came with a stored transcript has another id.
  const isItsTask = (row: ActivityItem) =>
    subagentId !== undefined && row.kind === 'subagent' && !row.subagentId && row.description === description
  const index = known >= 0 ? known : reply.activity.findIndex(isItsTask)
  const row = reply.activity[index]
  const told = {
    agent,
    description,
    directory,
    status,
    running: status === 'running',
    ...(subagentId && { subagentId }),
    ...(output && { output }),
  }
  if (!row) return addItem(beginStep(reply, at), { id: rowId, kind: 'subagent', startedAtMs: at, ...told })
  return { ...reply, activity: reply.activity.with(index, { ...row, ...told }) }
}

/** Until a subagent has a session, its call stands for it. Runs of outside agents (`ext_`) are there at once. */
export const sessionIdOf = (subagentId: string): string | undefined =>
  /^(?:ses|ext)_/.test(subagentId) ? subagentId : undefined

/** Lets the account's other devices read along, before the event is applied here. */
export function streamToCloud({ authState }: AppModel, turn: Turn, event: ReplyEvent) {
  if (event.kind !== 'thought' && event.kind !== 'reply') return null
  const { activeTurnId: turnId, conversationId, messages } = turn
  const isThought = event.kind === 'thought'
  const kind = isThought ? 'thinking_delta' : 'text_delta'
  const reply = messages[growingReply(turn)]
  const text = isThought ? event.text : unheard(reply, event.text)
  const isWanted = authState === 'signed_in' && text !== '' && isOwnTurn(turn) && !reply?.staysHere
  return isWanted && StreamDelta({ conversationId, turnId, kind, text })
}

/**
 * Text can't be taken back from other devices. So an answer that is tried again goes on there where its last attempt broke
 * off, or below when it says something else.
 */
function unheard(reply: AppMessage | undefined, text: string): string {
  const { heard = '', text: earlier = '' } = reply?.answerStart ?? {}
  const before = reply?.rawText.slice(earlier.length) ?? ''
  if (before.length >= heard.length || !heard.startsWith(before)) return text
  const said = before + text
  if (heard.startsWith(said)) return ''
  return said.startsWith(heard) ? said.slice(heard.length) : `\n\n${said}`
}

/** What other devices have of the running answer when an attempt at it fails. */
export function heardOfAnswer({ answerStart, rawText }: AppMessage): string {
  if (!answerStart) return ''
  const said = rawText.slice(answerStart.text.length)
  return answerStart.heard.startsWith(said) ? answerStart.heard : said
}
