import { Effect } from 'effect'
import type { AssistantMessage, EngineApi, EngineError, EngineSessionMessage } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { withFastAnswer } from './fast-answers.ts'

/** What was said in a session, or what followed one of its messages. */
export const readTranscript = (engine: EngineApi, sessionID: string, after?: string) =>
  Effect.map(engine.sessions.context({ sessionID, after }), shownMessages)

/** So many messages are read at once until there is a prompt among them. */
const pieceSize = 200

export interface TranscriptEnd {
  readonly messages: readonly EngineSessionMessage[]
  /** The message that this begins with, when there is more before it. */
  readonly earlier?: string
  /** A turn that stood behind it was taken back, or what its last one did to files, and can be put back. */
  readonly canPutBack?: true
  /** Beside `canPutBack`: what that turn did to these files is still there, and can be taken back, too. */
  readonly unclearFiles?: readonly string[]
}

/** The end of what was said, or of what stands before a message. It begins with a prompt. */
export const readTranscriptEnd = Effect.fnUntraced(function* (
  engine: EngineApi,
  sessionID: string,
  before?: string,
): Effect.fn.Return<TranscriptEnd, EngineError> {
  let read: readonly EngineSessionMessage[] = []
  for (;;) {
    const piece = yield* engine.sessions.context({ sessionID, before: read[0]?.id ?? before, last: pieceSize })
    const prompt = piece.findIndex(({ type }) => type === 'user')
    read = [...piece, ...read]
    if (piece.length < pieceSize) return { messages: shownMessages(read) }
    if (prompt >= 0) return { messages: shownMessages(read.slice(prompt)), earlier: read[prompt]!.id }
  }
})

export const shownMessages = (messages: readonly EngineSessionMessage[]) => messages.flatMap(asShown)

/** Attempts that failed and were tried again aren't part of what was said. */
const asShown = (message: EngineSessionMessage): EngineSessionMessage[] =>
  isAnswer(message) && message.superseded ? [] : withoutPreemption(message).flatMap(withFastAnswer).map(withRefusal)

/** Notes beside a prompt why no model could take it. The engine knows only that nobody has answered. */
export const refusalMetadata = (reason: string) => ({ refusal: reason })

/** To the person that was a turn which has failed. */
function withRefusal(message: EngineSessionMessage): EngineSessionMessage {
  const reason = message.type === 'synthetic' ? textOf(message.metadata?.refusal) : undefined
  if (reason === undefined) return message
  return { type: 'idle', id: message.id, outcome: 'failed', error: { message: reason }, time: message.time }
}

/** Whether a request failed because it was cut off for a steer. */
export const isPreemption = (message = ''): boolean => message.includes('steer_preempted_idle_sample')

/**
 * The engine stores a turn that was cut off for a steer as a failed one. To the person it went on, and only that answer was
 * cut off.
 */
function withoutPreemption(message: EngineSessionMessage): EngineSessionMessage[] {
  if (!('error' in message) || !isPreemption(message.error?.message)) return [message]
  if (!isAnswer(message) || message.content.length === 0) return []
  const { error: _, ...said } = message
  return [{ ...said, finish: 'interrupted' }]
}

export const isAnswer = (message: EngineSessionMessage): message is AssistantMessage => message.type === 'assistant'

/** The text of an answer without its thoughts and deeds. */
export const answerText = ({ parts }: AssistantMessage): string =>
  parts
    .map(({ text }) => text)
    .join('')
    .trim()
