/*
 * Turns a chat's messages into the result of a voice tool: a title and a summary for the person
 * and, for the assistant, the status, the last error and the newest messages, cut short. A chat
 * whose state is at hand goes straight to `tellChat` with its flags. One that had to be loaded
 * comes by way of `tellLoadedChat`, which passes no flags, so that it counts as idle.
 */
import type { ConversationLoadResult } from '../../app/model/results.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { countOf } from '../../base/format.ts'
import type { NamedChat } from './find-named.ts'
import { failed, type VoiceToolResult } from './tool.ts'

const MOST_MESSAGES = 10
const LONGEST_MESSAGE = 600
const LAST_STEPS = 4

interface ChatState {
  readonly messages: readonly AppMessage[]
  readonly submitting?: boolean
  readonly streaming?: boolean
}

/** Tells the assistant what was said last in a chat, and whether it still goes on. */
export function tellChat({ id, title }: NamedChat, { messages, streaming, submitting }: ChatState): VoiceToolResult {
  const status = streaming ? 'streaming' : submitting ? 'submitting' : 'idle'
  const errorText = messages.at(-1)?.errorText.trim()
  // An error shows in the summary only when the chat is idle, though `result` carries it in any
  // case. A chat without messages leaves undefined here, which `state || ''` keeps out of the
  // summary.
  const state = status === 'idle' ? errorText && ' (error)' : ` (${status})`
  return {
    title: `Read “${title}”`,
    summary: countOf(messages.length, 'message') + (state || ''),
    targetConversationId: id,
    result: {
      conversationId: id,
      title,
      status,
      ...(errorText && { errorText }),
      messages: messages.slice(-MOST_MESSAGES).map((message) => ({
        role: message.role,
        text: textOf(message).slice(0, LONGEST_MESSAGE),
      })),
    },
  }
}

export const tellLoadedChat = (chat: NamedChat, { messages, ok }: ConversationLoadResult): VoiceToolResult =>
  ok
    ? tellChat(chat, { messages })
    : failed(`Read chat: ${chat.title}`, 'Could not load conversation.', { conversationId: chat.id })

/** A reply that only works, or has failed, says so. */
function textOf({ activity, errorText, rawText, streaming }: AppMessage): string {
  // What was written wins over an error, and an error over the steps.
  if (rawText.trim()) return rawText.trim()
  if (errorText.trim()) return `[Error: ${errorText.trim()}]`
  if (activity.length === 0) return streaming ? '[Starting...]' : ''
  // Of six steps the last four are told, each by the first of these that is not blank.
  const steps = activity.slice(-LAST_STEPS).flatMap(({ command, description, kind, path }) => {
    return description?.trim() || command?.trim() || path?.trim() || kind
  })
  return `[${streaming ? 'Working in progress' : 'Completed steps'}: ${steps.join(', ')}]`
}
