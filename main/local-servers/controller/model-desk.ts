import path from 'node:path'
import type { LocalModelSnapshot, LocalModelTelemetry } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { inOneLook } from '../../base/files/one-look.ts'
import type { DesktopLogger } from '../../base/logger.ts'
import { findModelVariant } from '../../models/catalogue/catalogue.ts'
import type { ModelVariant } from '../../models/catalogue/model-variant.ts'
import type { QuorlixModelStore } from '../../models/store/model-store.ts'
import type { ModelSwarm } from '../../models/swarm/model-swarm.ts'
import type { SwarmAgentToolsOptions } from '../../models/swarm/swarm-agent-tools.ts'
import type { StopOtherServers } from '../exclusivity.ts'
import { ModelProfileStore } from '../qualification/profile-store.ts'
import type { Qwen4LocalSupervisor } from '../qwen4/supervisor.ts'
import { activeQwen4Variant, servedQwen4VariantId } from './active-variants.ts'
import { BootstrapUpgrade } from './bootstrap-upgrade.ts'
import type { KnownHardware } from './known-hardware.ts'
import { ModelServers, serverOfModel } from './model-servers.ts'
import { buildLocalModelSnapshot } from './snapshot/snapshot.ts'
import { ThrottledPush } from './throttled-push.ts'
import { VerifiedModels } from './verified-models.ts'
import type { ZuzuravServer } from './zuzurav-server.ts'

export interface LocalModelOptions {
  readonly store: QuorlixModelStore
  readonly hardware: KnownHardware
  readonly qwen4: Qwen4LocalSupervisor
  readonly zuzurav: ZuzuravServer
  readonly stopOthers: StopOtherServers
  readonly getPrefs: () => Readonly<DesktopPrefs>
  /** Also tells the pages and everyone else who depends on them. */
  readonly savePrefs: (patch: Partial<DesktopPrefs>) => Readonly<DesktopPrefs>
  readonly pushSnapshot: (snapshot: LocalModelSnapshot) => void
  readonly isTurnActive: () => boolean
  /** Agent Tavik thinks on another computer. */
  readonly isElsewhere?: () => boolean
  /** Without it Zuzurav can't run here. */
  readonly hasZuzuravProgram: () => boolean
  /** How people start the program from a command line. */
  readonly startCommand?: string
  readonly desktop: DesktopActions
  readonly logger: Pick<DesktopLogger, 'info' | 'warn'>
  /** Fetches models from other people and shares them. */
  readonly swarm: ModelSwarm
  /** With it agents can watch and steer that, too. */
  readonly callHostTool?: SwarmAgentToolsOptions['callHostTool']
}

export interface DesktopActions {
  /** Asks whether a model file that a person has brought may go for good. `name` is what they call it, if not as the file. */
  confirmDelete(file: string, name?: string): Promise<boolean>
  /** Asks whether another imported model may take the place of this one. */
  confirmReplace(name: string): Promise<boolean>
  /** Begins in a folder. Null when the person chooses none. */
  pickGgufFile(folder: string): Promise<string | null>
  revealDir(path: string): Promise<boolean>
  /** False when there is no such file. */
  openFile(path: string): Promise<boolean>
  /** Null when the person chooses none. */
  pickTorrentFile(): Promise<string | null>
  pickPublishFiles(folder: string): Promise<readonly string[]>
}

export type ModelDesk = ReturnType<typeof createModelDesk>

