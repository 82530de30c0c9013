/*
 * Builds the model servers of this computer, with the library of their files and the hardware
 * knowledge that they share, and bundles them for the program. The parts reach the runtime and, in
 * places, each other through callbacks, so the order of construction matters where a value is
 * handed over directly, as with the library's store. The facade gets the three servers and the
 * function that stops the others. Two more functions serve single turns: one gives the opening of
 * a prompt for reading ahead, the other the name of a model that answers in another's place.
 */
import { homedir } from 'node:os'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { EngineModelRef } from '#shared/models/engine-model-ref.ts'
import { isAgentTavikModelId, isErgoRemoteModelId, isQwen4ModelId } from '#shared/models/model-ids.ts'
import type { DesktopLogger } from '../base/logger.ts'
import type { DesktopStore } from '../base/settings/desktop-store.ts'
import { desktopShell } from '../base/shell.ts'
import type { PrefixRequest } from '../harness/turn/prompt-prefix.ts'
import { thinkingBudgetForAttempt } from '../inference/tavik/thinking-budget.ts'
import { activeQwen4Variant } from '../local-servers/controller/active-variants.ts'
import { KnownHardware } from '../local-servers/controller/known-hardware.ts'
import { servedModelName } from '../local-servers/controller/snapshot/variant-view.ts'
import { ZuzuravServer } from '../local-servers/controller/zuzurav-server.ts'
import { ErgoLocalSupervisor } from '../local-servers/ergo/supervisor.ts'
import {
  createLocalSidecarExclusivity,
  createStopOtherServers,
  type LocalServerFacade,
  type StopOtherServers,
} from '../local-servers/exclusivity.ts'
import { shownName } from '../local-servers/qwen4/chat-model.ts'
import type { PromptOpening } from '../local-servers/qwen4/prefix-prewarm.ts'
import type { ServedModel } from '../local-servers/qwen4/served-model.ts'
import { Qwen4LocalSupervisor } from '../local-servers/qwen4/supervisor.ts'
import { QuorlixLocalModelManager } from '../local-servers/zuzurav/local-model-manager.ts'
import { QuorlixProcessSupervisor } from '../local-servers/zuzurav/process-supervisor.ts'
import { qwen4Variants } from '../models/catalogue/qwen4-variants.ts'
import { resolveZuzuravKernelsPath, resolveZuzuravServeBinaryPath } from '../models/catalogue/server-programs.ts'
import { zuzuravVariants } from '../models/catalogue/zuzurav-variants.ts'
import { probeGpuHardware } from '../models/hardware/probe-hardware.ts'
import { type ModelLibrary, openModelLibrary } from '../models/model-library.ts'
import type { SearchPlaces } from '../models/search-places.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'

/** The models on this computer and their servers. None runs before somebody asks for its address. */
export interface LocalServers {
  readonly places: SearchPlaces
  readonly hardware: KnownHardware
  /** Their files, and how these come here and go to others. */
  readonly library: ModelLibrary
  /** Of the model that Agent Tavik works with. */
  readonly qwen4: Qwen4LocalSupervisor
  readonly zuzurav: ZuzuravServer
  readonly stopOthers: StopOtherServers
  /** By which everyone gets their addresses. */
  readonly facade: LocalServerFacade
  readonly logger: DesktopLogger
  /** Stops them for good: a turn that is just ending starts none again. */
  dispose(): Promise<void>
}

export function createLocalServers(
  places: SearchPlaces,
  prefs: DesktopStore,
  logger: DesktopLogger,
  current: () => DesktopRuntime,
): LocalServers {
  const getPrefs = () => prefs.getPrefs()
  const library = openModelLibrary({
    places,
    getPrefs,
    // Asks the runtime at each call instead of taking one now.
    secret: (name) => current().secret(name),
    warn: (message) => logger.warn('quorlix', message),
  })
  const { store } = library
  const hardware = new KnownHardware(() => probeGpuHardware({ places, modelsFolder: store.rootDir }))
  const ergo = new ErgoLocalSupervisor({ places, logger })
  const zuzurav = new ZuzuravServer({ manager: manageZuzurav(places, store, hardware, getPrefs), hardware, getPrefs })
  // The type is written out because the callbacks below mention `qwen4` itself, and TypeScript
  // can't infer a type from an initializer that refers to it. They mustn't run inside the
  // constructor, where `qwen4` has no value yet.
  const qwen4: Qwen4LocalSupervisor = new Qwen4LocalSupervisor({
    places,
    version: desktopShell.app.version,
    getPrefs,
    variants: qwen4Variants,
    transfers: store.transfers,
    // Falsy until there is a hardware report. After that, the variant is worked out at each call
    // from the preferences, paths and report of that moment.
    getHardwareVerdict: () =>
      hardware.report &&
      hardware.lastVerdict(activeQwen4Variant(getPrefs(), qwen4.resolvePaths(), store, hardware.report)),
    ensureHardwareProbed: () => hardware.ensureProbed(),
    getModelName: () => servedModelName(qwen4.resolvePaths(), store),
    isTurnActive: () => current().engine.isTurnActive(),
    // The caller gives the context size; folder and selected model are those of the runtime at
    // that moment. Any selection that isn't a Qwen4 model is prepared as Agent Tavik.
    getPromptPrefix(contextTokens) {
      const { activeCwd: cwd, prefs } = current()
      const isQwen4 = isQwen4ModelId(prefs.selectedModel)
      const model = isQwen4 ? { providerID: 'quorlix', id: 'qwen4-35b-a3b' } : tavikModel
      return promptAhead(current(), { cwd, model, contextTokens })
    },
    logger,
  })
  const stopOthers = createStopOtherServers({
    zuzurav: () => zuzurav.stop(),
    ergo: () => ergo.stop(),
    qwen4: () => qwen4.stop(),
  })
  return {
    places,
    hardware,
    library,
    qwen4,
    zuzurav,
    stopOthers,
    logger,
    facade: createLocalSidecarExclusivity({
      zuzurav,
      ergo,
      qwen4,
      stopOthers,
      // The selection alone isn't enough: the routing must also say that the model runs elsewhere.
      isRemoteQwen4Active() {
        const { prefs, splitRouting } = current()
        return isAgentTavikModelId(prefs.selectedModel) && splitRouting.isModelElsewhere()
      },
    }),
    async dispose() {
      // `allSettled` waits for all three even when one of them rejects, and such a failure doesn't
      // reach the caller. This uses `close`, whereas `stopOthers` uses `stop`.
      await Promise.allSettled([zuzurav.manager.supervisor.close(), ergo.close(), qwen4.close()])
    },
  }
}

