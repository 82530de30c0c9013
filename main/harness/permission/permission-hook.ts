/*
 * Settles tool calls before they run. `registerPermissionHook` lays down a rule that asks about
 * everything and hands each evaluation to `judge`, which gets the session's folders from
 * `managedFolders` and then looks for a hard refusal: `serverRefusal` for MCP tools, `pathRefusal`
 * for reading and editing on this machine. A refusal ends the matter as a deny; otherwise `decide`
 * gets the event together with the folders that need no question. The event itself carries the
 * outcome, in `effect` and `message`.
 */
import path from 'node:path'
import { Effect } from 'effect'
import { type PermissionEvaluateEvent, slashed } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { isInside, realPathOf } from '../../exec/workspace/paths.ts'
import { isElsewhere } from '../calls/call-scene.ts'
import { approvalKey, type HarnessPluginContext } from '../context.ts'
import { subagentBinding } from '../session/subagents.ts'
import { decide } from './decide.ts'
import { noteEndElsewhere } from './losses-elsewhere.ts'

const writing = ['edit', 'write']
const reading = ['read', 'external_directory']

/**
 * Makes every call a question, which a saved answer settles, or else `decide`. Files that the program keeps for other
 * sessions stay closed.
 */
export const registerPermissionHook = (harness: HarnessPluginContext) =>
  Effect.sync(() => {
    const { permission, tool } = harness.engine
    permission.restrict({ action: '*', resource: '*', effect: 'ask' })
    permission.hook('evaluate', (event) => Effect.promise(() => judge(harness, event)))
    // Runs with or without an error; the flag is true only if the error's metadata holds a
    // `refusedBy`.
    tool.hook('execute.after', ({ error, id }) =>
      Effect.sync(() => noteEndElsewhere(id, error?.metadata?.refusedBy !== undefined)),
    )
  })

async function judge(harness: HarnessPluginContext, event: PermissionEvaluateEvent): Promise<void> {
  const { action, sessionID } = event
  const isWrite = writing.includes(action)
  const places = managedFolders(harness, sessionID, isWrite)
  // Paths are compared only where they name files of this machine: in a container or elsewhere the
  // same string can mean another file. An action that is in neither list and has no `mcp.` prefix
  // goes straight to `decide`.
  const refusal = action.startsWith('mcp.')
    ? serverRefusal(harness, event)
    : (isWrite || reading.includes(action)) && isHere(harness, sessionID)
      ? await pathRefusal(harness, event, places)
      : undefined
  if (refusal) {
    event.effect = 'deny'
    event.message = refusal
  } else await decide(harness, event, places.free)
}

const isHere = (harness: HarnessPluginContext, sessionId: string) =>
  !harness.host.getSessionContainer(sessionId) && !isElsewhere(harness, sessionId)

/** Also shows the person why the model wants a tool. */
function serverRefusal({ mcp }: HarnessPluginContext, event: PermissionEvaluateEvent): string | undefined {
  const { action, metadata, sessionID } = event
  if (mcp.denied.has(action)) return `Permission denied: external MCP tool (${action}) is explicitly denied by policy.`
  // A reason sent with the call wins; a missing or blank one gives way to the reason kept for this
  // session and action. It refuses nothing, so the message is still on the event when `decide`
  // gets it.
  const reason = textOf(metadata.approvalReason)?.trim() || mcp.reasons.get(approvalKey(sessionID, action))
  if (reason) event.message = `[${action}] ${reason}`
}

async function pathRefusal(
  harness: HarnessPluginContext,
  event: PermissionEvaluateEvent,
  places: ReturnType<typeof managedFolders>,
): Promise<string | undefined> {
  const cwd = await realPathOf(harness.sessionCwd(event.sessionID))
  const named = event.resources
    .map((resource) => slashed(resource).replace(/\/\*+$/, ''))
    .filter((name) => name && name !== '*')
  const [files, barred, own, free] = await Promise.all([
    realPaths(named.map((name) => path.resolve(cwd, name))),
    realPaths(places.barred),
    realPaths(places.own),
    realPaths(places.free),
  ])
  // One such file refuses the whole call. `own` outweighs `barred`, because the session's own
  // store files may lie in a folder that is closed as a whole.
  const refused = files.find((file) => isInAny(barred, file) && !isInAny(own, file))
  if (refused !== undefined) {
    return writing.includes(event.action)
      ? `Refused: cannot modify system-managed read-only artifacts (${refused}).`
      : `Refused: path (${refused}) targets cross-session store or internal .sync metadata.`
  }
  if (process.env.VX_AGENT_CONFINE_CWD !== '1') return
  const outside = files.find((file) => !isInAny([cwd, ...free], file))
  return outside && `Refused: path (${outside}) escapes confined workspace (${cwd}) under VX_AGENT_CONFINE_CWD=1.`
}

const realPaths = (files: readonly string[]) => Promise.all(files.map(realPathOf))
const isInAny = (folders: readonly string[], file: string) => folders.some((folder) => isInside(folder, file))

/** The program's own folders: closed to a session, open to it although they lie in a closed one, and free of questions. */
function managedFolders({ folders }: HarnessPluginContext, sessionId: string, isWrite: boolean) {
  const { sessionsRoot, projectsRoot, storesRoot, engineOutput } = folders
  const { mcps, personalStore, printed, store } = folders.ofSession(sessionId)
  const { spawn, childWorktrees } = subagentBinding.of(sessionId)
  // Those of other accounts, and what the stores note for themselves.
  const closed = [path.join(storesRoot, 'personal'), store.sync]
  const own = [store.files, personalStore.files]
  const writable = [...own, ...(spawn?.worktree ? [spawn.worktree.worktreeCwd] : [])]
  // Writing is held tighter than reading: an edit under `projectsRoot` is refused, while a read
  // there is free. `printed`, `mcps` and the worktrees listed below are free for reading only.
  if (isWrite) return { barred: [sessionsRoot, projectsRoot, engineOutput, ...closed], own, free: writable }
  const worktrees = [folders.worktreesOf(sessionId), ...childWorktrees]
  return {
    barred: [path.join(storesRoot, 'sessions'), ...closed],
    own,
    free: [...printed, mcps, projectsRoot, ...writable, ...worktrees],
  }
}
