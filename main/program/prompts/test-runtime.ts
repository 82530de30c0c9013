import { mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { Events } from '#platform/shell/emitter.ts'
import type { ShellPage, ShellWindow } from '#platform/shell/types.ts'
import { type ChatModelOptions, startChatModelPeer } from '#test/peers/chat-model.ts'
import { VantrelEngine } from '../../engine/vantrel-engine.ts'
import type { CloudAccount } from '../../host/account/cloud-account.ts'
import { DesktopLogger } from '../../host/base/logger.ts'
import type { SecretSlot } from '../../host/base/secret-slot.ts'
import { openDesktopStore } from '../../host/base/settings/desktop-store.ts'
import { watchProviders } from '../../inference/status/provider-statuses.ts'
import { conversationArchive } from '../../memory/transcripts/conversation-archive.ts'
import { inspectPdfBuffer } from '../../tools/pdf/inspect-pdf-buffer.ts'
import { AuthCoordinator } from '../auth/auth-coordinator.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { createInferenceHud } from '../local-models.ts'
import { createLocalServers } from '../local-servers.ts'
import { modelOptions } from '../model-options.ts'
import { applyPrefs, selectModel } from '../prefs.ts'
import { createEngineEventBridge } from '../pushes/engine-event-bridge.ts'
import { OpenRequests } from '../pushes/open-requests.ts'
import { ReplyPreviews } from '../pushes/reply-previews.ts'
import { createWindowBus } from '../pushes/window-bus.ts'
import { createUpdater } from '../updates/create-updater.ts'
import { PromptIntake } from './prompt-intake.ts'
import type { ReadPdf } from './read-documents.ts'
import { routeAgentMessage } from './route-agent-message.ts'

/** A runtime with a real engine, whose model a scripted peer plays, and with one window, until the test ends. */
export async function startTestRuntime({
  readPdf = inspectPdfBuffer,
  ...script
}: ChatModelOptions & { readPdf?: ReadPdf } = {}) {
  // Has to be up first, since its address goes into the settings of the local servers below.
  const model = await startChatModelPeer(script)
  // The temporary directory can be a symbolic link. With the real path, folders that tests compare
  // are written the same way everywhere.
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-runtime-')))
  vi.stubEnv('VX_SEARCH_DB_PATH', path.join(folder, 'search.db'))
  const store = openDesktopStore(':memory:')
  // The runtime is a const declared further down, so calling this while it is still being built
  // would throw.
  const current = () => runtime
  const windowBus = createWindowBus(current)
  const secret = secretsInMemory()
  const logger = new DesktopLogger(':memory:')
  // Given to the local servers only; the environment of the process is left alone.
  const env = { VX_QUORLIX_QWEN4_URL: model.url }
  const localServers = createLocalServers({ platform: 'linux', arch: 'x64', env, homeDir: folder }, store, logger)
  const providers = watchProviders({ getPrefs: () => store.getPrefs(), secret })
  // A loopback address, so what is sent to this origin does not leave the computer.
  const apiOrigin = 'http://127.0.0.1:9'
  const runtime: DesktopRuntime = {
    logger,
    store,
    windowBus,
    localServers,
    inferenceHud: createInferenceHud(localServers, current),
    providers,
    engine: new VantrelEngine({
      cwd: folder,
      apiOrigin,
      configDir: path.join(folder, 'config'),
      databasePath: path.join(folder, 'engine.db'),
      projectsDir: path.join(folder, 'projects'),
      searchDbPath: path.join(folder, 'search.db'),
      archive: conversationArchive,
      enforceAgentTavikOnly: true,
      ...modelOptions({
        localServers,
        store,
        secret,
        providers,
        apiOrigin,
        getCloudAuthHeader: async () => null,
        current,
      }),
      onEvent: createEngineEventBridge(current),
    }),
    authManager: signedOut,
    authCoordinator: new AuthCoordinator(signedOut, current),
    openRequests: new OpenRequests(windowBus.pushIdeEventToWeb),
    prompts: new PromptIntake(current, readPdf),
    updater: createUpdater(windowBus),
    localKeyManager: undefined,
    transcriptKey: undefined,
    // Read from the store at each access, so a change made by applyPrefs is seen at once.
    get prefs() {
      return store.getPrefs()
    },
    applyPrefs: (patch) => applyPrefs(runtime, patch),
    selectModel: (id) => selectModel(runtime, id),
    secret,
    authVerified: false,
    localOnlyMode: true,
    activeCwd: folder,
    recentCwds: [folder],
    // The folder stays as it is here, whatever a message asks for.
    applyWorkingDirectory: () => false,
    // With 'busy' a refused folder stays quiet, as the page is told of an error only when the
    // reason is 'invalid'.
    requestWorkingDirectory: async () => ({ ok: false, reason: 'busy' }),
    pickWorkingDirectory: async () => false,
    replyPreviews: new ReplyPreviews(),
  }
  const page = new TestPage()
  runtime.windowBus.attachWindowListeners(page.window)

  // The order matters: the engine has its databases in the folder, so it is closed before the
  // folder is deleted, and it is closed before the model that it may still be talking to.
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await runtime.engine.close()
    await model.close()
    await rm(folder, { recursive: true })
  })
  // The page is also the sender, so acknowledgements and replies come back to the same list as the
  // pushes.
  const say = (message: object) => routeAgentMessage(runtime, message, page as unknown as ShellPage)
  return { runtime, model, page, say }
}

/** Not every computer that runs tests has a keyring. */
function secretsInMemory(): (name: string) => SecretSlot {
  // One map for each runtime, so tests share no secrets, while slots with the same name see the
  // same value.
  const secrets = new Map<string, string>()
  return (name) => ({
    load: () => secrets.get(name) ?? null,
    save: (secret) => void secrets.set(name, secret),
    clear: () => void secrets.delete(name),
  })
}

/** Nobody has signed in. */
const signedOut = {
  currentSession: null,
  isAuthenticated: false,
  // Takes a listener that is never called and returns an unsubscribe function that does nothing.
  onSessionChange: () => () => {},
} as unknown as CloudAccount

/** A window whose page notes everything that it is told, on whatever channel. */
class TestPage extends Events<{ 'load-finished': [] }> {
  /**
   * In order of arrival, and kept until a test empties it.
   */
  readonly told: object[] = []
  readonly window = Object.assign(new Events(), { page: this, isFocused: () => true }) as unknown as ShellWindow

  /**
   * A message without a payload is noted as an empty object, so it still counts.
   */
  send(_channel: string, payload: object = {}): void {
    this.told.push(payload)
  }

  /** Waits for a message with these members. */
  hears(members: object): Promise<void> {
    // Tries again until a message fits or the wait runs out. Messages that came before the call
    // count too, so a test that waits for the same thing twice has to empty told or name more
    // members.
    return vi.waitFor(() => expect(this.told).toContainEqual(expect.objectContaining(members)))
  }
}
