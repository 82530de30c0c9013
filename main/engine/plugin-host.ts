/*
 * Gives plugins their view of the host: a set of functions over the shared context, with which
 * they ask about sessions and report what happened. Questions about a conversation go through the
 * root of a subagent's tree, so a subagent shares the container and remote computer of its
 * conversation. Reports change the session's record, the counters or the step figures, or go out
 * as events, and later questions read the same state.
 */
import { samplingBump, stepReasoning } from '../harness/stream/step-figures.ts'
import { refreshAuthHeader } from './auth.ts'
import { conversationContainer, conversationRemoteExecution } from './bindings.ts'
import type { EngineHostContext } from './context.ts'
import { canOnlyTalk, resolveActiveProviderAndContext } from './models.ts'
import type { PluginHost } from './options.ts'
import { resolveConversationForSession, sessionFolder, sessionOf } from './sessions.ts'
import { emitTurnStatus, recordHttpTurnTelemetry } from './turns/active-turn.ts'
import { abortLocalPrefixPrewarm } from './turns/prewarm.ts'

export function pluginHost(ctx: EngineHostContext): PluginHost {
  // Looks without creating a record, unlike `sessionOf`, so that a mere question about an unknown
  // session leaves no trace and gets the default.
  const known = (sessionId: string) => ctx.sessions.get(sessionId)
  return {
    // Getters rather than values, because the header, the pinned context and the time zone may
    // change while plugins hold this object.
    getAuthHeader: () => ctx.authHeader,
    ...(ctx.options.refreshAuthHeader && { refreshAuthHeader: (options) => refreshAuthHeader(ctx, options) }),
    getPinnedContext: () => ctx.pinnedContext,
    getTimezone: () => ctx.timezone,
    getCwd: (sessionId) => sessionFolder(ctx, sessionId),
    getActiveProviderAndContext: (sessionId) => resolveActiveProviderAndContext(ctx, sessionId),
    canOnlyTalk: (sessionId) => canOnlyTalk(ctx, sessionId),
    // Without a session the answer is null. The resolver alone would name the shown conversation
    // then. Its "" for none becomes null, too.
    resolveConversationId: (sessionId) => (sessionId && resolveConversationForSession(ctx, sessionId)) || null,
    paths: ctx.paths,
    getSessionContainer: (sessionId) =>
      sessionId ? conversationContainer(ctx, resolveConversationForSession(ctx, sessionId)) : null,
    getSessionRemoteExecution: (sessionId) =>
      sessionId ? conversationRemoteExecution(ctx, resolveConversationForSession(ctx, sessionId)) : null,

    registerActiveStreamCanceller: (sessionId, cancel) => {
      // Creates the record if need be, so a stream can be cancelled even if its session wasn't
      // known before.
      if (sessionId) sessionOf(ctx, sessionId).cancelStream = cancel
    },
    onTelemetry: (request) => recordHttpTurnTelemetry(ctx, request),
    onTurnStatus: (status) => emitTurnStatus(ctx, status),
    onAuthLost: ({ status, reason, sessionId }) => {
      if (sessionId) sessionOf(ctx, sessionId).authLost = true
      // A session that belongs to no conversation is reported under the shown one. If none is
      // shown either, the event goes out without the member.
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
    // True only for a session that has a record but was never bound to a conversation, and is no
    // subagent. For an unknown one the comparison is with undefined, which gives false.
    isAside: (sessionId) => known(sessionId)?.managed === false && !ctx.subagents.has(sessionId),
    onClassEExecReceipt: ({ ok, code }) => {
      ctx.harnessDiagnostics.tavikClassEExecCalls += 1
      if (!ok && code !== 'constraint_refused') ctx.harnessDiagnostics.tavikClassEExecRefusals += 1
    },

    asksBeforeActions: () => ctx.options.asksBeforeActions?.() ?? false,
    saidByPerson: (sessionId) => known(sessionId)?.turn?.said ?? '',

    diagnostics: ctx.harnessDiagnostics,
    // The callback doubles as the flag: a compaction counts as manual for as long as somebody
    // waits in `onCompacted`.
    isManualCompactionInFlight: (sessionId) => Boolean(known(sessionId)?.onCompacted),
    onCompactionCompleted: (sessionId) => known(sessionId)?.onCompacted?.(),
    onSamplingRepeatBumpChange: (sessionId, active, level) => {
      // Inactive gives 0 whatever the level; active gives 2 for level 2 and 1 for any other, also
      // a missing one.
      if (sessionId) samplingBump.of(sessionId).level = active ? (level === 2 ? 2 : 1) : 0
    },
    isAutonomousTurn: (sessionId) => known(sessionId)?.turn?.autonomous ?? false,
    onTurnAcknowledged: (sessionId) => {
      const turn = known(sessionId)?.turn
      if (turn) turn.acknowledged = true
    },
    hasPendingSessionApproval: (sessionId) => (known(sessionId)?.openRequests.size ?? 0) > 0,
    // Reading clears the figure, so a step's tokens are counted once: a second call gives
    // undefined until a new figure is set.
    consumeLatestStepReasoningTokens: (sessionId) => {
      const step = sessionId ? stepReasoning.peek(sessionId) : undefined
      const tokens = step?.tokens
      if (step) step.tokens = undefined
      return tokens
    },
  }
}
