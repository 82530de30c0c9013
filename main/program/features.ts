/*
 * Puts together the list of features that FeatureSet starts, asks and closes, and builds three of
 * the larger parts that the list needs: the virtual machines, the harness and the controller of
 * local models. These parts are made before the runtime exists, so they hold `current` and call it
 * inside callbacks, when something really happens. The place of an entry in the list carries
 * meaning: plugins and starts follow it, and closing runs through it backwards. Much of what
 * features have to say to pages goes through the window bus, wrapped in an event with its own
 * `kind`.
 */
import path from 'node:path'
import { isSmokeExit } from '../base/env/smoke-env.ts'
import { builtFile } from '../base/files/built-file.ts'
import { quoteForPosixShell } from '../base/processes/quote-for-posix-shell.ts'
import { desktopShell } from '../base/shell.ts'
import type { TBenchPracticeCoordinator } from '../bench/tbench/coordinator.ts'
import type { SplitRouting } from '../exec/routing/split-routing.ts'
import { DetachedRunnerClient } from '../exec/runner/detached-runner-client.ts'
import { hostShellSandbox } from '../exec/sandbox/host-shell-sandbox.ts'
import { CoworkVmManager } from '../exec/vm/cowork-vms.ts'
import { detectExternalApps } from '../exec/workspace/external-apps.ts'
import { fileInvokes } from '../exec/workspace/file-invokes.ts'
import { gitInvokes } from '../exec/workspace/git-invokes.ts'
import { type Harness, harness } from '../harness/harness.ts'
import { getArtifactRegistry } from '../host/schemes/artifact-preview.ts'
import { LocalModelController } from '../local-servers/controller/local-model-controller.ts'
import { modelDialogs } from '../local-servers/controller/model-dialogs.ts'
import { inferenceHud } from '../local-servers/hud/inference-hud.ts'
import { surgeryStudio } from '../local-servers/qwen4/surgery-studio.ts'
import { consultInvokes } from '../memory/chats/consult-invokes.ts'
import type { LocalStores } from '../memory/local-stores.ts'
import { openAgentStore } from '../memory/stores/agent-store.ts'
import { conversationArchive } from '../memory/transcripts/conversation-archive.ts'
import { resolveZuzuravServeBinaryPath } from '../models/catalogue/server-programs.ts'
import { DesktopHostSwarmSync } from '../models/swarm/host-swarm-sync.ts'
import { seedingRewardInvokes } from '../models/swarm/seeding-rewards.ts'
import type { AgentTavikControlCoordinator } from '../tavik/control/coordinator.ts'
import type { AgentTavik } from '../tavik/core/agent-tavik.ts'
import { vantrelOs } from '../tavik/core/os/vantrel-os.ts'
import { cloudTools } from '../tools/cloud-tools.ts'
import type { ConnectedServers } from '../tools/mcp/connected-servers.ts'
import { pdfReader } from '../tools/pdf/read-pdf.ts'
import { buildWorkspaceIndex, captureLandmarkSection } from '../tools/workspace/index/workspace-index.ts'
import { languageTools } from '../tools/workspace/lsp/lsp-namespace.ts'
import type { LspWorkspaceManager } from '../tools/workspace/lsp/lsp-workspace-manager.ts'
import { DesktopDictationController } from '../voice/dictation/dictation.ts'
import { liveVoice } from '../voice/live/live-voice.ts'
import { devWallet } from '../wallet/wallet.ts'
import { worldwright } from '../worldwright/worldwright.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import type { ProgramFeature } from './feature-set.ts'
import { accountInvokes } from './invokes/account-invokes.ts'
import { agentWorkInvokes } from './invokes/agent-work-invokes.ts'
import { artifactInvokes } from './invokes/artifact-invokes.ts'
import { attachmentInvokes } from './invokes/attachment-invokes.ts'
import { conversationInvokes } from './invokes/conversation-invokes.ts'
import { interactionInvokes } from './invokes/interaction-invokes.ts'
import { permissionInvokes } from './invokes/permission-invokes.ts'
import { ownProviders } from './invokes/provider-invokes.ts'
import { sessionInvokes } from './invokes/session-invokes.ts'
import { workspaceInvokes } from './invokes/workspace-invokes.ts'
import { type LocalServers, servedInPlaceOf } from './local-servers.ts'
import type { ModelOptions } from './model-options.ts'
import type { OutsideAgents, OutsideAgentsSources } from './outside-agents.ts'
import { controlManifest } from './tavik-control.ts'

/**
 * A function and not the runtime itself, because the list is built first. Call it inside
 * callbacks, not while a feature is being constructed.
 */
type Current = () => DesktopRuntime

/**
 * Parts that are made before the list, as several of them also need each other: the harness, for
 * one, is built from the stores, the outside agents and the machines.
 */
