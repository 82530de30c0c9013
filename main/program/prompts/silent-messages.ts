import type { AgentMessage } from '#shared/ipc/events.ts'
import { listOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { isSmokeExit } from '../../base/env/smoke-env.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { isSignedInOrLocal } from './is-signed-in-or-local.ts'

type Handler = (runtime: DesktopRuntime, message: AgentMessage) => void

/** What a page wants done without an answer; what changes is pushed to all pages. */
export const silentMessages: Readonly<Record<string, Handler>> = {
  getUpdateState({ updater, windowBus }) {
    windowBus.pushEventToWeb({ kind: 'update', ...updater.currentUpdateState() })
  },
  checkForUpdate: ({ updater }) => updater.requestUpdateCheck(),
  applyUpdate({ engine, updater }) {
    if (!engine.isTurnActive()) updater.applyPendingUpdate()
  },

  getAuth({ authCoordinator, authVerified, engine, localOnlyMode }) {
    if (authVerified || localOnlyMode) {
      authCoordinator.syncWindowAuthState()
      engine.hydrateJobsForConversation().catch(report('hydrate-jobs'))
    } else authCoordinator.verifyAuthStateAsync().catch(report('verify'))
  },
  networkOnline({ authCoordinator }) {
    authCoordinator.verifyAuthStateOnRecovery('online').catch(report('network-online-verify-auth'))
  },

  getCwd: ({ windowBus }) => windowBus.pushCwdStateToWeb(),
  pickCwd: forUsers((runtime) => {
    runtime.pickWorkingDirectory().catch(report('pick-cwd'))
  }),
  setCwd: forUsers((runtime, message) => {
    const path = textOf(message.path)
    if (path !== undefined) runtime.requestWorkingDirectory(path).catch(report('set-cwd'))
  }),

  setConversation: forUsers((runtime, message) => {
    const { engine } = runtime
    const conversationId = textOf(message.conversationId) ?? ''
    const cwd = trimmedTextOf(message.cwd)
    const isMoved = !conversationId.trim() && cwd !== undefined && cwd !== runtime.activeCwd
    runtime.chatStates.lookAt(conversationId.trim())
    // Mostly the person comes back from another program.
    if (message.isBack === true && !isMoved && conversationId.trim() === engine.getActiveConversationId()) return
    const knownChildIds = listOf(message.knownChildIds, trimmedTextOf)
    engine.setConversation(conversationId)
    if (conversationId.trim()) openFolderOf(runtime, conversationId.trim()).catch(report('open-folder'))
    else if (isMoved) runtime.requestWorkingDirectory(cwd).catch(report('set-cwd'))
    prewarm(runtime, 'prewarm-on-conv-switch')
    if (conversationId.trim() || knownChildIds.length > 0) {
      engine.hydrateSubagentsForConversation(conversationId, knownChildIds).catch(report('hydrate-subagents'))
    }
    engine.hydrateJobsForConversation(conversationId || undefined).catch(report('hydrate-jobs'))
  }),
  prewarmInference: (runtime) => prewarm(runtime, 'prewarm-on-composer-focus'),
  interrupt: forUsers(({ engine, prompts, typedCommands }, message) => {
    const conversationId = trimmedTextOf(message.conversationId)
    prompts.cancel(conversationId)
    typedCommands.interrupt(conversationId ?? engine.getActiveConversationId())
    engine.interrupt(conversationId).catch(report('interrupt'))
  }),
}

/** The conversation goes on where it has worked, and the page shows that, unless the person chooses another folder first. */
async function openFolderOf(runtime: DesktopRuntime, conversationId: string): Promise<void> {
  const before = runtime.activeCwd
  const folder = await runtime.engine.findConversationFolder(conversationId)
  const isCurrent = runtime.engine.getActiveConversationId() === conversationId && runtime.activeCwd === before
  if (folder && runtime.practice.hasPractised(conversationId, folder)) {
    // Without its container it goes on in the project that is shown.
    if (isCurrent && !runtime.engine.getConversationContainer(conversationId)) runtime.engine.setCwd(before)
    return
  }
  if (folder && folder !== before && isCurrent) runtime.applyWorkingDirectory(folder)
}

function forUsers(handle: Handler): Handler {
  return (runtime, message) => {
    if (isSignedInOrLocal(runtime)) handle(runtime, message)
  }
}

/** Makes the next answer come sooner, where the chosen model can be reached. */
function prewarm(runtime: DesktopRuntime, context: string): void {
  if (isSignedInOrLocal(runtime) && !isSmokeExit()) {
    runtime.engine.prewarmInferenceConnection().catch(report(context))
  }
}

const report = (context: string) => (error: unknown) => logNonFatalError('desktop/ipc-router', error, context)
