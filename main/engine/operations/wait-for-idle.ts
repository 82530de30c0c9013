import { Effect } from 'effect'
import type { EngineApi } from '#platform/engine/index.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { AgentTurnError } from '../errors.ts'
import { resolveConversationForSession, rootSession } from '../sessions.ts'
import { startEngine } from '../start.ts'
import { syncConversationMirror } from './conversation-mirror.ts'

/** How long the end of a turn may take to be told everywhere. */
const tellingPatience = '10 seconds'
const mostRounds = 16

/**
 * Done when a conversation has come to rest and its transcript is kept. Without a conversation: the shown session, or
 * all that run when none is shown.
 */
export const waitForIdle = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  conversationId = '',
): Effect.fn.Return<void, AgentTurnError> {
  const { engine } = ctx
  if (!engine) return
  for (const sessionId of sessionsOf(ctx, conversationId.trim())) {
    yield* Effect.mapError(
      engine.sessions.wait({ sessionID: sessionId }),
      ({ message }) => new AgentTurnError({ sessionId, message }),
    )
    const done = ctx.sessions.get(sessionId)?.turn?.done
    if (done)
      yield* Effect.timeoutOption(
        Effect.promise(() => done),
        tellingPatience,
      )
    yield* reportFailure('mirror-conversation')(syncConversationMirror(ctx, sessionId))
  }
})

function sessionsOf(ctx: EngineHostContext, conversationId: string): string[] {
  const one = conversationId ? ctx.conversations.get(conversationId)?.sessionId : ctx.activeSessionId
  if (one) return [one]
  return conversationId ? [] : [...ctx.sessions.values()].filter(({ turn }) => turn).map(({ id }) => id)
}

/** Done when nothing works for a conversation any more: a subagent that ends wakes up whoever has started it. */
export const waitForIdleTree = Effect.fnUntraced(function* (ctx: EngineHostContext, conversationId = '') {
  const engine = yield* startEngine(ctx)
  for (let round = 0; round < mostRounds; round++) {
    yield* waitForIdle(ctx, conversationId)
    const [root] = sessionsOf(ctx, conversationId.trim())
    const ends = root ? [...(yield* sessionEnds(ctx, engine, root)), ...(yield* externalEnds(ctx, root))] : []
    if (ends.length === 0) return
    yield* Effect.forEach(ends, reportFailure('wait-for-subagent'), { concurrency: 'unbounded', discard: true })
  }
})

/** Waits for what runs in a session and in those of its subagents. */
const sessionEnds = Effect.fnUntraced(function* (ctx: EngineHostContext, engine: EngineApi, root: string) {
  const running = Object.keys(yield* engine.sessions.active())
  return running.filter((id) => rootSession(ctx, id) === root).map((sessionID) => engine.sessions.wait({ sessionID }))
})

/** Waits for what outside agents do for the same conversation. */
const externalEnds = Effect.fnUntraced(function* (ctx: EngineHostContext, root: string) {
  const conversationId = resolveConversationForSession(ctx, root) || root
  const ends: Effect.Effect<void>[] = []
  for (const adapter of ctx.externalSubagentAdapters.filter(({ awaitIdle }) => awaitIdle)) {
    const listing = Effect.promise(() => adapter.listForConversation(conversationId))
    const subagents = (yield* reportFailure('list-subagents')(listing)) ?? []
    const running = subagents.filter(({ status }) => status === 'running')
    ends.push(...running.map(({ id }) => Effect.promise(async () => adapter.awaitIdle?.(id))))
  }
  return ends
})