/**
 * Read inside functions only, so it may stand below `createLocalServers` as long as nobody calls
 * that while this module loads.
 */
const tavikModel = { providerID: 'agent-tavik', id: 'agent-tavik' }

/** How the next turn begins, for servers that read ahead. It has to be what that turn sends, to the last letter. */
export async function promptAhead(
  { engine, harness, localServers, prefs }: Pick<DesktopRuntime, 'engine' | 'harness' | 'localServers' | 'prefs'>,
  turn: PrefixRequest,
): Promise<PromptOpening | undefined> {
  // Checked before the engine starts, so that a server which may not read ahead causes no start.
  if (!localServers.qwen4.mayReadAhead) return
  const isTavik = turn.model.providerID === tavikModel.providerID
  // Tavik's effort comes from the budget of its first attempt, number 0, and not from the
  // preferences. Other models get the person's own setting.
  const reasoningEffort = isTavik ? thinkingBudgetForAttempt(0).reasoningEffort : prefs.localModelReasoningEffort
  await engine.start() // it knows the tools
  // Taken only after the wait for the engine, so it is the model served then. One that takes no
  // tools gets the opening of a chat that can only talk.
  const { model } = localServers.qwen4
  const prefix = await harness.promptPrefix({ ...turn, canOnlyTalk: !model.takesTools })
  return prefix && { ...prefix, reasoningEffort, model }
}

/** What a server of another make, or a file of the person's own, answers with in the place of a model. */
export function servedInPlaceOf(
  { localServers, providers }: Pick<DesktopRuntime, 'localServers' | 'providers'>,
  { id, providerID }: EngineModelRef,
): string | undefined {
  // Undefined means that nothing is served. A served model gives a string even when it has no name
  // to show, so callers can tell the two apart.
  const nameOf = (served?: ServedModel) => served && (shownName(served.foreign?.name) ?? '')
  if (providerID !== 'quorlix') return
  if (isErgoRemoteModelId(id)) return nameOf(providers.ergo.current.served)
  const { model } = localServers.qwen4
  // A name comes out only when a Qwen4 model is chosen and the server holds something else.
  return isQwen4ModelId(id) && !model.isQwen4 ? nameOf(model) : undefined
}

function manageZuzurav(
  places: SearchPlaces,
  store: ModelLibrary['store'],
  hardware: KnownHardware,
  getPrefs: () => Readonly<DesktopPrefs>,
): QuorlixLocalModelManager {
  const supervisor = new QuorlixProcessSupervisor({
    homeDir: places.homeDir,
    env: places.env,
    // Both paths are resolved at each call. The one of the kernels depends on the program's, which
    // may be null when no program is found.
    findProgram() {
      const binaryPath = resolveZuzuravServeBinaryPath(places)
      return { binaryPath, kernelsPath: resolveZuzuravKernelsPath(binaryPath, places) }
    },
  })
  // The first variant in the catalogue is the active one. An empty catalogue would make this line
  // throw.
  const activeVariantId = zuzuravVariants[0]!.id
  return new QuorlixLocalModelManager({ store, hardware, supervisor, getPrefs, activeVariantId })
}

/** Where this computer may have their programs and models. */
export function searchPlaces(): SearchPlaces {
  // `repoRoot` is there only when the program isn't packaged; otherwise the key is absent, not
  // undefined.
  const { appPath, isPackaged, resourcesPath } = desktopShell.app
  return {
    platform: process.platform,
    arch: process.arch,
    env: process.env,
    homeDir: homedir(),
    resourcesPath,
    ...(!isPackaged && { repoRoot: appPath }),
  }
}
