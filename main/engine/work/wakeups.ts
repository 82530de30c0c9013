import { Effect } from 'effect'
import type { EngineApi } from '#platform/engine/index.ts'
import { trimmedTextOf } from '#shared/json/fields.ts'
import type { EngineHostContext } from '../context.ts'
import { readTranscript } from '../events/transcript.ts'
import { buildSessionWakeups } from '../events/wakeups.ts'
import { conversationMetadataKey, findConversationSession, resolveConversationForSession } from '../sessions.ts'

/** Tells pages what a session did by itself. With `notify` it's news, else a list that is read again. */
export const syncSessionWakeups = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  sessionId: string,
  notify: boolean,
) {
  const conversationId = resolveConversationForSession(ctx, sessionId)
  const wakeups = buildSessionWakeups(yield* readTranscript(engine, sessionId))
  if (conversationId && wakeups.length > 0) {
    ctx.emit({ kind: 'session_wakeups_sync', conversationId, sessionId, wakeups, notify })
  }
})

/** A turn has ended that the host knew nothing of. It may belong to a conversation that nobody has opened since the start. */
export const meetSession = Effect.fnUntraced(function* (ctx: EngineHostContext, engine: EngineApi, sessionID: string) {
  const { metadata } = yield* engine.sessions.get({ sessionID })
  const conversationId = trimmedTextOf(metadata[conversationMetadataKey])
  if (!conversationId) return
  const sessionId = yield* findConversationSession(ctx, engine, conversationId)
  if (sessionId === sessionID) yield* syncSessionWakeups(ctx, engine, sessionID, true)
})
