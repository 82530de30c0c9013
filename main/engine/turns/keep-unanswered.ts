import { Effect } from 'effect'
import type { EngineApi, EngineSessionMessage } from '#platform/engine/index.ts'
import { reportFailure, runInBackground } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { refusalMetadata } from '../events/transcript.ts'
import { syncConversationMirror } from '../operations/conversation-mirror.ts'
import { promptFiles } from './attachments.ts'
import { openSession } from './ensure-session.ts'
import type { UnansweredPrompt } from './prompt.ts'

/** What a person has written stays in its conversation, and so does the reason why nobody answers. */
export const keepUnanswered = (ctx: EngineHostContext, engine: EngineApi, prompt: UnansweredPrompt, reason = '') =>
  reportFailure('keep-prompt')(
    Effect.map(storeUnanswered(ctx, engine, prompt, reason), (sessionID) =>
      runInBackground(ctx, 'mirror-prompt', syncConversationMirror(ctx, sessionID)),
    ),
  )

export const storeUnanswered = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  { accepted, attachments, isRetry, text, ...wish }: UnansweredPrompt,
  reason: string,
) {
  const sessionID = yield* openSession(ctx, engine, wish)
  const replaces = isRetry ? yield* findUnanswered(engine, sessionID) : undefined
  const files = promptFiles(attachments)
  yield* engine.sessions.prompt({ sessionID, text, files, resume: false, accepted, replaces })
  const metadata = refusalMetadata(reason)
  if (reason) yield* engine.sessions.synthetic({ sessionID, text: '', resume: false, metadata })
  return sessionID
})

/** Attempts may have failed one after the other. */
const latestMessages = 50

/** The session's last prompt, if no agent has said or done anything about it. */
export const findUnanswered = Effect.fnUntraced(function* (engine: EngineApi, sessionID: string) {
  const latest = yield* engine.sessions.context({ sessionID, last: latestMessages })
  const place = latest.findLastIndex(({ type }) => type === 'user')
  return latest.slice(place + 1).every(isNoAnswer) ? latest[place]?.id : undefined
})

function isNoAnswer(message: EngineSessionMessage): boolean {
  if (message.type === 'assistant') return message.content.every(({ type }) => type === 'reasoning')
  return message.type === 'synthetic' ? message.metadata?.refusal !== undefined : message.type !== 'compaction'
}
