/*
 * Stores an exchange that no model took part in as one synthetic message in the session of its
 * conversation. Prompt, reply and stats travel in the metadata, while the note is the message's
 * own text. The engine has to run first, and the mirror is synced last, only after the message was
 * stored.
 */
import { Effect } from 'effect'
import type { TurnStats } from '#shared/contracts/turn-stats.ts'
import type { EngineHostContext } from '../context.ts'
import { fastAnswerMetadata } from '../events/fast-answers.ts'
import { syncConversationMirror } from '../operations/conversation-mirror.ts'
import { startEngine } from '../start.ts'
import { inSession } from './ensure-session.ts'
import type { SessionWish } from './prompt.ts'

/** Adds an exchange without a model to the session, so that it is there when the conversation is opened again. */
export const keepFastAnswer = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  wish: SessionWish,
  said: {
    readonly prompt: string
    readonly accepted?: string
    readonly text: string
    readonly note: string
    readonly stats: TurnStats
  },
) {
  const engine = yield* startEngine(ctx)
  const metadata = fastAnswerMetadata({ prompt: said.prompt, reply: said.text, stats: said.stats })
  // The callback hands the id back, since the mirror sync below needs it.
  const sessionID = yield* inSession(ctx, engine, wish, (sessionID) =>
    Effect.as(
      engine.sessions.synthetic({ sessionID, text: said.note, resume: false, metadata, accepted: said.accepted }),
      sessionID,
    ),
  )
  yield* syncConversationMirror(ctx, sessionID)
})
