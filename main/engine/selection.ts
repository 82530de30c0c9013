import { resolveDirectory } from '../base/files/resolve-directory.ts'
import { runInBackground } from './background.ts'
import type { EngineHostContext } from './context.ts'
import { chosenModel } from './models.ts'
import { conversationOf, sessionOf } from './sessions.ts'
import { prewarmInferenceConnection } from './turns/prewarm.ts'

/** What the person has before them: model, folder and conversation. */

export function setModel(ctx: EngineHostContext, selection: string): void {
  const model = chosenModel(ctx, selection)
  ctx.selectedModel = model
  ctx.lastRequestedModel = model
  ctx.usage = { ...ctx.usage, model }
}

/**
 * Chooses the folder of new conversations and of the shown one; the others stay where they are. False for what is no
 * folder, and while the shown turn works in another one.
 */
export function setCwd(ctx: EngineHostContext, folder: string): boolean {
  const cwd = resolveDirectory(folder)
  if (!cwd || !isFree(ctx, ctx.activeSessionId, cwd)) return false
  if (ctx.activeConversationId) moveConversation(ctx, ctx.activeConversationId, cwd)
  if (cwd !== ctx.cwd && !ctx.activeConversationId) ctx.activeSessionId = null
  ctx.cwd = cwd
  return true
}

/** A turn stays where it works. */
function isFree({ sessions }: EngineHostContext, sessionId: string | null, cwd: string): boolean {
  const session = sessionId ? sessions.get(sessionId) : undefined
  return !session?.turn || session.cwd === cwd
}

/**
 * Chooses the folder of one conversation. Its session moves at once, so that it is found there after a restart, too. One in
 * a container stays until that ends.
 */
export function moveConversation(ctx: EngineHostContext, conversationId: string, cwd: string): void {
  const conversation = conversationOf(ctx, conversationId)
  const { container, sessionId: sessionID } = conversation
  if (!isFree(ctx, sessionID, cwd)) return
  conversation.cwd = cwd
  if (!sessionID || container) return
  Object.assign(sessionOf(ctx, sessionID), { cwd, isForeign: false })
  if (ctx.engine) runInBackground(ctx, 'move', ctx.engine.sessions.move({ sessionID, location: { directory: cwd } }))
}

/** "" shows none. */
export function setConversation(ctx: EngineHostContext, conversationId: string): void {
  const id = conversationId.trim()
  ctx.activeConversationId = id
  ctx.activeSessionId = id ? conversationOf(ctx, id).sessionId : null
  if (!id) ctx.emit({ kind: 'subagents_sync', parentSessionId: '', subagents: [], conversationId: '' })
  if (ctx.options.autoPrewarmOnSessionSwitch) void prewarmInferenceConnection(ctx)
}