/** What all methods of the local models work with. */
export function createModelDesk(options: LocalModelOptions) {
  const { store, hardware, qwen4, zuzurav, getPrefs, hasZuzuravProgram, isTurnActive, pushSnapshot, swarm } = options
  const servers = new ModelServers(options)
  const profiles = new ModelProfileStore(path.join(store.rootDir, 'profiles.json'))
  const verified = new VerifiedModels({ ...options, profiles, servers })
  /** For the first time. Until that is over, nobody can say whether a model is missing. */
  let isLookingForServer = false
  const pages = new ThrottledPush(() => {
    if (!isLookingForServer) pushSnapshot(buildSnapshot())
  })
  const bootstrap = new BootstrapUpgrade({ ...options, servers, verified, onChange: () => pages.now() })
  /** Figures of the last answer. */
  const last: { telemetry: LocalModelTelemetry | null } = { telemetry: null }

  const buildSnapshot = (): LocalModelSnapshot =>
    inOneLook(() =>
      buildLocalModelSnapshot({
        store,
        hardware,
        qwen4,
        zuzurav,
        prefs: getPrefs(),
        findReceipt: verified.findReceipt,
        telemetry: last.telemetry,
        // Without a program for the small model there is nothing to begin with.
        ...((hasZuzuravProgram() || bootstrap.state.phase !== 'idle') && {
          bootstrap: { enabled: getPrefs().localModelBootstrapEnabled, ...bootstrap.state },
        }),
        rollbackNotice: verified.rollbackNotice,
        swarmSeeding: swarm.getSnapshot(),
        hasZuzuravProgram: hasZuzuravProgram(),
        startCommand: options.startCommand ?? 'npm start',
        isElsewhere: options.isElsewhere?.() ?? false,
      }),
    )

  let firstLook: Record<'server' | 'all', Promise<unknown>> | null = null
  /** Looks what this computer has, once, and whether a server runs already, which is known long before. */
  async function ensureProbed(what: 'server' | 'all' = 'all'): Promise<void> {
    if (hardware.report) return
    if (!firstLook) {
      isLookingForServer = true
      const server = qwen4.lookForServer().finally(() => {
        isLookingForServer = false
      })
      const all = Promise.all([hardware.ensureProbed(), server]).finally(() => {
        firstLook = null
        pages.now()
      })
      all.catch((error) => logNonFatalError('desktop/local-model', error, 'first look'))
      firstLook = { server, all }
    }
    await firstLook[what]
  }

  /** The server of the model that the person uses. */
  const chosenServer = () => serverOfModel(getPrefs().selectedModel)
  const chosenQwen4 = () => activeQwen4Variant(getPrefs(), qwen4.resolvePaths(), store, hardware.report)

  return {
    ...options,
    transfers: store.transfers,
    servers,
    verified,
    bootstrap,
    pages,
    last,
    buildSnapshot,
    ensureProbed,
    chosenServer,

    /** Pages hear of it when one has come or gone. */
    async lookForServer(): Promise<void> {
      // One that answers a prompt may be too busy to say that it's there.
      if (!isTurnActive()) await qwen4.lookForServer()
    },

    /** The active variant of a server, of the chosen model's when none is named. */
    activeVariant: (server = chosenServer()): ModelVariant =>
      server === 'qwen4' ? chosenQwen4() : zuzurav.activeVariant,

    knownVariant(id: string, kind = 'local model'): ModelVariant {
      const variant = findModelVariant(id)
      if (variant) return variant
      throw new Error(`Unknown ${kind} variant: ${id}`)
    },

    /** Whoever has put its files there. */
    isThere: ({ id }: ModelVariant): boolean =>
      store.isInstalled(id) || servedQwen4VariantId(qwen4.resolvePaths()) === id,

    refuseWhileBusy(): void {
      if (!store.transfers.isBusy() && !bootstrap.isRunning) return
      throw new Error('A local model download or verification is already in progress.')
    },

    /** Without a look at the hardware nothing speaks against a model. */
    refuseMisfit(variant: ModelVariant): void {
      const verdict = hardware.lastVerdict(variant)
      if (verdict?.supported === false) throw new Error(verdict.reason)
    },

    /** Nobody waits for it; what has changed at its end is told. */
    inBackground(work: Promise<unknown>): void {
      work.catch((error) => logNonFatalError('desktop/local-model', error, 'background')).finally(() => pages.now())
    },
  }
}
