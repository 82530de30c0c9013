import { Effect } from 'effect'
import { EngineToolError, engineNames, type ShellCreateEvent } from '#platform/engine/index.ts'
import { enterContainer } from '../container/enter-container.ts'
import type { HarnessPluginContext } from '../context.ts'
import { subagentBinding } from '../session/subagents.ts'

/** Commands run where the session's tools run, and in a sandbox when the person wants one. */
export const registerShellHook = (harness: HarnessPluginContext) =>
  Effect.sync(() =>
    harness.engine.shell.hook('create.before', (shell) => {
      const sessionId = shell.env[engineNames.sessionVariable] ?? ''
      const container = harness.host.getSessionContainer(sessionId)
      if (container) return enterContainer(shell, container)
      if (harness.cfg.hostShellSandbox) return enterSandbox(harness, shell, sessionId)
    }),
  )

const enterSandbox = Effect.fnUntraced(function* (
  harness: HarnessPluginContext,
  shell: ShellCreateEvent,
  sessionId: string,
) {
  const { cfg, diag, folders, neighbours } = harness
  const { prepareHostShellSandbox } = neighbours
  // Whoever asks for a sandbox must not get a command without one.
  if (!prepareHostShellSandbox)
    return yield* new EngineToolError({ message: 'The sandbox for commands is not available.' })
  const stores = yield* Effect.promise(() => harness.mountedStores(sessionId))
  const { store, personalStore } = folders.ofSession(sessionId)
  const worktree = subagentBinding.peek(sessionId)?.spawn?.worktree?.worktreeCwd
  const sandbox = yield* Effect.promise(() =>
    prepareHostShellSandbox(shell, {
      enabled: true,
      sessionsRoot: folders.sessionsRoot,
      sessionId,
      workspaceRoot: harness.sessionCwd(sessionId),
      extraAllowedWriteDirs: [...(stores ? [store.files, personalStore.files] : []), ...(worktree ? [worktree] : [])],
      extraDeniedWriteDirs: [folders.projectsRoot, store.sync, personalStore.sync],
      maxShellOutputBytes: cfg.maxShellOutputBytes,
    }),
  )
  if (sandbox.wrapped) diag.shellSandboxWraps += 1
  if (sandbox.pidFilePath) harness.watchdog?.registerPidFile(sandbox.pidFilePath)
})
