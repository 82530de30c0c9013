import { set } from '#platform/page/index.ts'
import type { VoiceAction, VoiceTranscriptEntry } from '#shared/contracts/voice.ts'
import type { CallEvent } from './call.ts'

/** What was said and done in a call. */
export interface Conversation {
  readonly activity: 'connecting' | 'listening' | 'thinking' | 'speaking'
  /** Of whoever speaks, from 0 to 1. */
  readonly level: number
  /** The newest hundred. */
  readonly lines: readonly VoiceTranscriptEntry[]
  /** So many were begun, */
  readonly lineCount: number
  /** and so many of them before this turn. */
  readonly turnStart: number
  /** The newest forty, newest first. */
  readonly actions: readonly VoiceAction[]
  /** Why the person can only write. */
  readonly micNotice: string | null
}

export const newConversation: Conversation = {
  activity: 'connecting',
  level: 0,
  lines: [],
  lineCount: 0,
  turnStart: 0,
  actions: [],
  micNotice: null,
}

const MOST_LINES = 100
const MOST_ACTIONS = 40

/** The conversation after something has happened in the call. */
export function hear(conversation: Conversation, event: CallEvent | { kind: 'replaced' }, now: number): Conversation {
  const { activity } = conversation
  switch (event.kind) {
    case 'ready':
      return set(conversation, { activity: 'listening' })
    case 'listening':
      return activity === 'speaking' ? conversation : set(conversation, { level: event.level })
    case 'speaking':
      if (event.level > 0) return set(conversation, { activity: 'speaking', level: event.level })
      return activity === 'speaking' ? set(conversation, { activity: 'listening', level: 0 }) : conversation
    case 'thinking':
      return set(conversation, { activity: 'thinking' })
    case 'heard':
      return say(conversation, 'user', event.text, now, event.interim)
    case 'said':
      return say(conversation, 'assistant', event.text, now)
    case 'interrupted':
      return set(endLine(conversation), { activity: 'listening' })
    case 'turn_ended': {
      const isWorking = conversation.actions.some(({ status }) => status === 'running')
      // What has come may still be heard for a while.
      return activity === 'speaking'
        ? endLine(conversation)
        : set(endLine(conversation), { activity: isWorking ? 'thinking' : 'listening' })
    }
    case 'tools_called': {
      const begun = event.calls.map(({ id, name }): VoiceAction => {
        const title = name.replaceAll('_', ' ')
        const where = { targetView: null, targetProjectId: null, targetConversationId: null }
        return {
          id,
          toolName: name,
          title: title.charAt(0).toUpperCase() + title.slice(1),
          summary: '',
          status: 'running',
          startedAtMs: now,
          endedAtMs: null,
          ...where,
        }
      })
      const actions = [...begun, ...conversation.actions].slice(0, MOST_ACTIONS)
      return set(conversation, { activity: 'thinking', actions })
    }
    case 'tools_cancelled':
      return event.ids.reduce((left, id) => endAction(left, id, { status: 'cancelled', endedAtMs: now }), conversation)
    case 'ends_soon': {
      const left = event.timeLeft ? ` in ${event.timeLeft}` : ''
      return endLine(say(endLine(conversation), 'system', `The service ends this conversation${left}.`, now))
    }
    case 'no_microphone':
      return set(conversation, { micNotice: `No microphone (${event.reason}). Write instead.` })
    case 'ended':
      return endLine(conversation)
    // By another call, which knows nothing of the tools that run.
    case 'replaced': {
      const ids = conversation.actions.map(({ id }) => id)
      const left = hear(conversation, { kind: 'tools_cancelled', ids }, now)
      return set(endLine(left), { activity: 'connecting', level: 0, micNotice: null })
    }
  }
}

/** A tool call that has ended. One that was withdrawn stays so. */
export function endAction(conversation: Conversation, id: string, end: Partial<VoiceAction>): Conversation {
  const actions = conversation.actions.map((action) =>
    action.id === id && action.status === 'running' ? { ...action, ...end } : action,
  )
  return set(conversation, { actions })
}

/** The chat that a tool call has begun is over. */
export const nameEnd = (conversation: Conversation, chatId: string): Conversation =>
  set(conversation, {
    actions: conversation.actions.map((action) =>
      action.targetConversationId === chatId ? { ...action, summary: 'Ended' } : action,
    ),
  })

/** Adds a text to the line that its speaker has begun. The service sends some texts piece by piece, others anew. */
export function say(
  conversation: Conversation,
  role: VoiceTranscriptEntry['role'],
  text: string,
  now: number,
  isInterim = false,
): Conversation {
  const { lineCount, lines } = conversation
  const last = lines.at(-1)
  if (last && last.role === role && !last.final) {
    const isWhole = isInterim || text.startsWith(last.text)
    return set(conversation, { lines: lines.with(-1, { ...last, text: isWhole ? text : last.text + text }) })
  }
  if (!text.trim()) return conversation
  const line = { id: `line-${lineCount}`, role, text, final: false, timestampMs: now }
  const ended = endLine(conversation).lines
  return set(conversation, { lines: [...ended, line].slice(-MOST_LINES), lineCount: lineCount + 1 })
}

function endLine(conversation: Conversation): Conversation {
  const last = conversation.lines.at(-1)
  if (!last || last.final) return conversation
  return set(conversation, { lines: conversation.lines.with(-1, { ...last, final: true }) })
}
