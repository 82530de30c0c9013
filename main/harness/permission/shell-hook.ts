import { homedir } from 'node:os'
import { Effect } from 'effect'
import { EngineToolError, engineNames, type ShellCreateEvent } from '#platform/engine/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { effectsOfCommand } from '../../exec/effects/effects-of-command.ts'
import { placesHere } from '../../exec/effects/places.ts'
import { secretFolders } from '../../exec/sandbox/host-shell-sandbox.ts'
import { watchChanges } from '../../exec/workspace/command-changes.ts'
import { enterContainer } from '../container/enter-container.ts'
import type { HarnessPluginContext } from '../context.ts'
import { subagentBinding } from '../session/subagents.ts'
import { isAllowedByPerson } from './decide.ts'
import { filesToKeep } from './kept-files.ts'
import { madeFiles } from './made-files.ts'

/**
 * Commands run where the session's tools run, and in a sandbox when the person wants one. A script hides what it does; so
 * the sandbox is the wall, and the person's word the door: what they have ordered or allowed runs outside.
 */
export const registerShellHook = (harness: HarnessPluginContext) =>
  Effect.sync(() =>
    harness.engine.shell.hook(
      'create.before',
      Effect.fnUntraced(function* (shell) {
        const sessionId = shell.env[engineNames.sessionVariable] ?? ''
        const container = harness.host.getSessionContainer(sessionId)
        if (container) return yield* enterContainer(shell, container)
        // Else an agent would read "\303\244.md", and could add no such file.
        setForGit(shell, [['core.quotePath', 'false']])
        yield* keepFiles(harness, shell, sessionId)
        if (isAllowedByPerson(sessionId, shell.command, shell.cwd)) return
        keepFromPushing(shell)
        if (harness.cfg.hostShellSandbox) yield* enterSandbox(harness, shell, sessionId)
      }),
    ),
  )

/** "Undo" brings back what the command does in the project. */
const keepFiles = Effect.fnUntraced(function* (
  harness: HarnessPluginContext,
  shell: ShellCreateEvent,
  sessionId: string,
) {
  const { command, cwd } = shell
  const project = harness.sessionCwd(sessionId)
  const places = placesHere([project, cwd], secretFolders(homedir()))
  const made = madeFiles(harness, sessionId)
  const effects = effectsOfCommand(command, cwd, places)
  const changes = watchChanges(sessionId, command)
  shell.keeps = yield* Effect.promise(() => filesToKeep(command, effects, { cwd: project, made, places }, changes))
})

/** The model reads it in the message of git. */
const nowhere = '/run-git-push-as-a-command-of-its-own/'
const remotes = ['https://', 'http://', 'ssh://', 'git@']

/** One command that only tells what a push would do. Other options could take `-n` for their value, or take it back. */
const dryPush =
  /^\s*git push(?=.* (?:--dry-run|-n)(?: |$))(?: +(?:--dry-run|--force|--tags|--set-upstream|-[fnuv]|[\p{L}\p{N}_+][\p{L}\p{M}\p{N}_./@+-]*))* *$/u

/** Also for a push that a script hides. Fetching goes on. */
function keepFromPushing(shell: ShellCreateEvent): void {
  if (dryPush.test(shell.command)) return
  setForGit(
    shell,
    remotes.map((remote) => [`url.${nowhere}.pushInsteadOf`, remote]),
  )
}

/** Git takes settings from the environment, too. Those that stand there already stay. */
function setForGit({ env }: ShellCreateEvent, settings: readonly (readonly [name: string, value: string])[]): void {
  const first = Number(env.GIT_CONFIG_COUNT) || 0
  for (const [index, [name, value]] of settings.entries()) {
    env[`GIT_CONFIG_KEY_${first + index}`] = name
    env[`GIT_CONFIG_VALUE_${first + index}`] = value
  }
  env.GIT_CONFIG_COUNT = String(first + settings.length)
}

const enterSandbox = Effect.fnUntraced(function* (
  harness: HarnessPluginContext,
  shell: ShellCreateEvent,
  sessionId: string,
) {
  const { diag, folders, neighbours } = harness
  const { prepareHostShellSandbox } = neighbours
  // Whoever asks for a sandbox must not get a command without one.
  if (!prepareHostShellSandbox)
    return yield* new EngineToolError({ message: 'The sandbox for commands is not available.' })
  const stores = yield* Effect.promise(() => harness.mountedStores(sessionId))
  const { store, personalStore } = folders.ofSession(sessionId)
  const worktree = subagentBinding.peek(sessionId)?.spawn?.worktree?.worktreeCwd
  const request = {
    sessionsRoot: folders.sessionsRoot,
    sessionId,
    workspaceRoot: harness.sessionCwd(sessionId),
    extraAllowedWriteDirs: [...(stores ? [store.files, personalStore.files] : []), ...(worktree ? [worktree] : [])],
    extraDeniedWriteDirs: [folders.projectsRoot, store.sync, personalStore.sync],
  }
  const sandbox = yield* Effect.tryPromise({
    try: () => prepareHostShellSandbox(shell, request),
    catch: (error) => new EngineToolError({ message: messageOf(error) }),
  })
  if (sandbox.wrapped) diag.shellSandboxWraps += 1
  if (sandbox.pidFilePath) harness.watchdog?.registerPidFile(sandbox.pidFilePath)
})
