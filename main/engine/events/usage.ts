/*
 * Keeps one running total of tokens and cost on the context, for a single session at a time. A
 * recorded request goes first to the count of its turn and then into the total, which is replaced
 * by a new object and emitted as a `usage` event.
 */
import type { EngineEventData } from '#platform/engine/index.ts'
import type { EngineHostContext } from '../context.ts'
import { sessionModel } from '../models.ts'
import { recordTurnUsage } from '../turns/active-turn.ts'
import { ofConversation } from './of-conversation.ts'

/** Adds a model request to the totals, which are those of the session that was last at work. */
export function countUsage(ctx: EngineHostContext, data: EngineEventData['session.usage.recorded']): void {
  const { cost, sessionID, tokens } = data
  recordTurnUsage(ctx, sessionID, tokens)
  // Another session starts again from zero: after input tokens of 100 for A, 10 for B and 5 for A,
  // the total is 5, not 105.
  const before = ctx.usage.sessionId === sessionID ? ctx.usage : nothingUsed
  ctx.usage = {
    sessionId: sessionID,
    model: sessionModel(ctx, sessionID),
    inputTokens: before.inputTokens + tokens.input,
    outputTokens: before.outputTokens + tokens.output,
    reasoningTokens: before.reasoningTokens + tokens.reasoning,
    cacheReadTokens: before.cacheReadTokens + tokens.cache.read,
    cacheWriteTokens: before.cacheWriteTokens + tokens.cache.write,
    costUsd: before.costUsd + cost,
  }
  ctx.emit({ kind: 'usage', ...ctx.usage, ...ofConversation(ctx, sessionID) })
}

const nothingUsed = {
  inputTokens: 0,
  outputTokens: 0,
  reasoningTokens: 0,
  cacheReadTokens: 0,
  cacheWriteTokens: 0,
  costUsd: 0,
}
