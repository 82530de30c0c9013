/*
 * Builds one runtime from a given world in a single synchronous pass, from the leaves up: servers
 * and models first, then tools, features and the engine, and the runtime object last. Parts that
 * depend on each other in a circle get `current`, a function that returns the runtime, rather than
 * the object itself. They may keep it and call it later, but not while they are being built. What
 * several parts must agree on, such as the tool registry, the file locks and the tavik, is made
 * once here and handed to each of them.
 */
import path from 'node:path'
import type { LaunchWorkspace } from '../base/env/launch-workspace.ts'
import type { DesktopLogger } from '../base/logger.ts'
import type { DesktopStore } from '../base/settings/desktop-store.ts'
import type { SecretSlot } from '../base/settings/secret-slot.ts'
import type { VantrelEngineOptions } from '../engine/options.ts'
import { VantrelEngine } from '../engine/vantrel-engine.ts'
import { SplitRouting } from '../exec/routing/split-routing.ts'
import { FileOperationLockManager } from '../exec/workspace/file-locks.ts'
import type { CloudAccount } from '../host/account/cloud-account.ts'
import { watchProviders } from '../inference/status/provider-statuses.ts'
import type { DesktopLocalKeyManager } from '../memory/keys/local-key-manager.ts'
import { LocalStores } from '../memory/local-stores.ts'
import { terminalMirrors } from '../memory/terminal-mirrors.ts'
import { conversationArchive } from '../memory/transcripts/conversation-archive.ts'
import type { SearchPlaces } from '../models/search-places.ts'
import { AgentTavikControlCoordinator } from '../tavik/control/coordinator.ts'
import { AgentTavik } from '../tavik/core/agent-tavik.ts'
import { DynamicToolRegistry } from '../tools/dynamic-tools.ts'
import { inspectPdfBuffer } from '../tools/pdf/inspect-pdf-buffer.ts'
import { LspWorkspaceManager } from '../tools/workspace/lsp/lsp-workspace-manager.ts'
import { AuthCoordinator, isLocalByChoice } from './auth/auth-coordinator.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import { ProgramFastPath } from './fast-path.ts'
import { FeatureSet } from './feature-set.ts'
import { createHarness, createLocalModels, createVms, listFeatures } from './features.ts'
import { createLocalServers } from './local-servers.ts'
import { modelOptions } from './model-options.ts'
import { OutsideAgents } from './outside-agents.ts'
import { startPractice } from './practice.ts'
import { applyPrefs, selectModel } from './prefs.ts'
import type { ReadPdf } from './prompts/attached-pdfs.ts'
import { PromptIntake } from './prompts/prompt-intake.ts'
import { TypedCommands } from './prompts/typed-commands.ts'
import { ChatStates } from './pushes/chat-states.ts'
import { createEngineEventBridge } from './pushes/engine-event-bridge.ts'
import { OpenRequests } from './pushes/open-requests.ts'
import { ReplyPreviews } from './pushes/reply-previews.ts'
import { createWindowBus } from './pushes/window-bus.ts'
import { tavikUi } from './tavik-control.ts'
import { toolServers } from './tool-servers.ts'
import { createUpdater } from './updates/create-updater.ts'
import { WorkingFolder } from './working-folder.ts'

/** What the program finds when it starts. Tests bring a small one of their own. */
export interface World {
  readonly logger: DesktopLogger
  readonly store: DesktopStore
  /** Of a secret that the keyring seals. */
  readonly secret: (name: string) => SecretSlot
  /**
   * May hold a session in local mode too, so having an account doesn't mean that the cloud may be
   * used.
   */
  readonly account: CloudAccount
  /** Absent without the system's keyring. */
  readonly localKeys?: DesktopLocalKeyManager
  readonly workspace: LaunchWorkspace
  /** Environment, home and the program's own folders. */
  readonly places: SearchPlaces
  /** Where the engine keeps its data, if not in the usual places. */
  readonly engine?: Partial<VantrelEngineOptions>
  /**
   * Without it `inspectPdfBuffer` reads the files.
   */
  readonly readPdf?: ReadPdf
  /** What the tailnet's own program says of the person's computers, if that isn't to be asked. */
  readonly runTailscaleStatusJson?: () => Promise<string | null>
}