export interface FeatureSources {
  readonly localServers: LocalServers
  readonly localModels: LocalModelController
  readonly localStores: LocalStores
  /**
   * Becomes the `plugins` of a plain object in the list and is called on that object, so it can't
   * count on a `this` of its own.
   */
  readonly modelProviders: ModelOptions['plugins']
  readonly tavik: AgentTavik
  readonly harness: Harness
  /**
   * Plugins are gathered in the order of the list, so this one has to stay behind the entries
   * whose tools it takes over.
   */
  readonly splitRouting: SplitRouting
  /**
   * Listed before the entry that closes the engine, so the machines are still there while the
   * engine ends.
   */
  readonly vms: CoworkVmManager
  readonly tavikControl: AgentTavikControlCoordinator
  /**
   * Listed after `servers`, and followed by an entry whose start opens those servers and lends
   * their children to these agents.
   */
  readonly outsideAgents: OutsideAgents
  readonly practice: TBenchPracticeCoordinator
  /** The person's tool servers. */
  readonly servers: ConnectedServers
}

/**
 * All that the program can do, in the order in which it starts; it ends in the opposite one. Each gets what it needs of
 * earlier ones, and reaches later ones through `current` once everything stands.
 */
export function listFeatures(sources: FeatureSources, current: Current): readonly ProgramFeature[] {
  // The sources that are not taken out here are used once each, at their place in the list.
  const { localModels, localServers, localStores, outsideAgents, servers, tavik, tavikControl } = sources
  const { hardware, qwen4 } = localServers
  // The servers stand first so that they are disposed of last, after all that may still use them.
  // Starts are begun in this order but not awaited, so a later feature can't count on an earlier
  // one having finished its start. At the end each `close` is awaited, for at most 5000 ms, before
  // the next one's turn.
  return [
    { close: () => localServers.dispose() },
    localStores,
    localModels,
    new DesktopHostSwarmSync({
      models: localModels,
      // Asked anew at each call, so a change of the account or of the local mode is seen without
      // building the feature again.
      account: () => current().authManager,
      isLocalOnly: () => current().localOnlyMode,
      isEnabled: !isSmokeExit(),
      appVersion: desktopShell.app.version,
      warn: (message) => localServers.logger.warn('quorlix', message),
    }),
    { invokes: seedingRewardInvokes(() => localServers.library.swarm.rewards) },
    inferenceHud({ qwen4, getHardwareReport: () => hardware.report }, current),
    surgeryStudio({ qwen4, homeDir: localServers.places.homeDir }, current),
    { plugins: sources.modelProviders },
    cloudTools({ getApiOrigin: () => current().authManager.apiOrigin }),
    tavik,
    servers,
    outsideAgents,
    { start: async () => outsideAgents.lendServers((await servers.open()).children) },
    sources.harness,
    sources.splitRouting, // takes over tools that are there by now
    sources.vms,
    {
      // One feature that says yes makes the whole set busy, so a running turn is enough.
      isBusy: () => current().engine.isTurnActive(),
      // Entries further down, such as the invokes and the runner client, have had their turn to
      // close by now; the stores, tools and harness above are still open.
      async close() {
        // The archive is waited for after the engine has closed, so that what the engine hands
        // over while ending is waited for too. Both steps share the one time limit of this entry.
        await current().engine.close()
        await conversationArchive.settled()
      },
    },
    sources.practice,
    tavikControl,
    controlManifest(servers, current),

    new DetachedRunnerClient({
      version: desktopShell.app.version,
      // A function, so the path is looked up when the runner is wanted and not while the list is
      // built.
      program: () => builtFile('runner-daemon.cjs'),
      stateRootDir: path.join(localServers.places.homeDir, '.vantrel', 'runner'),
      // The wrapper's `kind` tells pages whose event it is, since runner, dictation and model news
      // share one channel.
      onEvent: (event) => current().windowBus.pushIdeEventToWeb({ kind: 'runner_event', event }),
      // Read at the moment of asking, because the answer of the updater can change while the
      // program runs.
      quitScope: () => current().updater.resolveQuitScope(),
    }),

    { invokes: workspaceInvokes(current) },
    { invokes: sessionInvokes(current) },
    { invokes: conversationInvokes(current) },
    { invokes: attachmentInvokes(current) },
    { invokes: artifactInvokes(current), close: () => getArtifactRegistry().dispose() },
    { invokes: fileInvokes(current), state: async () => ({ externalApps: await detectExternalApps() }) },
    { invokes: gitInvokes(current) },
    { invokes: permissionInvokes(current) },
    { invokes: interactionInvokes(current) },
    ownProviders(current),
    new DesktopDictationController({
      places: localServers.places,
      media: desktopShell.media,
      logger: localServers.logger,
      push: (event) => current().windowBus.pushIdeEventToWeb({ kind: 'dictation_event', event }),
    }),
    liveVoice(() => ({ secret: current().secret, media: desktopShell.media })),
    { invokes: agentWorkInvokes(current) },
    { invokes: accountInvokes(current) },
    { invokes: consultInvokes },
    vantrelOs({ env: localServers.places.env }),
    worldwright(),
    devWallet({
      homeDir: localServers.places.homeDir,
      // Looked up on demand, like the program of the runner above.
      policyFile: () => builtFile('generated/wallet-policy.wasm'),
      warn: (message) => localServers.logger.warn('wallet', message),
    }),
  ]
}

