import { Effect } from 'effect'
import type { EngineApi, EngineSessionMessage, PromptFile } from '#platform/engine/index.ts'
import { notesAbove, typedPrompt, withoutRecall } from '#shared/text/prompt-context.ts'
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
  const prompt = { text, files: promptFiles(attachments) }
  const whole = isRetry ? yield* wholeAgain(engine, sessionID, prompt) : prompt
  yield* engine.sessions.prompt({ sessionID, ...whole, resume: false, accepted })
  const metadata = refusalMetadata(reason)
  if (reason) yield* engine.sessions.synthetic({ sessionID, text: '', resume: false, metadata })
  return sessionID
})

/** Attempts may have failed one after the other. */
const latestMessages = 50

interface PromptContent {
  readonly text: string
  readonly files: readonly PromptFile[]
}

/**
 * A prompt that is sent again takes the place of the session's last one, if no agent has said or done anything about that.
 * A page that has opened the chat anew knows only a part of it, so the fuller text and the fuller list of files count. The
 * notes above it stay, as no model has heard of them yet; knowledge of the project is looked up anew.
 */
export const wholeAgain = Effect.fnUntraced(function* (engine: EngineApi, sessionID: string, again: PromptContent) {
  const latest = yield* engine.sessions.context({ sessionID, last: latestMessages })
  const place = latest.findLastIndex(({ type }) => type === 'user')
  const before = latest[place]
  if (before?.type !== 'user' || !latest.slice(place + 1).every(isNoAnswer)) return again
  const replaces = before.id
  if (typedPrompt(before.text) !== typedPrompt(again.text)) return { ...again, replaces }

  const { files = [] } = before
  const [said, saidAgain] = [withoutRecall(before.text), withoutRecall(again.text)]
  const notes = new Set([...notesAbove(before.text), ...notesAbove(again.text)])
  return {
    text: [...notes, said.length > saidAgain.length ? said : saidAgain].join('\n\n'),
    files: files.length > again.files.length ? files : again.files,
    replaces,
  }
})

/** A summary neither: the retry takes its place, too, and the next one has all again. */
function isNoAnswer(message: EngineSessionMessage): boolean {
  if (message.type === 'assistant') return message.content.every(({ type }) => type === 'reasoning')
  return message.type !== 'synthetic' || message.metadata?.refusal !== undefined
}
