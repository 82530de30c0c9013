import {
  activityDurationMs,
  closeRunningThoughts,
  flushSaidText,
  nextActivityId,
} from '#shared/contracts/activity-timeline.ts'
import type { ActivityItem, ChatMessage, ToolRun } from '#shared/contracts/chat-session.ts'
import { saidBefore } from '../../cloud/sync/event-messages.ts'

/**
 * What a reply shows of the work behind it. Each function gives a new message. `at` is when it happened, 0 when nobody
 * knows.
 */

export function appendThinkingDelta(message: ChatMessage, delta: string, at: number): ChatMessage {
  if (!delta) return message
  const reply = endText(message, message.activity ?? [], at)
  const last = reply.activity.at(-1)
  const thinking = message.thinking + delta
  if (last?.kind === 'thought' && last.running) {
    return { ...reply, thinking, activity: reply.activity.with(-1, { ...last, text: `${last.text}${delta}` }) }
  }
  const id = nextActivityId(reply, 'thought')
  return {
    ...reply,
    thinking,
    activity: [...reply.activity, { id, kind: 'thought', text: delta, ...runningSince(at) }],
  }
}

/** A call that runs; without an id it gets one. */
export type ToolCall = { id: string } & ({ kind: 'command'; command: string } | { kind: 'view'; path: string })

/** Shows a call, or what has become known of one that is shown. */
export function startToolActivity(message: ChatMessage, call: ToolCall, at: number): ChatMessage {
  const reply = endThoughtsAndText(message, at)
  const index = reply.activity.findIndex(({ id, running }) => running && id === call.id)
  const known = reply.activity[index]
  if (known) return { ...reply, activity: reply.activity.with(index, { ...known, ...call }) }
  const nothingYet = call.kind === 'view' ? { found: true } : { exit: null, timedOut: false }
  const id = call.id || nextActivityId(reply, call.kind)
  return { ...reply, activity: [...reply.activity, { ...call, id, ...nothingYet, output: '', ...runningSince(at) }] }
}

export function finishCommandActivity(message: ChatMessage, run: ToolRun, at: number): ChatMessage {
  const { id, command, exit, timedOut, output } = run
  return finishTool(message, run, { id, kind: 'command', command, exit, timedOut, output, running: false }, at)
}

export function finishViewActivity(message: ChatMessage, run: ToolRun, at: number): ChatMessage {
  const { id, path, found } = run
  const output = run.output || (found ? '' : 'No such file.')
  return finishTool(message, run, { id, kind: 'view', path, found, output, running: false }, at)
}

/** Ends all that still runs; whatever has no result was interrupted. */
export function stopRunningActivity(message: ChatMessage, at: number): ChatMessage {
  const activity = stopItems(message.activity ?? [], at, true)
  return activity === message.activity ? message : { ...message, activity }
}

interface End {
  /** Null when the reply ends, but not its turn. */
  ending: string | null
  /** The whole answer, for a reply that has none yet. */
  text?: string
  at: number
}

export function finishStreamingMessage(message: ChatMessage, { ending, text = '', at }: End): ChatMessage {
  const isCutShort = ending === 'interrupted' || ending === 'failed'
  return {
    ...message,
    text: message.text || text,
    activity: stopItems(message.activity ?? [], at, isCutShort),
    durationMs: message.durationMs ?? activityDurationMs(message.startedAtMs, at),
    ending: ending ?? message.ending,
    streaming: false,
  }
}

/** Makes room for the last answer of a turn that has given another one before. */
export function endEarlierAnswer(message: ChatMessage, answer: string): ChatMessage {
  const text = saidBefore(answer, message.text)
  return text ? endText({ ...message, text }, message.activity ?? [], 0) : message
}

type Reply = ChatMessage & { readonly activity: readonly ActivityItem[] }

/** What was said so far becomes part of the activity, because something follows it. */
function endText(message: ChatMessage, items: readonly ActivityItem[], at: number): Reply {
  const { items: activity, text } = flushSaidText(message, items)
  return { ...message, activity, text, startedAtMs: message.startedAtMs ?? (at > 0 ? at : undefined) }
}

const endThoughtsAndText = (message: ChatMessage, at: number): Reply =>
  endText(message, closeRunningThoughts(message.activity ?? [], at), at)

const runningSince = (at: number) => ({ running: true, ...(at > 0 && { startedAtMs: at }) })

function finishTool(message: ChatMessage, run: ToolRun, ended: ActivityItem, at: number): ChatMessage {
  const reply = message.streaming ? endThoughtsAndText(message, at) : message
  const { activity = [] } = reply
  const sameId = activity.findLastIndex(({ id, kind }) => id === run.id && kind === ended.kind)
  const asksSame = ({ running, kind, command, path }: ActivityItem) =>
    running && kind === ended.kind && command === ended.command && path === ended.path
  const index = sameId >= 0 ? sameId : activity.findIndex(asksSame)
  const call = activity[index]
  return {
    ...reply,
    activity: call ? activity.with(index, { ...stopItem(call, at), ...ended }) : [...activity, ended],
    tools: [...message.tools, run],
  }
}

function stopItem(item: ActivityItem, at: number): ActivityItem {
  const durationMs = activityDurationMs(item.startedAtMs, at)
  return { ...item, running: false, ...(durationMs !== undefined && { durationMs }) }
}

function stopItems(items: readonly ActivityItem[], at: number, markUnfinished: boolean): readonly ActivityItem[] {
  if (!items.some(({ running }) => running)) return items
  return items.map((item) => {
    if (!item.running) return item
    const hasNoResult = item.kind === 'view' || (item.kind === 'command' && typeof item.exit !== 'number')
    return { ...stopItem(item, at), ...(markUnfinished && hasNoResult && { interrupted: true }) }
  })
}
