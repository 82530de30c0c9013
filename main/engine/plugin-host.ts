import type { HarnessDiagnostics } from '../harness/harness-diagnostics.ts'
import { samplingBump, stepReasoning } from '../harness/stream/step-figures.ts'
import type { InferenceTelemetry } from '../host/ipc/telemetry.ts'
import type { TurnStatus } from '../inference/kit/callbacks.ts'
import { refreshAuthHeader } from './auth.ts'
import {
  type ContainerBinding,
  conversationContainer,
  conversationRemoteExecution,
  type RemoteExecutionBinding,
} from './bindings.ts'
import type { EngineHostContext } from './context.ts'
import { type ActiveProviderContext, resolveActiveProviderAndContext } from './models.ts'
import type { EngineHostPaths } from './paths.ts'
import { resolveConversationForSession, sessionFolder, sessionOf } from './sessions.ts'
import { emitTurnStatus, recordHttpTurnTelemetry } from './turns/active-turn.ts'
import { abortLocalPrefixPrewarm } from './turns/prewarm.ts'

type SessionId = string | null | undefined

/** What the engine's plugins ask of the host and tell it. Providers and harness take these members by their names. */
export interface PluginHost {
  readonly getAuthHeader: () => string | null
  readonly refreshAuthHeader?: (options: { readonly force: boolean }) => Promise<string | null>
  readonly getPinnedContext: () => string
  readonly getTimezone: () => string
  readonly getCwd: (sessionId?: SessionId) => string
  readonly getActiveProviderAndContext: (sessionId?: SessionId) => ActiveProviderContext
  readonly resolveConversationId: (sessionId: SessionId) => string | null
  readonly paths: Pick<EngineHostPaths, 'sessions' | 'projects' | 'searchDb' | 'stores' | 'database'>
  /** Where the tools of a session run, also those of its subagents. Null: on this computer. */
  readonly getSessionContainer: (sessionId: SessionId) => ContainerBinding | null
  readonly getSessionRemoteExecution: (sessionId: SessionId) => RemoteExecutionBinding | null

  /** Gives the way to stop the running model request of a session, or null when there is none any more. */
  readonly registerActiveStreamCanceller: (sessionId: SessionId, cancel: (() => void) | null) => void
  readonly onTelemetry: (request: InferenceTelemetry) => void
  readonly onTurnStatus: (status: TurnStatus) => void
  readonly onAuthLost: (loss: { readonly status: number; readonly reason: string; readonly sessionId?: string }) => void
  readonly onStreamLoopAborted: () => void
  /** A person's request goes before whatever was sent in advance. */
  readonly onBeforeQwen4Request: () => void
  /** How much livelier the model should be, because it repeats itself. */
  readonly shouldBumpSampling: (sessionId: SessionId) => 0 | 1 | 2
  readonly onClassEExecReceipt: (receipt: { readonly ok: boolean; readonly code?: string }) => void

  /** The person wants to be asked before every change. */
  readonly asksBeforeActions: () => boolean
  /** What the person has typed to begin or steer the running turn; "" when somebody else speaks. */
  readonly saidByPerson: (sessionId: SessionId) => string

  readonly diagnostics: HarnessDiagnostics
  readonly isManualCompactionInFlight: (sessionId: SessionId) => boolean
  readonly onCompactionCompleted: (sessionId: SessionId) => void
  readonly onSamplingRepeatBumpChange: (sessionId: SessionId, active: boolean, level?: number) => void
  readonly isAutonomousTurn: (sessionId: SessionId) => boolean
  readonly onTurnAcknowledged: (sessionId: SessionId) => void
  /** Of a permission request or a question. */
  readonly hasPendingSessionApproval: (sessionId: SessionId) => boolean
  /** Of the latest model request; each is told once. */
  readonly consumeLatestStepReasoningTokens: (sessionId: SessionId) => number | undefined
}

export function pluginHost(ctx: EngineHostContext): PluginHost {
  const known = (sessionId: SessionId) => (sessionId ? ctx.sessions.get(sessionId) : undefined)
  return {
    getAuthHeader: () => ctx.authHeader,
    ...(ctx.options.refreshAuthHeader && { refreshAuthHeader: (options) => refreshAuthHeader(ctx, options) }),
    getPinnedContext: () => ctx.pinnedContext,
    getTimezone: () => ctx.timezone,
    getCwd: (sessionId) => sessionFolder(ctx, sessionId),
    getActiveProviderAndContext: (sessionId) => resolveActiveProviderAndContext(ctx, sessionId),
    resolveConversationId: (sessionId) => (sessionId && resolveConversationForSession(ctx, sessionId)) || null,
    paths: ctx.paths,
    getSessionContainer: (sessionId) =>
      sessionId ? conversationContainer(ctx, resolveConversationForSession(ctx, sessionId)) : null,
    getSessionRemoteExecution: (sessionId) =>
      sessionId ? conversationRemoteExecution(ctx, resolveConversationForSession(ctx, sessionId)) : null,

    registerActiveStreamCanceller: (sessionId, cancel) => {
      if (sessionId) sessionOf(ctx, sessionId).cancelStream = cancel
    },
    onTelemetry: (request) => recordHttpTurnTelemetry(ctx, request),
    onTurnStatus: (status) => emitTurnStatus(ctx, status),
    onAuthLost: ({ status, reason, sessionId }) => {
      if (sessionId) sessionOf(ctx, sessionId).authLost = true
      const conversationId = resolveConversationForSession(ctx, sessionId) || ctx.activeConversationId
      ctx.emit({
        kind: 'auth_lost',
        status,
        reason,
        ...(sessionId && { sessionId }),
        ...(conversationId && { conversationId }),
      })
    },
    onStreamLoopAborted: () => {
      ctx.harnessDiagnostics.streamLoopsAborted += 1
    },
    onBeforeQwen4Request: () => abortLocalPrefixPrewarm(ctx),
    shouldBumpSampling: (sessionId) => (sessionId && samplingBump.peek(sessionId)?.level) || 0,
    onClassEExecReceipt: ({ ok, code }) => {
      ctx.harnessDiagnostics.tavikClassEExecCalls += 1
      if (!ok && code !== 'constraint_refused') ctx.harnessDiagnostics.tavikClassEExecRefusals += 1
    },

    asksBeforeActions: () => ctx.options.asksBeforeActions?.() ?? false,
    saidByPerson: (sessionId) => known(sessionId)?.turn?.said ?? '',

    diagnostics: ctx.harnessDiagnostics,
    isManualCompactionInFlight: (sessionId) => Boolean(known(sessionId)?.onCompacted),
    onCompactionCompleted: (sessionId) => known(sessionId)?.onCompacted?.(),
    onSamplingRepeatBumpChange: (sessionId, active, level) => {
      if (sessionId) samplingBump.of(sessionId).level = active ? (level === 2 ? 2 : 1) : 0
    },
    isAutonomousTurn: (sessionId) => known(sessionId)?.turn?.autonomous ?? false,
    onTurnAcknowledged: (sessionId) => {
      const turn = known(sessionId)?.turn
      if (turn) turn.acknowledged = true
    },
    hasPendingSessionApproval: (sessionId) => (known(sessionId)?.openRequests.size ?? 0) > 0,
    consumeLatestStepReasoningTokens: (sessionId) => {
      const step = sessionId ? stepReasoning.peek(sessionId) : undefined
      const tokens = step?.tokens
      if (step) step.tokens = undefined
      return tokens
    },
  }
}
