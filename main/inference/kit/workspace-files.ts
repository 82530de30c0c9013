import type { PluginHandle } from '#platform/engine/index.ts'
import {
  createWorkspaceContextTracker,
  type WorkspaceContextOptions,
} from '../../local-servers/protocol/workspace-context.ts'

/**
 * Tells the server that answers a session which files the session works on. Nobody else hears of them: a session that
 * another provider answers now is left out.
 */
export type WorkspaceFiles = ReturnType<typeof followWorkspaceFiles>

export function followWorkspaceFiles(engine: PluginHandle) {
  const tracker = createWorkspaceContextTracker()
  const servers = new Map<string, { readonly baseUrl: string; readonly options?: WorkspaceContextOptions }>()
  const push = (sessionId: string) => {
    const server = servers.get(sessionId)
    if (server) tracker.schedulePush(server.baseUrl, sessionId, server.options)
  }
  engine.session.hook('http.request', ({ kind, sessionID }) => {
    if (kind === 'primary') servers.delete(sessionID)
  })
  engine.tool.hook('execute.after', (call) => {
    if (call.status === 'completed' && tracker.recordToolCompletion(call.sessionID, call)) push(call.sessionID)
  })
  return {
    /** To be told with every main request. */
    servedBy(sessionId: string, baseUrl: string, options?: WorkspaceContextOptions) {
      servers.set(sessionId, { baseUrl, options })
      push(sessionId)
    },
    clearSession: tracker.clearSession,
  }
}
