import { Effect } from 'effect'
import type { EngineApi, EngineError, EngineSessionMessage } from '#platform/engine/index.ts'
import { cloudProviderId, defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { type EngineModelRef, toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { ERGO_MODEL_OPTION_ID, isErgoRemoteModelId, isQwen4ModelId } from '#shared/models/model-ids.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { modelIsAway } from '#shared/text/turn-refusals.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { AgentTurnError } from '../errors.ts'
import type { TavikUnavailableFallback } from '../options.ts'
import { resolveConversationForSession, sessionOf } from '../sessions.ts'
import { emitTurnStatus } from './active-turn.ts'

/**
 * Sees to it, before a turn begins, that somebody answers it. A server on this computer is started if need be, one that the
 * person has named is asked: only then it's known which model answers, how much that holds, and whether it can use tools.
 */
export const ensureInferenceRoute = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  sessionId: string,
  model: EngineModelRef,
): Effect.fn.Return<void, AgentTurnError | EngineError> {
  const { agentTavik, quorlix } = ctx.options
  const startQwen4 = agentTavik?.ensureQwen4ServerBaseUrl ?? quorlix?.ensureQwen4ServerBaseUrl
  if (model.providerID === 'agent-tavik' && startQwen4) return yield* findTavik(ctx, engine, sessionId, startQwen4)
  if (model.providerID !== 'quorlix') return
  // The request asks again, and says what's wrong.
  if (isQwen4ModelId(model.id) && startQwen4) yield* errorOf(ctx, sessionId, startQwen4)
  if (isErgoRemoteModelId(model.id)) yield* asked('ergo-server', async () => quorlix?.askErgoServer?.())
})

/**
 * Agent Tavik thinks on the computer that the person has chosen, and on no other when that one isn't there; else on this
 * one, else whoever can steps in. Fails with what the local server said when nobody can, and when a model here has been told
 * something: that goes to no other by itself.
 */
const findTavik = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  sessionId: string,
  startServer: (sessionId: string) => Promise<string>,
): Effect.fn.Return<void, AgentTurnError | EngineError> {
  const { agentTavik } = ctx.options
  const route = yield* Effect.tryPromise({
    try: async () => agentTavik?.resolveInferenceRoute?.(resolveConversationForSession(ctx, sessionId)),
    catch: (error) => new AgentTurnError({ sessionId, message: messageOf(error) }),
  })
  if (route && route.kind !== 'local') return

  const localError = yield* errorOf(ctx, sessionId, startServer)
  if (localError === null) return

  if ((yield* engine.sessions.context({ sessionID: sessionId })).some(isOfOwnModel)) {
    const message = `${modelIsAway}\n${localError}`
    return yield* new AgentTurnError({ sessionId, message })
  }
  const fallback = yield* findFallback(ctx, sessionId, localError)
  if (fallback?.fallbackModelId) {
    yield* useModel(ctx, engine, sessionId, fallback.fallbackModelId)
  } else if (!fallback?.reroutedRemote) {
    return yield* new AgentTurnError({ sessionId, message: localError })
  }
  const label = fallback.routeLabel ?? (fallback.fallbackModelId ? 'Cloud' : 'remote GPU')
  emitTurnStatus(ctx, { sessionId, phase: `Routed to ${label}`, detail: fallback.reason })
})

const ownProviders = ['agent-tavik', 'quorlix']
const ergo = toEngineModelRef(ERGO_MODEL_OPTION_ID)

/** Also without a word: the model has read the prompt. Ergo runs on a server elsewhere. */
const isOfOwnModel = (message: EngineSessionMessage): boolean =>
  message.type === 'assistant' && ownProviders.includes(message.model.providerID) && message.model.id !== ergo.id

/** Why a server can't be reached, null if it can. The person reads how far it is: a large model loads for minutes. */
const errorOf = (ctx: EngineHostContext, sessionId: string, reach: (sessionId: string) => Promise<unknown>) =>
  Effect.tryPromise({ try: () => reach(sessionId), catch: messageOf }).pipe(
    Effect.match({ onSuccess: () => null, onFailure: (message) => message }),
    Effect.raceFirst(reportStartup(ctx, sessionId)),
  )

const startupPollMs = 120

const reportStartup = (ctx: EngineHostContext, sessionId: string): Effect.Effect<never> => {
  let told = ''
  const tell = Effect.sync(() => {
    const status = ctx.options.quorlix?.getQwen4StartupStatus?.()
    const news = JSON.stringify(status)
    if (status && news !== told) emitTurnStatus(ctx, { ...status, sessionId })
    told = news
  })
  return Effect.forever(Effect.andThen(tell, Effect.sleep(startupPollMs)))
}

function findFallback(
  ctx: EngineHostContext,
  sessionId: string,
  localError: string,
): Effect.Effect<TavikUnavailableFallback | null | undefined> {
  const { resolveAgentTavikUnavailableFallback: resolve } = ctx.options
  const conversationId = resolveConversationForSession(ctx, sessionId)
  if (resolve)
    return asked('fallback', () => resolve({ sessionId, localError, ...(conversationId && { conversationId }) }))
  const cloud = {
    fallbackModelId: `${cloudProviderId}/${defaultCloudModelId}`,
    routeLabel: 'Vantrel Cloud',
    reason: localError,
  }
  return Effect.succeed(ctx.authHeader ? cloud : null)
}

const useModel = (ctx: EngineHostContext, engine: EngineApi, sessionId: string, model: string) =>
  engine.sessions.switchModel({ sessionID: sessionId, model: toEngineModelRef(model) }).pipe(
    Effect.mapError(({ message }) => new AgentTurnError({ sessionId, message })),
    Effect.tap(() =>
      Effect.sync(() => {
        sessionOf(ctx, sessionId).model = model
      }),
    ),
  )

/** What a neighbour answers; a failure is no answer. */
const asked = <A>(label: string, question: () => Promise<A> | undefined) =>
  reportFailure(label)(Effect.promise(async () => question()))
