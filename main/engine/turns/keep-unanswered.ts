import { Effect } from 'effect'
import type { EngineApi, EngineSessionMessage } from '#platform/engine/index.ts'
import { reportFailure, runInBackground } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { refusalMetadata } from '../events/transcript.ts'
import { syncConversationMirror } from '../operations/conversation-mirror.ts'
import { conversationOf } from '../sessions.ts'
import { promptFiles } from './attachments.ts'
import { openSession } from './ensure-session.ts'
import type { UnansweredPrompt } from './prompt.ts'

/** What a person has written stays in its conversation, and so does the reason why nobody answers. */
export const keepUnanswered = (ctx: EngineHostContext, engine: EngineApi, prompt: UnansweredPrompt, reason = '') =>
  storeUnanswered(ctx, engine, prompt, reason).pipe(
    Effect.map((sessionID) => runInBackground(ctx, 'mirror-prompt', syncConversationMirror(ctx, sessionID))),
    Effect.tapError(({ code }) =>
      Effect.sync(() => {
        if (code === 'storage') conversationOf(ctx, prompt.conversationId).unstored.add({ prompt, reason })
      }),
    ),
    reportFailure('keep-prompt'),
  )

/**
 * Stores what a full disk has refused before anything else is said. Otherwise the next start of the program would find it
 * among what was accepted, and take it for the newest wish.
 */
export const storeRefused = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  conversationId: string,
) {
  const { unstored } = conversationOf(ctx, conversationId)
  for (const refused of unstored) {
    yield* Effect.catch(storeUnanswered(ctx, engine, refused.prompt, refused.reason), (error) =>
      // Any other failure means that it stands there already.
      error.code === 'storage' ? Effect.fail(error) : Effect.void,
    )
    unstored.delete(refused)
  }
})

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

/** A summary neither: the retry takes its place, too, and the next one has all again. */
function isNoAnswer(message: EngineSessionMessage): boolean {
  if (message.type === 'assistant') return message.content.every(({ type }) => type === 'reasoning')
  return message.type !== 'synthetic' || message.metadata?.refusal !== undefined
}
