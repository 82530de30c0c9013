import { Effect } from 'effect'
import type { EngineHostContext } from '../context.ts'
import { readTranscript } from '../events/transcript.ts'
import { sessionConversation, sessionFolder } from '../sessions.ts'

/** Keeps the transcript of a session, or of a subagent, where it can be searched without the engine. */
export const syncConversationMirror = Effect.fnUntraced(function* (ctx: EngineHostContext, sessionId: string) {
  const { engine } = ctx
  const { archive, localTranscriptEncryptionKey } = ctx.options
  if (!archive || !engine) return
  yield* Effect.promise(() =>
    archive.save({
      conversationId: sessionConversation(ctx, sessionId) || sessionId,
      ...(ctx.subagents.has(sessionId) && { subagentId: sessionId }),
      workspaceRoot: sessionFolder(ctx, sessionId),
      read: (after) => Effect.runPromise(readTranscript(engine, sessionId, after)),
      projectsRoot: ctx.paths.projects,
      searchDbPath: ctx.paths.searchDb,
      localEncryptionKey: localTranscriptEncryptionKey,
    }),
  )
})