/**
 * Can be called before the runtime stands: `current` is touched when there is a warning to log,
 * not during construction.
 */
export const createVms = (homeDir: string, current: Current): CoworkVmManager =>
  new CoworkVmManager({
    homeDir,
    source: path.join(desktopShell.app.appPath, 'dist', 'vx-cowork-vz.swift'),
    warn: (message) => current().logger.warn('cowork-vm', message),
  })

/**
 * `dynamicTools`, `fileLocks` and `tavik` come from the sources of the outside agents. The two
 * names left out are not needed here, so a caller needn't have them to build a harness.
 */
interface HarnessSources extends Omit<OutsideAgentsSources, 'secret' | 'homeDir'> {
  readonly languageServices: LspWorkspaceManager
  readonly localStores: LocalStores
  readonly outsideAgents: OutsideAgents
  readonly vms: CoworkVmManager
}

/** What makes agents behave. */
export const createHarness = (
  { dynamicTools, fileLocks, languageServices, localStores, outsideAgents, tavik, vms }: HarnessSources,
  current: Current,
): Harness =>
  harness({
    neighbours: {
      tavik,
      sidecars: tavik.sidecars,
      // A session for which no machine is known counts as running outside a VM.
      isInVm: (sessionId) => vms.machineOf(sessionId) !== undefined,
      // Within the arrow the name means the imported function, so this doesn't call itself. The
      // neighbours of the outside agents are spread in below: a key of theirs would win over the
      // ones above and lose to the ones that follow.
      servedInPlaceOf: (model) => servedInPlaceOf(current(), model),
      dynamicTools,
      ...outsideAgents.neighbours,
      lsp: languageTools(languageServices),
      workspaceIndex: { buildWorkspaceIndex, captureLandmarkSection },
      pdf: pdfReader,
      memory: localStores.ledger,
      openStore: openAgentStore,
      prepareHostShellSandbox: hostShellSandbox({
        warn: (message) => current().logger.warn('security', message),
        // Given as a function, so the folder is read when a sandbox is prepared.
        ownFolders: () => [desktopShell.app.userDataPath],
      }),
    },
    fileLocks,
    // Passed as a way to get the key, not as the key, because there is no runtime to read it from
    // yet.
    transcriptKey: () => current().transcriptKey,
    whoIsHere: () => current().whoIsHere(),
  })

/** What pages do with the models on this computer. */
export function createLocalModels(
  localServers: LocalServers,
  servers: ConnectedServers,
  current: Current,
): LocalModelController {
  // Later entries win: the library over the servers, and the named ones below over both. Spreading
  // copies own properties only, so a method on a prototype would not come along. `startCommand` is
  // a constant further down, so this function can't be called until the module has loaded. It
  // yields the quoted launcher for a packaged program with VX_LAUNCHER set, and 'npm start' in all
  // other cases.
  return new LocalModelController({
    ...localServers,
    ...localServers.library,
    // Read at each call, so the controller sees the preferences as they are now and not as they
    // were when it was made.
    getPrefs: () => current().prefs,
    // Changes go through the runtime as a patch, so the controller doesn't keep a second copy that
    // could drift from it.
    savePrefs: (patch) => current().applyPrefs(patch),
    pushSnapshot: (snapshot) => current().windowBus.pushIdeEventToWeb({ kind: 'local_model', snapshot }),
    isTurnActive: () => current().engine.isTurnActive(),
    isElsewhere: () => current().splitRouting.isModelElsewhere(),
    startCommand: startCommand(localServers.places.env),
    // The path is resolved again for each question, so a program that appears later is noticed
    // without a restart.
    hasZuzuravProgram: () => resolveZuzuravServeBinaryPath(localServers.places) !== null,
    // Opens the servers first, since the tool call needs their backend; a failure there rejects
    // before the tool is reached.
    async callHostTool(name, input, folder) {
      const { backend } = await servers.open()
      // Loaded with the first call instead of at start. Later calls get the module that is already
      // in memory.
      const { handleBuiltinMcpToolCall } = await import('../tools/host/vantrel-tools.ts')
      return handleBuiltinMcpToolCall(backend, name, input, folder)
    },
    desktop: modelDialogs(() => current().windowBus.primaryWindow()),
  })
}

/** An installed program is started by its launcher. */
const startCommand = ({ VX_LAUNCHER: launcher }: NodeJS.ProcessEnv): string =>
  desktopShell.app.isPackaged && launcher ? quoteForPosixShell(launcher) : 'npm start'
