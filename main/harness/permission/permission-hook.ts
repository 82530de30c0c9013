import path from 'node:path'
import { Effect } from 'effect'
import type { PermissionEvaluateEvent } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { approvalKey, type HarnessPluginContext } from '../context.ts'
import { subagentBinding } from '../session/subagents.ts'
import { isInside, realPathOf } from './real-paths.ts'

const writing = ['edit', 'write']
const reading = ['read', 'external_directory']

/**
 * Answers what the engine's rules would ask the person about, where the answer is clear: files that the program keeps for
 * the session may be read, those of other sessions may not. It never lifts a refusal.
 */
export const registerPermissionHook = (harness: HarnessPluginContext) =>
  Effect.sync(() =>
    harness.engine.permission.hook('evaluate', (event) => {
      if (event.action.startsWith('mcp.')) return judgeMcpTool(harness, event)
      if (harness.host.getSessionContainer(event.sessionID)) return allow(event)
      if (!writing.includes(event.action) && !reading.includes(event.action)) return
      return Effect.promise(() => judgePaths(harness, event))
    }),
  )

/** Where the rules ask. What they deny stays denied. */
function allow(event: PermissionEvaluateEvent): void {
  if (event.effect === 'ask') event.effect = 'allow'
}

function deny(event: PermissionEvaluateEvent, message: string): void {
  event.effect = 'deny'
  event.message = message
}

function judgeMcpTool({ mcp, options }: HarnessPluginContext, event: PermissionEvaluateEvent): void {
  const { action, metadata, sessionID } = event
  const reason = textOf(metadata.approvalReason)?.trim() || mcp.reasons.get(approvalKey(sessionID, action))
  if (mcp.denied.has(action)) {
    deny(event, `Permission denied: external MCP tool (${action}) is explicitly denied by policy.`)
  } else if (mcp.free.has(action) && options.asksForEveryMcpTool?.() === false) allow(event)
  else if (event.effect === 'ask' && reason) event.message = `[${action}] ${reason}`
}

async function judgePaths(harness: HarnessPluginContext, event: PermissionEvaluateEvent): Promise<void> {
  const isWrite = writing.includes(event.action)
  const cwd = await realPathOf(harness.sessionCwd(event.sessionID))
  const named = event.resources.map((resource) => resource.replace(/\/\*+$/, '')).filter((name) => name && name !== '*')
  const places = managedFolders(harness, event.sessionID, isWrite)
  const [files, barred, own, free] = await Promise.all([
    realPaths(named.map((name) => path.resolve(cwd, name))),
    realPaths(places.barred),
    realPaths(places.own),
    realPaths(places.free),
  ])

  const refused = files.find((file) => isInAny(barred, file) && !isInAny(own, file))
  if (refused !== undefined) {
    const refusal = isWrite
      ? `Refused: cannot modify system-managed read-only artifacts (${refused}).`
      : `Refused: path (${refused}) targets cross-session store or internal .sync metadata.`
    return deny(event, refusal)
  }
  if (files.length > 0 && files.every((file) => isInAny(free, file))) return allow(event)
  if (process.env.VX_AGENT_CONFINE_CWD !== '1') return
  const outside = files.find((file) => !isInAny([cwd, ...free], file))
  if (outside === undefined) return
  deny(event, `Refused: path (${outside}) escapes confined workspace (${cwd}) under VX_AGENT_CONFINE_CWD=1.`)
}

const realPaths = (files: readonly string[]) => Promise.all(files.map(realPathOf))
const isInAny = (folders: readonly string[], file: string) => folders.some((folder) => isInside(folder, file))

/** The program's own folders: closed to a session, open to it although they lie in a closed one, and free of questions. */
function managedFolders({ folders }: HarnessPluginContext, sessionId: string, isWrite: boolean) {
  const { sessionsRoot, projectsRoot, storesRoot, engineOutput } = folders
  const { toolOutputs, terminals, mcps, store, personalStore } = folders.ofSession(sessionId)
  const { spawn, childWorktrees } = subagentBinding.of(sessionId)
  const sync = [store.sync, personalStore.sync]
  const own = [store.files, personalStore.files]
  const writable = [...own, ...(spawn?.worktree ? [spawn.worktree.worktreeCwd] : [])]
  if (isWrite) return { barred: [sessionsRoot, projectsRoot, engineOutput, ...sync], own, free: writable }
  const worktrees = [folders.worktreesOf(sessionId), ...childWorktrees]
  return {
    barred: [path.join(storesRoot, 'sessions'), ...sync],
    own,
    free: [toolOutputs, terminals, mcps, projectsRoot, ...writable, ...worktrees],
  }
}
