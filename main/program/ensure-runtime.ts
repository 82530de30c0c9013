import { messageOf } from '#shared/text/message-of.ts'
import { VantrelEngine } from '../engine/vantrel-engine.ts'
import { DesktopAuthManager } from '../host/account/desktop-auth-manager.ts'
import { resolveLaunchWorkspace } from '../host/base/launch-workspace.ts'
import { type DesktopLogger, getDesktopLogger } from '../host/base/logger.ts'
import { type SecretSlot, secretSlot } from '../host/base/secret-slot.ts'
import { getDesktopStore } from '../host/base/settings/desktop-store.ts'
import { desktopShell } from '../host/base/shell.ts'
import { watchProviders } from '../inference/status/provider-statuses.ts'
import { DesktopLocalKeyManager } from '../memory/keys/local-key-manager.ts'
import { terminalMirrors } from '../memory/terminal-mirrors.ts'
import { conversationArchive } from '../memory/transcripts/conversation-archive.ts'
import { inspectPdfBuffer } from '../tools/pdf/inspect-pdf-buffer.ts'
import { AuthCoordinator } from './auth/auth-coordinator.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import { createInferenceHud, createLocalModels } from './local-models.ts'
import { createLocalServers, searchPlaces } from './local-servers.ts'
import { modelOptions } from './model-options.ts'
import { applyPrefs, selectModel } from './prefs.ts'
import { PromptIntake } from './prompts/prompt-intake.ts'
import { createEngineEventBridge } from './pushes/engine-event-bridge.ts'
import { OpenRequests } from './pushes/open-requests.ts'
import { ReplyPreviews } from './pushes/reply-previews.ts'
import { createWindowBus } from './pushes/window-bus.ts'
import { createUpdater } from './updates/create-updater.ts'
import { WorkingFolder } from './working-folder.ts'

let runtime: DesktopRuntime | undefined

/** The process's one runtime. It's there at once: what takes time starts when it is first needed. */
export function ensureDesktopRuntime(): DesktopRuntime {
  runtime ??= assembleRuntime(() => {
    if (!runtime) throw new Error('Desktop runtime is not ready')
    return runtime
  })
  return runtime
}

/** Services reach each other through `current`, once all of them are there. */
function assembleRuntime(current: () => DesktopRuntime): DesktopRuntime {
  const logger = getDesktopLogger()
  const store = getDesktopStore()
  const prefs = store.getPrefs()
  const folder = new WorkingFolder(current, resolveLaunchWorkspace())
  const localKeyManager = openLocalKeys(logger)
  const transcriptKey = localKeyManager?.deriveStoreKey('transcripts/mirrors.jsonl')
  const secret = (name: string): SecretSlot => secretSlot(store, name, desktopShell.strings)
  const authManager = new DesktopAuthManager({ secret })
  const windowBus = createWindowBus(current)

  const localServers = createLocalServers(searchPlaces(), store, logger)
  const providers = watchProviders({ getPrefs: () => store.getPrefs(), secret })
  const { apiOrigin } = authManager
  const getCloudAuthHeader = async (options?: { readonly force: boolean }) => {
    const header = current().localOnlyMode ? null : await authManager.getFreshAuthHeader(options)
    return current().localOnlyMode ? null : header // chosen while the cloud took its time
  }
  const engine = new VantrelEngine({
    cwd: folder.active,
    apiOrigin,
    refreshAuthHeader: getCloudAuthHeader,
    enforceAgentTavikOnly: true,
    ...modelOptions({ localServers, store, secret, providers, apiOrigin, getCloudAuthHeader, current }),
    archive: {
      save(conversation) {
        const account = current().localOnlyMode ? null : authManager.currentSession
        return conversationArchive.save({ ...conversation, accountId: account?.accountId })
      },
    },
    terminals: terminalMirrors,
    localTranscriptEncryptionKey: transcriptKey,
    onEvent: createEngineEventBridge(current),
  })
  engine.setModel(prefs.selectedModel)

  return {
    logger,
    store,
    engine,
    localServers,
    localModels: createLocalModels(localServers, current),
    inferenceHud: createInferenceHud(localServers, current),
    providers,
    windowBus,
    openRequests: new OpenRequests(windowBus.pushIdeEventToWeb),
    prompts: new PromptIntake(current, inspectPdfBuffer),
    authManager,
    authCoordinator: new AuthCoordinator(authManager, current),
    updater: createUpdater(windowBus),
    localKeyManager,
    transcriptKey,

    get prefs() {
      return store.getPrefs()
    },
    applyPrefs: (patch) => applyPrefs(current(), patch),
    selectModel: (id) => selectModel(current(), id),
    secret,

    authVerified: false,
    localOnlyMode: prefs.localOnlyMode,

    get activeCwd() {
      return folder.active
    },
    get recentCwds() {
      return folder.recent
    },
    applyWorkingDirectory: (path) => folder.open(path),
    requestWorkingDirectory: (path) => folder.request(path),
    pickWorkingDirectory: () => folder.pick(),

    replyPreviews: new ReplyPreviews(),
  }
}

/** Without the keyring there are no keys, and what is kept of conversations lies open. */
function openLocalKeys(logger: DesktopLogger): DesktopLocalKeyManager | undefined {
  try {
    return new DesktopLocalKeyManager({ keyringCipher: desktopShell.strings })
  } catch (error) {
    const reason = messageOf(error)
    logger.warn(
      'security',
      `Local at-rest encryption is unavailable because the keyring encryption is inactive: ${reason}`,
    )
  }
}
