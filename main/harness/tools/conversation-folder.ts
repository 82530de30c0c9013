import type { HarnessPluginContext } from '../context.ts'
import { subagentBinding } from '../session/subagents.ts'

/**
 * The folder to which a session's facts and old conversations belong. Subagents work for their conversation, also those in a
 * worktree that is gone one day.
 */
export function conversationFolder(harness: HarnessPluginContext, sessionId: string): string {
  const parent = subagentBinding.peek(sessionId)?.spawn?.parentSessionID
  return parent ? conversationFolder(harness, parent) : harness.sessionCwd(sessionId)
}
