import { type Fresh, set } from '#platform/page/index.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { DEFAULT_VOICE_MODEL, type VoiceAction } from '#shared/contracts/voice.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { SaveAppAssistantTurn, SaveAppUserMessage } from '../../app/model/commands/turns.ts'
import { conversationTitleFromText } from '../../session/conversation-title.ts'
import type { VoiceSessionSnapshot } from './voice-session-snapshot.ts'

const MODEL = `google/${DEFAULT_VOICE_MODEL}`

/**
 * Keeps what was said since the last time in the account's conversations, as if it had been written. A turn that only
 * called tools goes on with what the assistant says about them.
 */
export function saveVoiceTurn(
  conversation: VoiceSessionSnapshot,
  chatId: string,
  { authState, cwd }: AppModel,
  fresh: Fresh,
  { isLast = false } = {},
) {
  const { actions, isNamed, lineCount, transcripts, turnStart } = conversation
  // What is said without an account is kept nowhere, also when there is one later.
  if (authState !== 'signed_in') return [set(conversation, { turnStart: lineCount })] as const
  const said = lineCount > turnStart ? transcripts.slice(turnStart - lineCount) : []
  const textOf = (speaker: string) =>
    said.flatMap(({ role, text }) => (role === speaker ? [text.trim()] : [])).join('\n')
  const [asked, answered] = [textOf('user'), textOf('assistant')]
  const begunAt = said[0]?.timestampMs ?? 0
  const done = said.length > 0 ? actions.filter(({ startedAtMs }) => startedAtMs >= begunAt) : []
  const isAnswered = answered !== '' || (isLast && done.length > 0)
  // A connection may break before the answer.
  if (!isAnswered && !(isLast && asked !== '')) return [conversation] as const

  const turnId = fresh.uuid()
  const common = { conversationId: chatId, turnId, cwd, model: MODEL }
  return [
    set(conversation, { turnStart: lineCount, isNamed: isNamed || asked !== '' }),
    asked !== '' &&
      SaveAppUserMessage({
        ...common,
        text: asked,
        ...(!isNamed && { title: conversationTitleFromText(asked) }),
      }),
    isAnswered &&
      SaveAppAssistantTurn({
        ...common,
        text: answered,
        errorText: '',
        ending: 'finished',
        activity: done.map(activityOf).reverse(),
      }),
  ] as const
}

function activityOf({ endedAtMs, id, startedAtMs, status, summary, title }: VoiceAction): ActivityItem {
  const isRunning = status === 'running'
  const hasFailed = !isRunning && status !== 'done'
  return {
    id,
    kind: 'command',
    command: title,
    output: summary,
    startedAtMs,
    running: isRunning,
    status: isRunning ? 'running' : hasFailed ? 'error' : 'completed',
    // The account keeps no status of a command, but how it has ended.
    ...(hasFailed && { exit: 1 }),
    durationMs: (endedAtMs ?? startedAtMs) - startedAtMs,
  }
}
