import { Effect } from 'effect'
import type { AssistantMessage, EngineApi, EngineSessionMessage } from '#platform/engine/index.ts'

/** What was said in a session. Attempts that failed and were tried again aren't part of it. */
export const readTranscript = (engine: EngineApi, sessionID: string) =>
  Effect.map(engine.sessions.context({ sessionID }), (messages) =>
    messages.filter((message) => !(isAnswer(message) && message.superseded)),
  )

export const isAnswer = (message: EngineSessionMessage): message is AssistantMessage => message.type === 'assistant'

/** The text of an answer without its thoughts and deeds. */
export const answerText = ({ parts }: AssistantMessage): string =>
  parts
    .map(({ text }) => text)
    .join('')
    .trim()
