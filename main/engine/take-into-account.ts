import { Effect } from 'effect'
import type { EngineApi } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { reportFailure, runInBackground } from './background.ts'
import type { EngineHostContext } from './context.ts'
import { saveSubagents, syncConversationMirror } from './operations/conversation-mirror.ts'
import { accountMetadataKey, conversationMetadataKey, conversationOf, findConversationSession } from './sessions.ts'

/**
 * What is said in an account is for nobody else. So a conversation that began without one belongs to the first in which
 * somebody goes on with it, with all that was said before.
 */
export const takeIntoAccount = (ctx: EngineHostContext, engine: EngineApi, conversationId: string, accountId: string) =>
  Effect.gen(function* () {
    if (!conversationId) return
    conversationOf(ctx, conversationId).accountId ||= accountId
    const { data } = yield* engine.sessions.list({ metadata: { [conversationMetadataKey]: conversationId } })
    const nobodys = data.filter(({ metadata }) => !textOf(metadata[accountMetadataKey]))
    for (const { id: sessionID } of nobodys) {
      yield* engine.sessions.note({ sessionID, metadata: { [accountMetadataKey]: accountId } })
      runInBackground(ctx, 'mirror-account', saveSubagents(ctx, engine, sessionID, { conversationId, accountId }))
    }
    const sessionId = nobodys.length > 0 && (yield* findConversationSession(ctx, engine, conversationId))
    if (sessionId) runInBackground(ctx, 'mirror-account', syncConversationMirror(ctx, sessionId))
  }).pipe(reportFailure('take-into-account'))
