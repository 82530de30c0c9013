/*
 * Builds the one object through which the harness reaches its host, settings, folders and
 * sessions. Questions about a session go through `stateOf`, which first brings the session's state
 * to the folder where it works now; what was gathered for an earlier folder is dropped on the way.
 * Provider, window size and changed files are then worked out from that state and from what the
 * host tells. The context shares one set of running calls and MCP notes among its sessions.
 */
import type { PluginHandle } from '#platform/engine/index.ts'
import { listGitDirtyPaths } from '../base/git/git.ts'
import { sessionState } from '../base/session-state.ts'
import { RunningCalls } from './calls/call-facts.ts'
import type { HarnessPluginContext, HarnessPluginOptions } from './context.ts'
import type { HarnessConfig } from './core/harness-config.ts'
import { createHarnessSessionState, type HarnessSessionState, moveHarnessSession } from './core/harness-session.ts'
import { harnessFolders } from './folders.ts'
import type { ProviderAndContext } from './host.ts'
import { harnessProviderScope } from './provider-scope.ts'
import { subagentBinding } from './session/subagents.ts'

const smallestWindow = 1024
const usualProvider = 'vantrel'
/** For models of this computer that tell none. */
const localWindows: Readonly<Record<string, number>> = { 'agent-tavik': 262_144, quorlix: 32_768 }
/** Of files that had changed before the agent began. */
const mostDirtyPaths = 32

/** The folder is set at the first question. */
const states = sessionState(() => createHarnessSessionState(''))

export function createHarnessContext(
  engine: PluginHandle,
  { host, neighbours = {}, config, ...options }: HarnessPluginOptions,
  cfg: HarnessConfig,
): HarnessPluginContext {
  const folders = harnessFolders({ ...host.paths, ...options.folders, whoIsHere: options.whoIsHere })
  // Keyed by the state itself, so an entry can go when the state does. It holds promises, not
  // results.
  const dirtyPaths = new WeakMap<HarnessSessionState, Promise<ReadonlySet<string>>>()

  // A subagent with a worktree of its own works there, and the host's folder for the session
  // doesn't count. `peek` is asked anew each time, as the worktree may come later than the
  // session.
  const sessionCwd = (sessionId: string) =>
    subagentBinding.peek(sessionId)?.spawn?.worktree?.worktreeCwd ?? host.getCwd(sessionId)

  const stateOf = (sessionId: string) => {
    const state = states.of(sessionId)
    const cwd = sessionCwd(sessionId)
    if (state.cwd === cwd) return state
    moveHarnessSession(state, cwd)
    // The list belongs to the folder that was just left.
    dirtyPaths.delete(state)
    return state
  }

  return {
    engine,
    host,
    neighbours,
    options,
    cfg,
    folders,
    diag: host.diagnostics,
    providers: harnessProviderScope(options),
    fileLocks: options.fileLocks,
    calls: new RunningCalls(),
    mcp: { denied: new Set(), asking: new Set(), free: new Set(), reasons: new Map() },

    sessionState: stateOf,
    sessionCwd,

    providerAndContext(sessionId, providerHint): ProviderAndContext {
      const { lastProviderID, lastContextTokens } = stateOf(sessionId)
      const active = host.getActiveProviderAndContext(sessionId)
      // A blank hint counts as none, because `||` also passes over an empty string.
      const providerID = providerHint?.trim() || active?.providerID || lastProviderID || usualProvider
      // The session's own last request knows better than its conversation, whose model a subagent needn't have.
      const known = [
        lastProviderID === providerID ? lastContextTokens : 0,
        active?.providerID === providerID ? active.contextTokens : 0,
      ].find((tokens) => tokens > 0 && Number.isFinite(tokens))
      const usual = config?.contextWindowTokens ?? localWindows[providerID] ?? cfg.contextWindowTokens
      // A known size is rounded down and kept at 1024 or more: 40000.9 gives 40000, and 300 gives
      // 1024. The usual size is taken as it is.
      return { providerID, contextTokens: known ? Math.max(smallestWindow, Math.floor(known)) : usual }
    },

    async initialDirtyPaths(sessionId) {
      const state = stateOf(sessionId)
      const { cwd } = state
      const asked = dirtyPaths.get(state) ?? listGitDirtyPaths(cwd, mostDirtyPaths).then((paths) => new Set(paths))
      // Stored before the wait, so that a second call in the meantime shares the same run of git.
      dirtyPaths.set(state, asked)
      const found = await asked
      // The session may have moved during the wait. Then the caller still gets its answer, but the
      // state of the new folder must not take it over. A list that is already there stays.
      if (state.cwd === cwd) state.initialDirtyPaths ??= found
      return found
    },

    async mountedStores(sessionId) {
      const { openStore } = neighbours
      if (!openStore || !cfg.persistentStores) return
      const { storeQuotaBytes: quotaBytes } = options
      const { store, personalStore } = folders.ofSession(sessionId)
      const own = await openStore({ storeRoot: store.root, quotaBytes })
      try {
        await own.acquirePin(`engine:${sessionId}`)
      } finally {
        // Closed even when the pin can't be had; the error still reaches the caller, and the
        // personal store isn't opened then.
        await own.close()
      }
      const { root: storeRoot, beginsAs } = personalStore
      const personal = await openStore({ storeRoot, quotaBytes, beginsAs })
      await personal.close()
      return { store, personalStore }
    },

    setRepeatBumpLevel(sessionId, level) {
      stateOf(sessionId).samplingRepeatBumpLevel = level
      host.onSamplingRepeatBumpChange(sessionId, level > 0, level)
    },
  }
}
