import type { PageMessage, SilentMethod } from '#shared/ipc/events.ts'
import { listOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { isSmokeExit } from '../../base/env/smoke-env.ts'
import { hearFrom, isSilent } from '../../base/files/resolve-directory.ts'
import { bringBack } from '../bring-back.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { stopWork } from '../stop-work.ts'
import { isGone } from '../working-folder.ts'
import { isSignedInOrLocal } from './is-signed-in-or-local.ts'

type Handler = (runtime: DesktopRuntime, message: PageMessage) => void

/** What a page wants done without an answer; what changes is pushed to all pages. */
export const silentMessages: Readonly<Record<SilentMethod, Handler>> = {
  getUpdateState({ updater, windowBus }) {
    windowBus.pushEventToWeb({ kind: 'update', ...updater.currentUpdateState() })
  },
  checkForUpdate: ({ updater }) => updater.requestUpdateCheck(),
  applyUpdate: ({ updater }) => updater.applyPendingUpdate(),

  getAuth({ authCoordinator, authVerified, engine, localOnlyMode }) {
    if (authVerified || localOnlyMode) {
      authCoordinator.syncWindowAuthState()
      engine.hydrateJobsForConversation().catch(report('hydrate-jobs'))
    } else authCoordinator.verifyAuthStateAsync().catch(report('verify'))
  },
  announceLogout: ({ authCoordinator }) => authCoordinator.announceLogout(),
  networkOnline({ authCoordinator }) {
    authCoordinator.verifyAuthStateOnRecovery('online').catch(report('network-online-verify-auth'))
  },

  getCwd: ({ windowBus }) => windowBus.pushCwdStateToWeb(),
  pickCwd: forUsers((runtime) => {
    runtime.pickWorkingDirectory().catch(report('pick-cwd'))
  }),
  setCwd: forUsers((runtime, message) => {
    const path = textOf(message.path)
    if (path !== undefined) openFolder(runtime, path).catch(report('set-cwd'))
  }),

  setConversation: forUsers((runtime, message) => {
    const { engine, localModels, splitRouting, windowBus } = runtime
    const conversationId = textOf(message.conversationId) ?? ''
    const named = trimmedTextOf(message.cwd)
    const chosen = runtime.folderChosenHere
    // Who comes from the dialog has just chosen a folder, of which the page may not have heard yet.
    const cwd = message.isBack === true ? (chosen ?? named) : (named ?? chosen)
    const isMoved = !conversationId.trim() && cwd !== undefined && cwd !== runtime.activeCwd
    runtime.chatStates.lookAt(conversationId.trim())
    runtime.prompts.lookAt(conversationId.trim())
    // Mostly the person comes back from another program.
    if (message.isBack === true && !isMoved && conversationId.trim() === engine.getActiveConversationId()) return
    const knownChildIds = listOf(message.knownChildIds, trimmedTextOf)
    const wasElsewhere = splitRouting.isModelElsewhere()
    engine.setConversation(conversationId)
    if (splitRouting.isModelElsewhere() !== wasElsewhere) {
      windowBus.pushIdeEventToWeb({ kind: 'local_model', snapshot: localModels.buildSnapshot() })
    }
    // Who comes back to a window that still shows an archived one hasn't opened it.
    if (conversationId.trim() && message.isBack !== true) bringBack(conversationId.trim()).catch(report('bring-back'))
    if (conversationId.trim()) openFolderOf(runtime, conversationId.trim()).catch(report('open-folder'))
    else if (isMoved) openFolder(runtime, cwd, 'chat').catch(report('set-cwd'))
    else windowBus.pushCwdStateToWeb()
    prewarm(runtime, 'prewarm-on-conv-switch')
    if (conversationId.trim() || knownChildIds.length > 0) {
      engine.hydrateSubagentsForConversation(conversationId, knownChildIds).catch(report('hydrate-subagents'))
    }
    engine.hydrateJobsForConversation(conversationId || undefined).catch(report('hydrate-jobs'))
  }),
  prewarmInference: (runtime) => prewarm(runtime, 'prewarm-on-composer-focus'),
  interrupt: forUsers((runtime, message) => {
    const { engine, prompts, typedCommands } = runtime
    const conversationId = trimmedTextOf(message.conversationId)
    if (conversationId && message.isForGood === true) {
      stopWork(runtime, conversationId).catch(report('stop-work'))
      return
    }
    prompts.cancel(conversationId)
    typedCommands.interrupt(conversationId ?? engine.getActiveConversationId())
    engine.interrupt(conversationId).catch(report('interrupt'))
  }),
}

/** Of one that is gone the person hears, or what was written for it would be done in the folder that is open still. */
async function openFolder(runtime: DesktopRuntime, folder: string, from?: 'chat'): Promise<void> {
  const conversationId = runtime.engine.getActiveConversationId()
  const opened = await runtime.requestWorkingDirectory(folder, undefined, from)
  if (opened.ok || opened.reason !== 'invalid') return
  runtime.windowBus.pushEventToWeb({ kind: 'error', message: isGone(folder), conversationId })
}

/**
 * The conversation goes on where it works, and the page shows that, unless the person chooses another folder first. One that
 * only another device has named is asked about, as if a page had named it.
 */
async function openFolderOf(runtime: DesktopRuntime, conversationId: string): Promise<void> {
  const { engine, practice, windowBus } = runtime
  const before = runtime.activeCwd
  const { folder, isForeign } = await engine.findPlace(conversationId)
  const isPractised = practice.hasPractised(conversationId, folder)
  await hearFrom(isPractised ? before : folder)
  if (engine.getActiveConversationId() !== conversationId || runtime.activeCwd !== before) return
  if (isPractised) {
    // Without its container it goes on in the project that is shown.
    if (!engine.getConversationContainer(conversationId)) engine.setCwd(before)
  } else if (folder && folder !== before && !isSilent(folder)) {
    if (isForeign) await runtime.requestWorkingDirectory(folder, conversationId, 'chat')
    else runtime.applyWorkingDirectory(folder)
    return
  }
  windowBus.pushCwdStateToWeb()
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
