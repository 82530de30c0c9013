/*
 * Finds or creates the engine session of a conversation and readies it for a prompt.
 * `ensureSession` and `inSession` go through `prepareSession`, which brings a known session to the
 * wished folder, model and agent, while `openSession` stops after `findOrCreate`. All of them hold
 * `ctx.sessionLock` meanwhile. Work given to `inSession` runs under that permit too, so it must
 * not call these functions again, or it would wait for itself.
 */
import { Effect } from 'effect'
import type { EngineApi, EngineError } from '#platform/engine/index.ts'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { logNonFatalErrorEffect } from '#shared/text/non-fatal-effect.ts'
import type { Place } from '../../memory/host-stores.ts'
import type { EngineHostContext, HostSession } from '../context.ts'
import { placeOfSession } from '../place.ts'
import {
  bindConversation,
  directoryOf,
  findConversationSession,
  newConversationMetadata,
  sessionOf,
} from '../sessions.ts'
import type { SessionWish } from './prompt.ts'
import { tellRecall } from './recall.ts'

/**
 * The session for the next turn of a conversation, in the wished folder and with the wished model and agent. One at a
 * time: two first prompts of a conversation must not get two sessions.
 */
export const ensureSession = (ctx: EngineHostContext, engine: EngineApi, wish: SessionWish) =>
  inSession(ctx, engine, wish, Effect.succeed)

/** The same, with something that comes before the next prompt. */
export const inSession = <A, E>(
  ctx: EngineHostContext,
  engine: EngineApi,
  wish: SessionWish,
  work: (sessionId: string) => Effect.Effect<A, E>,
) => ctx.sessionLock.withPermit(Effect.flatMap(prepareSession(ctx, engine, wish), work))

/** The session of a conversation, made if need be. Its folder, model and agent stay. */
export const openSession = (ctx: EngineHostContext, engine: EngineApi, wish: SessionWish) =>
  ctx.sessionLock.withPermit(Effect.map(findOrCreate(ctx, engine, wish), ({ sessionID }) => sessionID))

const prepareSession = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  wish: SessionWish,
): Effect.fn.Return<string, EngineError> {
  const { conversationId, isBehind } = wish
  const { agent, isKnown, location, model, place, sessionID } = yield* findOrCreate(ctx, engine, wish)
  const session = sessionOf(ctx, sessionID)
  // `findOrCreate` settles new sessions only, since `openSession` must leave a known one where it
  // is. Here the known one follows the wish as well.
  settle(session, place)
  session.model = wish.model
  // The session becomes the active one if its conversation already is, or if none is and the wish
  // isn't behind. With `a` active, a prompt for `b` leaves both fields alone.
  if (ctx.activeConversationId === conversationId || (!ctx.activeConversationId && !isBehind)) {
    ctx.activeConversationId = conversationId
    ctx.activeSessionId = sessionID
  }

  // A new session got its location, model and agent when it was created.
  if (isKnown) {
    yield* engine.sessions.move({ sessionID, location })
    yield* engine.sessions.switchModel({ sessionID, model })
    // A failed switch of the agent is only logged and the prompt goes on. A failed move or model
    // switch fails the whole preparation.
    if (agent)
      yield* Effect.catch(engine.sessions.switchAgent({ sessionID, agent }), (error) =>
        logNonFatalErrorEffect('engine', error, 'switch-agent'),
      )
  }
  return sessionID
})

const findOrCreate = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  { conversationId, ...wish }: SessionWish,
) {
  const known = conversationId ? yield* findConversationSession(ctx, engine, conversationId) : looseSession(ctx)
  const place = yield* placeOfSession(ctx, engine, { conversationId, cwd: wish.cwd })
  const location = { directory: directoryOf(place) }
  const agent = wish.agent?.trim() || undefined
  const model = toEngineModelRef(wish.model)

  // Without `autoTitle`, the id `abcdef1234567890` gives the title `Vantrel abcdef123456`; an
  // empty id leaves just `Vantrel`.
  const sessionID =
    known ??
    (yield* engine.sessions.create({
      location,
      ...(!ctx.options.autoTitle && { title: `Vantrel ${conversationId.slice(0, 12)}`.trim() }),
      ...(conversationId && { metadata: newConversationMetadata(ctx, conversationId, place) }),
      agent,
      model,
    })).id

  if (conversationId) bindConversation(ctx, conversationId, sessionID)
  const session = sessionOf(ctx, sessionID)
  // Without this mark, `emitTurnStatus` stays silent about the session.
  session.managed = true
  if (!known) settle(session, place)
  // Told before the id is handed out, and so before the prompt that follows.
  if (wish.recall?.length) yield* tellRecall(engine, sessionID, wish.recall)
  return { sessionID, isKnown: known !== null, agent, location, model, place }
})

function settle(session: HostSession, { folder, isForeign }: Place): void {
  session.cwd = folder
  session.isForeign = isForeign
}

/** The session of prompts that belong to no conversation. */
function looseSession(ctx: EngineHostContext): string | null {
  const id = ctx.activeSessionId
  // An active session that is bound to a conversation isn't reused here; null makes `findOrCreate`
  // create a new one.
  return id && !sessionOf(ctx, id).conversationId ? id : null
}
