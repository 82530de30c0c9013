import { Effect } from 'effect'
import { typedPrompt } from '#shared/text/prompt-context.ts'
import type { EngineHostContext } from '../context.ts'
import { readTranscript } from '../events/transcript.ts'
import { sessionConversation, sessionFolder } from '../sessions.ts'

const longestTitle = 96

/** Keeps the transcript of a session, or of a subagent, where it can be searched without the engine. */
export const syncConversationMirror = Effect.fnUntraced(function* (ctx: EngineHostContext, sessionId: string) {
  const { archive, localTranscriptEncryptionKey } = ctx.options
  if (!archive || !ctx.engine) return
  // A long transcript takes a while, and people hear of the end of a turn first.
  yield* Effect.yieldNow
  if (!ctx.engine) return
  const transcript = yield* readTranscript(ctx.engine, sessionId)
  if (!transcript.some(({ type }) => type === 'user' || type === 'assistant')) return

  const conversationId = sessionConversation(ctx, sessionId) || sessionId
  const firstPrompt = transcript.find((message) => message.type === 'user')?.text.trim() ?? ''
  const title = (typedPrompt(firstPrompt) || firstPrompt).slice(0, longestTitle).trim()
  yield* Effect.promise(() =>
    archive.save({
      conversationId,
      ...(ctx.subagents.has(sessionId) && { subagentId: sessionId }),
      title: title || conversationId,
      workspaceRoot: sessionFolder(ctx, sessionId),
      transcript,
      projectsRoot: ctx.paths.projects,
      searchDbPath: ctx.paths.searchDb,
      localEncryptionKey: localTranscriptEncryptionKey,
    }),
  )
})
