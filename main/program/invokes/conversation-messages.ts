import type { AssistantMessage, EngineSessionMessage, PromptFile } from '#platform/engine/index.ts'
import type { SessionWakeup } from '#shared/contracts/agent-work.ts'
import type { ChatMessage } from '#shared/contracts/chat-session.ts'
import { type FileAttachment, type ImageAttachment, ImageMimeType } from '#shared/contracts/composer-payload.ts'
import { cloudProviderId } from '#shared/models/cloud-models.ts'
import { withoutRecall } from '#shared/text/prompt-context.ts'
import { timelineOf } from '../../engine/events/activity.ts'
import { fastAnswerStats } from '../../engine/events/fast-answers.ts'
import { isAnswer } from '../../engine/events/transcript.ts'
import { buildSessionWakeups } from '../../engine/events/wakeups.ts'

/** What an agent did and said at a stretch. */
interface Reply {
  readonly answers: readonly [AssistantMessage, ...AssistantMessage[]]
  /** Null while it goes on. */
  readonly ending: string | null
  readonly endedAt: number
}
/** A turn that failed before anybody had said a word. */
interface Refusal {
  readonly refused: Extract<EngineSessionMessage, { type: 'idle' }>
}
type Prompt = Extract<EngineSessionMessage, { type: 'user' }>
type Message = Omit<ChatMessage, 'turn' | 'thinking' | 'tools'>

/** A stored transcript as a chat shows it. With `isRunning`, the last reply is still under way; without `isEnd`, more follows. */
export function conversationMessages(
  transcript: readonly EngineSessionMessage[],
  { isEnd = true, isRunning = false } = {},
): ChatMessage[] {
  const wakeups = new Map(buildSessionWakeups(transcript).map((wakeup) => [wakeup.id, wakeup]))
  const parts = exchange(transcript, isRunning)
  const messages = parts.map((part) =>
    'answers' in part
      ? replyMessage(part, wakeups.get(part.answers[0].id))
      : 'refused' in part
        ? refusalMessage(part)
        : promptMessage(part),
  )
  const last = parts.at(-1)
  if (isEnd && last && 'text' in last) messages.push(missingReply(last, isRunning))
  return messages
    .filter((message) => message !== null)
    .map((message, index) => ({ ...message, turn: index + 1, thinking: '', tools: [] }))
}

/** The turn went on or ended well, but not this answer. */
const cutOffs = ['length', 'content_filter', 'interrupted']

const endings = { succeeded: 'finished', failed: 'error', interrupted: 'interrupted' }

function exchange(transcript: readonly EngineSessionMessage[], isRunning: boolean): (Prompt | Reply | Refusal)[] {
  const parts: (Prompt | Reply | Refusal)[] = []
  let answers: AssistantMessage[] = []
  const endReply = (ending: string | null, endedAt: number) => {
    const [first, ...others] = answers
    if (first) parts.push({ answers: [first, ...others], ending, endedAt })
    answers = []
  }
  for (const message of transcript) {
    if (isAnswer(message)) answers.push(message)
    else if (message.type === 'idle') {
      if (answers.length === 0 && message.error) parts.push({ refused: message })
      endReply(endings[message.outcome], message.time.created)
    } else if (message.type === 'user') {
      endReply('finished', message.time.created)
      parts.push(message)
    }
  }
  const { created = 0, completed = created } = answers.at(-1)?.time ?? {}
  endReply(isRunning ? null : 'finished', completed)
  return parts
}

/** Null for a turn in which the agent only took note of something. */
function replyMessage({ answers, ending, endedAt }: Reply, wakeup?: SessionWakeup): Message | null {
  if (wakeup?.acknowledgedQuietly) return null
  const { id, time } = answers[0]
  const { error, finish, model } = answers.at(-1)!
  const stats = fastAnswerStats(answers[0])
  const { activity, reply } = wakeup ? { ...wakeup, reply: wakeup.text } : timelineOf(id, answers)
  return {
    // Pages are also told of what an agent began by itself, and find it again by this id.
    id: wakeup ? `msg-wakeup-${id}` : id,
    role: 'assistant',
    text: reply,
    activity,
    ...(model.id && { model: model.providerID === cloudProviderId ? model.id : `${model.providerID}/${model.id}` }),
    startedAtMs: time.created,
    ...(stats && { stats }),
    ...(ending && { durationMs: Math.max(0, endedAt - time.created) }),
    ending: ending === 'finished' && finish && cutOffs.includes(finish) ? finish : ending,
    ...(ending === 'error' && error && { errorText: error.message }),
    streaming: ending === null,
  }
}

const refusalMessage = ({ refused: { id, error, time } }: Refusal): Message => ({
  id,
  role: 'assistant',
  text: '',
  startedAtMs: time.created,
  durationMs: 0,
  ending: 'error',
  errorText: error?.message ?? '',
  streaming: false,
})

/** To a prompt that the agent has said nothing to yet, or never will. By this a person can take the prompt back. */
const missingReply = ({ id, time }: Prompt, isRunning: boolean): Message => ({
  id: `${id}-reply`,
  role: 'assistant',
  text: '',
  startedAtMs: time.created,
  ending: isRunning ? null : 'interrupted',
  streaming: isRunning,
})

function promptMessage({ files = [], id, text }: Prompt): Message {
  const sent = files.map((file, index) => attachmentOf(`${id}-${index + 1}`, file))
  return {
    id,
    role: 'user',
    // Behind it may stand documents that the person attached.
    text: withoutRecall(text).replace(/\n\n<attached_context>\n[\s\S]*<\/attached_context>$/, ''),
    attachments: sent.filter((file) => 'data' in file),
    fileAttachments: sent.filter((file) => 'category' in file),
    ending: null,
    streaming: false,
  }
}

function attachmentOf(id: string, { name, uri }: PromptFile): ImageAttachment | FileAttachment {
  const [, type = '', data = ''] = /^data:([^;,]*)[^,]*,(.*)$/s.exec(uri) ?? []
  const mimeType = ImageMimeType.literals.find((known) => known === type)
  if (mimeType) return { id, name, mimeType, data }
  const sizeBytes = Buffer.byteLength(data, 'base64')
  return { id, name, mimeType: type, sizeBytes, category: 'pdf', dataBase64: data, status: 'ready' }
}
