import type { Tokens } from '#platform/engine/index.ts'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { stepReasoning } from '../../harness/stream/step-figures.ts'
import type { EndedEvent, TurnEnding } from '../../host/ipc/host-event.ts'
import type { InferenceTelemetry } from '../../host/ipc/telemetry.ts'
import type { TurnStatus } from '../../inference/kit/callbacks.ts'
import type { EngineHostContext, HostSession, HostTurn } from '../context.ts'
import { sessionModel } from '../models.ts'
import { resolveConversationForSession, rootSession, sessionOf } from '../sessions.ts'
import { newTurnPerfRecord, recordTurnDelta, turnStats } from './turn-stats.ts'

/**
 * Notes that a turn runs in a session. A further prompt into a running turn doesn't begin another one, but the figures
 * under the answer are those since the latest prompt.
 */
export function beginActiveTurn(ctx: EngineHostContext, sessionId: string, autonomous = false, said = ''): void {
  const session = sessionOf(ctx, sessionId)
  session.managed = true
  if (session.stop) session.stop = 'overtaken'
  session.turn ??= newTurn(autonomous)
  session.turn.autonomous = autonomous
  session.turn.said = said
  session.turn.acknowledged = false
  session.turn.perf = newTurnPerfRecord(performance.now())
}

/** Remembers what the page calls the turn of a prompt, until the agent reads that. */
export function notePrompt(ctx: EngineHostContext, sessionId: string, promptId: string, turnId?: string): void {
  if (turnId) sessionOf(ctx, sessionId).turn?.unread.set(promptId, turnId)
}

/**
 * Ends the running turn and tells so, or keeps the event for the program that asked to hear of it first. Without a
 * running turn nothing happens: its end was told already. `turnId` is that of a prompt which no agent has got.
 */
export function finishActiveTurn(
  ctx: EngineHostContext,
  sessionId: string,
  ending: TurnEnding,
  text = '',
  turnId?: string,
): void {
  const session = sessionOf(ctx, sessionId)
  const { turn } = session
  if (!turn) return
  const stats = turnStats(turn.perf, sessionModel(ctx, sessionId), performance.now())
  const conversationId = resolveConversationForSession(ctx, sessionId)
  const ended: EndedEvent = {
    kind: 'ended',
    ending,
    text,
    ...(stats && { stats }),
    ...(turnId && { turnId }),
    ...(conversationId && { conversationId }),
  }
  forgetTurn(session)
  if (session.holdsEnded) session.heldEnded = ended
  else ctx.emit(ended)
  session.holdsEnded = false
  turn.resolveDone()
}

/** Tells what a turn is waiting for. Requests of sessions that nobody looks at stay silent. */
export function emitTurnStatus(ctx: EngineHostContext, { phase, detail, servedName, sessionId }: TurnStatus): void {
  if (sessionId && !ctx.sessions.get(rootSession(ctx, sessionId))?.managed) return
  const conversationId = resolveConversationForSession(ctx, sessionId)
  // The model of a subagent doesn't give the answer.
  const turn = sessionId && servedName ? ctx.sessions.get(sessionId)?.turn : undefined
  if (turn) turn.perf.servedName = servedName
  ctx.emit({
    kind: 'turn_status',
    phase,
    ...(detail && { detail }),
    ...(turn && { servedName }),
    ...(sessionId && { sessionId }),
    ...(conversationId && { conversationId }),
  })
}

/** Some servers hold a long call back until it is complete. So the answer isn't given up, but the person should know. */
const longSilence = { phase: 'Nothing heard for 2 minutes', afterMs: 120_000 }

/** Begins with each word of an answer, until `endSilence`. */
export function beginSilence(ctx: EngineHostContext, sessionId: string, turn: HostTurn): void {
  const tell = () => emitTurnStatus(ctx, { phase: longSilence.phase, sessionId })
  turn.silence = setTimeout(tell, longSilence.afterMs).unref()
}

export const endSilence = (turn: HostTurn | null): void => clearTimeout(turn?.silence)

/** Releases everybody who waits for a turn, without a word: the host closes. */
export function dropActiveTurns(ctx: EngineHostContext): void {
  for (const session of ctx.sessions.values()) {
    session.turn?.resolveDone()
    forgetTurn(session)
  }
}

/** Whether a turn runs anywhere. */
export const isAnyTurnActive = (ctx: EngineHostContext): boolean =>
  ctx.sessions.values().some(({ turn }) => turn !== null)

/** Notes the arrival of a piece of text or reasoning. */
export function recordTurnDeltaTiming(ctx: EngineHostContext, sessionId: string): void {
  const turn = ctx.sessions.get(sessionId)?.turn
  if (turn) recordTurnDelta(turn.perf, performance.now())
}

/** Notes what the engine counted for a model request. */
export function recordTurnUsage(ctx: EngineHostContext, sessionId: string, tokens: Tokens): void {
  const session = sessionOf(ctx, sessionId)
  if (tokens.reasoning > 0) stepReasoning.of(sessionId).tokens = tokens.reasoning
  session.turn?.perf.usage.push(tokens)
}

/** Notes what a provider measured of a model request. */
export function recordHttpTurnTelemetry(ctx: EngineHostContext, request: InferenceTelemetry): void {
  const sessionId = request.sessionId || ctx.activeSessionId
  if (!sessionId) return
  const session = sessionOf(ctx, sessionId)
  if (request.reasoningTokens > 0) stepReasoning.of(sessionId).tokens = request.reasoningTokens
  session.turn?.perf.requests.push(request)
  if (localProviders.includes(toEngineModelRef(sessionModel(ctx, sessionId)).providerID)) ctx.localTelemetry = request
}

const localProviders = ['agent-tavik', 'quorlix']

function newTurn(autonomous: boolean): HostTurn {
  const { promise, resolve } = Promise.withResolvers<void>()
  const perf = newTurnPerfRecord(performance.now())
  return {
    prompted: autonomous,
    unread: new Map(),
    autonomous,
    said: '',
    acknowledged: false,
    cutOff: null,
    silence: undefined,
    perf,
    done: promise,
    resolveDone: resolve,
  }
}

function forgetTurn(session: HostSession): void {
  endSilence(session.turn)
  session.turn = null
  session.toolCalls.clear()
}
