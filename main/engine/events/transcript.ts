import { Effect } from 'effect'
import type { AssistantMessage, EngineApi, EngineSessionMessage } from '#platform/engine/index.ts'

/** What was said in a session. Attempts that failed and were tried again aren't part of it. */
export const readTranscript = (engine: EngineApi, sessionID: string) =>
  Effect.map(engine.sessions.context({ sessionID }), (messages) =>
    messages.filter((message) => !(isAnswer(message) && message.superseded)).flatMap(withoutPreemption),
  )

/** Whether a request failed because it was cut off for a steer. */
export const isPreemption = (message = ''): boolean => message.includes('steer_preempted_idle_sample')

/** The engine stores a turn that was cut off for a steer as a failed one. To the person it went on. */
function withoutPreemption(message: EngineSessionMessage): EngineSessionMessage[] {
  if (!('error' in message) || !isPreemption(message.error?.message)) return [message]
  if (!isAnswer(message) || message.content.length === 0) return []
  const { error: _, ...said } = message
  return [said]
}

export const isAnswer = (message: EngineSessionMessage): message is AssistantMessage => message.type === 'assistant'

/** The text of an answer without its thoughts and deeds. */
export const answerText = ({ parts }: AssistantMessage): string =>
  parts
    .map(({ text }) => text)
    .join('')
    .trim()
