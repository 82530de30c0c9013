import { set } from '#platform/page/index.ts'
import type { VoiceAction, VoiceTranscriptEntry } from '#shared/contracts/voice.ts'
import type { VoiceSessionEvent } from './gemini-live-voice-session.ts'

/** What was said and done in a call. */
export interface VoiceSessionSnapshot {
  readonly activity: 'connecting' | 'listening' | 'thinking' | 'speaking'
  /** Of whoever speaks, from 0 to 1. */
  readonly level: number
  /** The newest hundred. */
  readonly transcripts: readonly VoiceTranscriptEntry[]
  /** So many were begun, */
  readonly lineCount: number
  /** and so many of them before this turn. */
  readonly turnStart: number
  /** The account has something that the person has said. */
  readonly isNamed: boolean
  /** The newest forty, newest first. */
  readonly actions: readonly VoiceAction[]
  /** Why the person can only write. */
  readonly micNotice: string | null
  /** When the person was last heard, as long as no answer has come. */
  readonly lastUserSpeechMs: number | null
  /** From then to the first sound of the answer. */
  readonly ttfaMs: number | null
}

export const newConversation: VoiceSessionSnapshot = {
  activity: 'connecting',
  level: 0,
  transcripts: [],
  lineCount: 0,
  turnStart: 0,
  isNamed: false,
  actions: [],
  micNotice: null,
  lastUserSpeechMs: null,
  ttfaMs: null,
}

const MOST_LINES = 100
const MOST_ACTIONS = 40

/** The conversation after something has happened in the call. */
export function hear(
  conversation: VoiceSessionSnapshot,
  event: VoiceSessionEvent | { kind: 'replaced' },
  now: number,
): VoiceSessionSnapshot {
  const { activity } = conversation
  switch (event.kind) {
    case 'setup_complete':
      return set(conversation, { activity: 'listening' })
    case 'listening':
      if (activity === 'speaking') return conversation
      return set(event.isSpeech ? noteSpeech(conversation, now) : conversation, { level: event.level })
    case 'speaking':
      if (event.level > 0) return set(noteAnswer(conversation, now), { activity: 'speaking', level: event.level })
      return activity === 'speaking' ? set(conversation, { activity: 'listening', level: 0 }) : conversation
    case 'interaction_status':
      return /think|work|run/i.test(event.status) ? set(conversation, { activity: 'thinking' }) : conversation
    case 'input_transcription':
      return upsertTranscript(noteSpeech(conversation, now), 'user', event.text, now, event.replaces)
    case 'output_transcription':
      return upsertTranscript(conversation, 'assistant', event.text, now)
    case 'interrupted':
      return set(finalizeTranscript(noteSpeech(conversation, now)), { activity: 'listening' })
    case 'turn_complete': {
      const isWorking = conversation.actions.some(({ status }) => status === 'running')
      // What has come may still be heard for a while.
      const ended = set(finalizeTranscript(conversation), { lastUserSpeechMs: null })
      return activity === 'speaking' ? ended : set(ended, { activity: isWorking ? 'thinking' : 'listening' })
    }
    case 'tool_call': {
      const begun = event.calls.map(({ id, name }): VoiceAction => {
        const where = { targetView: null, targetProjectId: null, targetConversationId: null }
        return {
          id,
          toolName: name,
          title: toolTitleFromName(name),
          summary: 'Running...',
          status: 'running',
          startedAtMs: now,
          endedAtMs: null,
          ...where,
        }
      })
      const actions = [...begun, ...conversation.actions].slice(0, MOST_ACTIONS)
      return set(conversation, { activity: 'thinking', actions })
    }
    case 'tool_call_cancellation': {
      const cancelled = { status: 'cancelled', summary: 'Cancelled by interruption', endedAtMs: now } as const
      return event.ids.reduce((left, id) => endAction(left, id, cancelled), conversation)
    }
    case 'go_away': {
      const left = event.timeLeft ? ` in ${event.timeLeft}` : ''
      const notice = event.reason ?? `The service ends this conversation${left}.`
      return finalizeTranscript(upsertTranscript(finalizeTranscript(conversation), 'system', notice, now))
    }
    case 'no_microphone':
      return set(conversation, { micNotice: event.notice })
    case 'session_resumption':
    case 'turn_sound':
      return conversation
    case 'ended':
      return finalizeTranscript(conversation)
    // By another call, which knows nothing of the tools that run.
    case 'replaced': {
      const ids = conversation.actions.map(({ id }) => id)
      const left = hear(conversation, { kind: 'tool_call_cancellation', ids }, now)
      return set(finalizeTranscript(left), { activity: 'connecting', level: 0, micNotice: null })
    }
  }
}

const toolTitleFromName = (name: string) => name.replaceAll('_', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase())

export const noteSpeech = (conversation: VoiceSessionSnapshot, now: number) =>
  set(conversation, { lastUserSpeechMs: now })

const noteAnswer = (conversation: VoiceSessionSnapshot, now: number) =>
  conversation.lastUserSpeechMs === null
    ? conversation
    : set(conversation, { ttfaMs: Math.max(0, now - conversation.lastUserSpeechMs), lastUserSpeechMs: null })

/** A tool call that has ended. One that was withdrawn stays so. */
export function endAction(
  conversation: VoiceSessionSnapshot,
  id: string,
  end: Partial<VoiceAction>,
): VoiceSessionSnapshot {
  const actions = conversation.actions.map((action) =>
    action.id === id && action.status === 'running' ? { ...action, ...end } : action,
  )
  return set(conversation, { actions })
}

/** The chat that the assistant has begun is over. */
export const nameEnd = (conversation: VoiceSessionSnapshot, chatId: string): VoiceSessionSnapshot =>
  set(conversation, {
    actions: conversation.actions.map((action) =>
      action.toolName === 'start_coding_chat' && action.targetConversationId === chatId
        ? { ...action, summary: 'Ended' }
        : action,
    ),
  })

/** Adds a text to the line that its speaker has begun. The service sends some texts piece by piece, others anew. */
export function upsertTranscript(
  conversation: VoiceSessionSnapshot,
  role: VoiceTranscriptEntry['role'],
  text: string,
  now: number,
  replaces = false,
): VoiceSessionSnapshot {
  const { lineCount, transcripts } = conversation
  const last = transcripts.at(-1)
  if (last && last.role === role && !last.final) {
    const isWhole = replaces || text.startsWith(last.text)
    return set(conversation, {
      transcripts: transcripts.with(-1, { ...last, text: isWhole ? text : last.text + text }),
    })
  }
  if (!text.trim()) return conversation
  const line = { id: `line-${lineCount}`, role, text, final: false, timestampMs: now }
  const ended = finalizeTranscript(conversation).transcripts
  return set(conversation, { transcripts: [...ended, line].slice(-MOST_LINES), lineCount: lineCount + 1 })
}

function finalizeTranscript(conversation: VoiceSessionSnapshot): VoiceSessionSnapshot {
  const last = conversation.transcripts.at(-1)
  if (!last || last.final) return conversation
  return set(conversation, { transcripts: conversation.transcripts.with(-1, { ...last, final: true }) })
}
