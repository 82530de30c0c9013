import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { truncateUtf8Bytes, utf8Bytes } from '#shared/text/bytes.ts'

/**
 * A turn that has ended, as the events that one write stores. A write has a size limit and a long turn can hold megabytes
 * of output, so every text gets a share of a budget. What doesn't fit is left out; how the turn ended never is.
 */

/** Of one event's text. */
export const TEXT_BYTES = 112_640
/** What the cloud keeps of a prompt, which is one event. */
export const storedPrompt = (text: string): string => truncateUtf8Bytes(text, TEXT_BYTES)

const TOTAL_BYTES = 524_288
const SMALLEST_TOTAL_BYTES = 131_072
const MOST_ITEMS = 250
/** Kept free for the rest of the write. */
const RESERVE_BYTES = 8192
/** What an event takes besides its texts. */
const EVENT_BYTES = 128
/** With less left, nothing more is added. */
const LEAST_BYTES = 256

export interface SyncEventInput {
  kind:
    | 'user_message'
    | 'thinking_delta'
    | 'text_delta'
    | 'tool_call'
    | 'tool_result'
    | 'completed'
    | 'failed'
    | 'cancelled'
  createdMs: number
  text?: string
  toolId?: string
  toolName?: string
  toolArgs?: string
  failed?: boolean
  stopReason?: string
}

export interface TurnEnding {
  text: string
  errorText: string
  ending: string
  createdMs: number
}

export interface EndedTurn extends TurnEnding {
  activity: readonly ActivityItem[]
  maxTotalBytes?: number
}

export function buildAssistantTurnEvents(turn: EndedTurn): readonly SyncEventInput[] {
  const { createdMs, maxTotalBytes = TOTAL_BYTES } = turn
  const items = turn.activity.slice(-MOST_ITEMS)
  const total = Math.max(SMALLEST_TOTAL_BYTES, maxTotalBytes) - RESERVE_BYTES
  const end = endingEvents({ ...turn, createdMs: createdMs + items.length + 1 }, total)
  const budget = Math.max(0, total - sizeOf(end))
  const share = Math.floor(budget / Math.max(1, items.length))

  const events: SyncEventInput[] = []
  let left = budget
  for (const [index, item] of items.entries()) {
    if (left < LEAST_BYTES) break
    const made = eventsOf(item, index + 1, createdMs + index + 1, { left, share })
    const size = sizeOf(made)
    if (size > left) continue
    events.push(...made)
    left -= size
  }
  return [...events, ...end]
}

/** Words that the last event can't hold, or that gave way to what has failed, come in pieces before it. */
function endingEvents(ending: TurnEnding, total: number): readonly SyncEventInput[] {
  const { createdMs, errorText, text } = ending
  const end = turnEndingEvent(ending)
  const hasFailed = end.kind === 'failed'
  if (!text.trim() || (hasFailed ? !errorText : end.text === text)) return [end]
  const last = hasFailed ? end : { ...end, text: '' }
  const pieces: SyncEventInput[] = []
  let rest = truncateUtf8Bytes(text, total - eventSizeEstimate(last) - RESERVE_BYTES)
  while (rest) {
    const piece = truncateUtf8Bytes(rest, TEXT_BYTES)
    pieces.push({ kind: 'text_delta', text: piece, createdMs })
    rest = rest.slice(piece.length)
  }
  return [...pieces, last]
}

/** All that is stored of a turn whose events were refused. */
export const minimalAssistantTurnEvents = (ending: TurnEnding): readonly SyncEventInput[] => [turnEndingEvent(ending)]

const cancelledEndings = ['interrupted', 'cancelled', 'stopped']
const failedEndings = [
  ...['error', 'failed', 'auth_required', 'usage_limit'],
  ...['dispatch_failed', 'timeout', 'bad_replies', 'no_capacity'],
]

export function turnEndingEvent({ text, errorText, ending, createdMs }: TurnEnding): SyncEventInput {
  const cut = (long: string) => truncateUtf8Bytes(long, TEXT_BYTES)
  const how = ending.trim().toLowerCase()
  if (cancelledEndings.includes(how)) {
    return { kind: 'cancelled', text: cut(text.trim() ? text : errorText), stopReason: 'cancelled', createdMs }
  }
  if (errorText || failedEndings.includes(how)) {
    const stopReason = how && how !== 'finished' ? how : 'failed'
    return { kind: 'failed', text: cut(errorText || text || 'Turn failed'), failed: true, stopReason, createdMs }
  }
  return { kind: 'completed', text: cut(text), stopReason: 'finished', createdMs }
}

export const eventSizeEstimate = ({ text = '', toolId = '', toolName = '', toolArgs = '' }: SyncEventInput): number =>
  EVENT_BYTES + utf8Bytes(text + toolId + toolName + toolArgs).length

const sizeOf = (events: readonly SyncEventInput[]) => events.reduce((sum, event) => sum + eventSizeEstimate(event), 0)

/** In bytes: what is left for all items, and the part of the budget that falls to each. */
interface Room {
  left: number
  share: number
}

function eventsOf(item: ActivityItem, place: number, createdMs: number, { left, share }: Room): SyncEventInput[] {
  const longestOutput = between(512, Math.floor(share / 2), 32_768)
  const longestInput = (most: number) => between(128, Math.floor(left / 4), most)
  const id = (prefix: string) => item.id || `${prefix}-${place}`

  switch (item.kind) {
    case 'thought':
    case 'said': {
      const longest = Math.min(between(1024, share, TEXT_BYTES), left - 160)
      const isSaid = item.kind === 'said'
      // The answer may follow at once.
      const text = item.text && truncateUtf8Bytes(isSaid ? `${item.text}\n\n` : item.text, longest)
      return text ? [{ kind: isSaid ? 'text_delta' : 'thinking_delta', text, createdMs }] : []
    }
    case 'command': {
      const tool = { toolId: id('cmd'), toolName: 'Bash', createdMs }
      const toolArgs = truncateUtf8Bytes(item.command ?? '', longestInput(16_384))
      const call: SyncEventInput = { kind: 'tool_call', ...tool, toolArgs }
      const longest = Math.min(longestOutput, left - eventSizeEstimate(call) - 256)
      const failed = item.timedOut === true || (typeof item.exit === 'number' && item.exit !== 0)
      return [call, { kind: 'tool_result', ...tool, text: truncateUtf8Bytes(item.output ?? '', longest), failed }]
    }
    case 'view': {
      const tool = { toolId: id('view'), toolName: 'Read', createdMs }
      const path = truncateUtf8Bytes(item.path ?? '', longestInput(8192))
      return [
        { kind: 'tool_call', ...tool, toolArgs: path },
        { kind: 'tool_result', ...tool, text: path, failed: item.found === false },
      ]
    }
    case 'subagent': {
      const tool = { toolId: id('subagent'), toolName: 'subagent', createdMs }
      const text = truncateUtf8Bytes(item.output ?? '', Math.min(longestOutput, Math.max(512, left - 512)))
      const failed = item.status === 'failed' || item.status === 'error'
      return [
        { kind: 'tool_call', ...tool, toolArgs: describeSubagent(item) },
        { kind: 'tool_result', ...tool, text, failed },
      ]
    }
  }
}

/** Whoever reads it needs whole JSON, so only the one text that can be long is cut. */
function describeSubagent({ subagentId, agent, description = '', directory, status }: ActivityItem): string {
  const told = { sessionId: subagentId, agent, description: truncateUtf8Bytes(description, 3072), directory, status }
  return JSON.stringify(told, (_, value) => value || undefined)
}

const between = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value))