/** Brings the parts of the main process together. They reach each other through `current`, once all of them are there. */
export function assembleRuntime(world: World): DesktopRuntime {
  const { logger, store, secret, account, localKeys, places, readPdf = inspectPdfBuffer } = world
  // `runtime` is a constant that is assigned at the very end, so a call before that throws a
  // ReferenceError instead of returning undefined. Whatever is built below may call this in
  // callbacks, not in its constructor.
  const current = () => runtime
  const folder = new WorkingFolder(current, world.workspace)
  // Read from the session at every call, so it follows whoever signs in or out. In local mode it
  // still names the account, which is why new chats have a rule of their own below.
  const whoIsHere = () => account.currentSession?.accountId
  /** Under which account a chat is kept that begins now. Without one it is everybody's. */
  const accountOfNewChats = () => (isLocalByChoice(current()) ? undefined : whoIsHere())
  // Undefined without a keyring. Engine and runtime get this same value, derived once.
  const transcriptKey = localKeys?.deriveStoreKey('transcripts/mirrors.jsonl')
  const windowBus = createWindowBus(current)

  const localServers = createLocalServers(places, store, logger, current)
  const servers = toolServers(current)
  const localModels = createLocalModels(localServers, servers, current)
  // What counts here is the runtime's flag, not the saved setting, so a start that went local for
  // want of a network gets no header either. Null means that the request has no account to go
  // with.
  const getCloudAuthHeader = async (options?: { readonly force: boolean }) => {
    const header = current().localOnlyMode ? null : await account.getFreshAuthHeader(options)
    return current().localOnlyMode ? null : header // chosen while the cloud took its time
  }
  const splitRouting = new SplitRouting(
    {
      folder: path.join(places.homeDir, '.vantrel', 'desktop', 'remote-infer'),
      // A function, so the key is derived when it is asked for and not during the start.
      sealingKey: () => localKeys?.deriveStoreKey('remote-infer/infer-grants.json'),
      runTailscaleStatusJson: world.runTailscaleStatusJson,
      onRouteTelemetry: (route) => current().features.tell('onInferenceRoute', route),
      kept: conversationArchive,
      // The module is loaded when the first tunnel is asked for, which keeps it out of the start.
      // Later calls get the module that is already loaded.
      connectTunnel: async (...asked) => (await import('../exec/tunnel/connect-tunnel.ts')).connectTunnel(...asked),
    },
    current,
  )
  // Kept as an object because `providers` is needed twice: by the model options here and by the
  // runtime at the end. A second call of `watchProviders` would give the runtime another watcher
  // than the models use.
  const sources = {
    localServers,
    splitRouting,
    store,
    secret,
    getCloudAuthHeader,
    apiOrigin: account.apiOrigin,
    current,
    providers: watchProviders({ getPrefs: () => store.getPrefs(), secret }),
  }
  // Has two halves that go different ways: `plugins` into the list of features, `options` into the
  // engine. It must therefore come before both.
  const models = modelOptions(sources)
  // The one instance for the outside agents, the harness and the features. `taintOf` asks it as
  // well, so the fast path and the control coordinator judge a session by the same state.
  const tavik = new AgentTavik()
  const taintOf = (sessionId: string) => tavik.taintOf(sessionId)
  const fastPath = new ProgramFastPath(current, taintOf)
  const ui = tavikUi(servers, current)
  // Spread into both the outside agents and the harness, so that both work with the same registry
  // and the same lock manager.
  const tools = { dynamicTools: new DynamicToolRegistry(), fileLocks: new FileOperationLockManager() }
  const outsideAgents = new OutsideAgents({ ...tools, secret, tavik, homeDir: places.homeDir }, current)
  const { delegations } = outsideAgents
  const practice = startPractice(places, current)
  const neighbours = { ui, fastPath, taintOf, delegations, practice }
  // Wrapped in a function because `engine` is declared further down. Passing the object directly
  // would read the constant before it has a value and throw.
  const tavikControl = new AgentTavikControlCoordinator(() => ({ engine, ...neighbours }))
  const vms = createVms(places.homeDir, current)
  const languageServices = new LspWorkspaceManager()
  const localStores = new LocalStores({
    homeDir: places.homeDir,
    isInMemory: store.dbPath === ':memory:',
    key: (file) => localKeys?.deriveStoreKey(file),
    whoIsHere,
  })
  const harness = createHarness({ ...tools, languageServices, localStores, tavik, outsideAgents, vms }, current)
  // Must exist before the engine, which takes its plugins from here.
  const features = new FeatureSet(
    listFeatures(
      {
        localServers,
        localModels,
        localStores,
        tavik,
        harness,
        tavikControl,
        outsideAgents,
        servers,
        splitRouting,
        practice,
        vms,
        modelProviders: models.plugins,
      },
      current,
    ),
  )
  // Later entries win: the model options may replace what stands above them, and `world.engine`
  // comes last, so it replaces anything here. A test that brings its own `cwd`, for example, gets
  // that one instead of the active folder.
  const engine: VantrelEngine = new VantrelEngine({
    cwd: folder.active,
    apiOrigin: account.apiOrigin,
    refreshAuthHeader: getCloudAuthHeader,
    // Looked up at each question, so a changed setting holds without a restart. A setting that is
    // missing counts as no.
    asksBeforeActions: () => store.getPrefs().interactiveApprovals === true,
    ...models.options,
    fastPath,
    // This and the next callback use `runtime` directly, which works as long as the engine doesn't
    // call them from its constructor.
    readLeftPrompt: (prompt) => runtime.prompts.readLeftPrompt(prompt),
    isPromptWaiting: (conversationId) => runtime.prompts.isWaiting(conversationId),
    wasOpened: (path) => folder.wasOpened(path),
    reachExecutionHost: (conversationId) => splitRouting.comeBack(conversationId),
    plugins: (host) => features.plugins(host),
    getAccountId: accountOfNewChats,
    whoIsHere,
    archive: conversationArchive,
    terminals: terminalMirrors,
    languageServices,
    localTranscriptEncryptionKey: transcriptKey,
    onEvent: createEngineEventBridge(current),
    ...world.engine,
  })
  // Done on the engine itself, since `selectModel` needs a runtime and there is none yet.
  engine.setModel(store.getPrefs().selectedModel)
  const openRequests = new OpenRequests(windowBus.pushIdeEventToWeb)
  const chatStates = new ChatStates({
    openRequests,
    isTurnActive: (conversationId) => engine.isTurnActive(conversationId),
    // Both must be true: the chat is the active one and the main window has the focus. Without a
    // window the comparison is `undefined === true`, so the chat counts as not looked at.
    isLookedAt: (conversationId) =>
      conversationId === engine.getActiveConversationId() && windowBus.primaryWindow()?.isFocused() === true,
    push: (chatStates) => windowBus.pushIdeEventToWeb({ kind: 'chat_states', chatStates }),
    kept: {
      // The account is asked for at each call, so after a change of person the endings are looked
      // up for the new one.
      endings: () => conversationArchive.endings(whoIsHere()),
      keepEnding: (conversationId, ending) => conversationArchive.keepEnding(conversationId, ending),
    },
  })

  // The constructors in this literal still run before `runtime` has its value. The AuthCoordinator
  // subscribes to the account here, and its listener asks for the runtime first, so the account
  // must not call a new listener at once.
  const runtime: DesktopRuntime = {
    logger,
    store,
    secret,
    engine,
    features,
    localServers,
    localModels,
    windowBus,
    transcriptKey,
    fastPath,
    tavikControl,
    outsideAgents,
    splitRouting,
    practice,
    harness,
    providers: sources.providers,
    openRequests,
    chatStates,
    prompts: new PromptIntake(current, readPdf),
    typedCommands: new TypedCommands(current),
    authManager: account,
    authCoordinator: new AuthCoordinator(account, current),
    updater: createUpdater(current),
    localKeyManager: localKeys,
    // Getters ask `localStores` at each access, while the memory bridge below is read once, here.
    get localProjectsStore() {
      return localStores.projects
    },
    get localTranscriptsStore() {
      return localStores.transcripts
    },
    localMemoryBridge: localStores.memoryBridge,

    // Read anew at each access. Code that has taken `prefs` out of the runtime should take it
    // again after `applyPrefs` if it needs the new values.
    get prefs() {
      return store.getPrefs()
    },
    // Names `runtime` rather than `this`, so callers can take the function out of the object, as
    // the AuthCoordinator does.
    applyPrefs: (patch) => applyPrefs(runtime, patch),
    selectModel: (id) => selectModel(runtime, id),

    authVerified: false,
    localOnlyMode: store.getPrefs().localOnlyMode,
    whoIsHere,

    // Follows the folder as it changes, whereas the engine's `cwd` above was read once at the
    // start.
    get activeCwd() {
      return folder.active
    },
    get recentCwds() {
      return folder.recent
    },
    get folderChosenHere() {
      return folder.chosenHere
    },
    folderHearing: (conversationId) => folder.hearingFor(conversationId),
    applyWorkingDirectory: (path) => folder.open(path),
    requestWorkingDirectory: (...asked) => folder.request(...asked),
    pickWorkingDirectory: () => folder.pick(),
    beginChatIn: (path) => folder.beginChatIn(path),

    replyPreviews: new ReplyPreviews(),
  }
  return runtime
}
