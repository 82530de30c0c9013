import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { SwarmSeedingStatus } from '#shared/contracts/swarm.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import { TypedEventEmitter } from '../../base/typed-emitter.ts'
import type { ModelStore } from '../store/model-store.ts'
import { DriftmarkCatalogue } from './driftmark-catalogue.ts'
import { DriftmarkKey } from './driftmark-key.ts'
import type { SwarmHelper } from './helper-process.ts'
import { isModelFileBelow, listSeedableModelFiles } from './seedable-files.ts'
import { SeedingRewards } from './seeding-rewards.ts'
import { limitOf, SwarmSeeding } from './swarm-seeding.ts'
import { SwarmTransfers } from './swarm-transfers.ts'

export interface ModelSwarmOptions {
  readonly helper: SwarmHelper | null
  readonly store: ModelStore
  readonly getPrefs: () => Readonly<DesktopPrefs>
  readonly driftmarkKey: SecretSlot
  /** Of the key that proves to the cloud what this computer shares. */
  readonly seederKey: SecretSlot
  readonly warn: (message: string) => void
}

/** Fetches models from other people's computers and shares finished ones. */
export class ModelSwarm extends TypedEventEmitter<{ change: [] }> {
  readonly driftmarkKey: DriftmarkKey
  readonly catalogue: DriftmarkCatalogue
  readonly seeding: SwarmSeeding
  readonly transfers: SwarmTransfers
  readonly rewards: SeedingRewards
  readonly #options: ModelSwarmOptions
  #isSyncing = false
  #mustSyncAgain = false

  constructor(options: ModelSwarmOptions) {
    super()
    this.#options = options
    const { getPrefs, helper, store, warn } = options
    this.driftmarkKey = new DriftmarkKey(options.driftmarkKey)
    const getDriftmarkKey = () => this.driftmarkKey.load()
    const onChange = () => void this.emit('change')
    this.catalogue = new DriftmarkCatalogue(helper)
    this.seeding = new SwarmSeeding({ helper, getPrefs, getDriftmarkKey, onChange, warn })
    this.transfers = new SwarmTransfers({
      helper,
      getDriftmarkKey,
      onChange,
      catalogue: this.catalogue,
      rootDir: store.rootDir,
      getLimit: () => limitOf(getPrefs().localModelMaxDownloadMbps),
      getHfFirst: () => getPrefs().localModelHfFirst,
      getHfToken: () => store.transfers.hfToken,
      onCompletedFile: (file) => this.seeding.add(file),
    })
    this.rewards = new SeedingRewards({
      rootDir: store.rootDir,
      secret: options.seederKey,
      listFiles: () => this.#listFiles(),
      findRoot: (file) => this.seeding.find(file)?.piecesRoot || undefined,
    })
  }

  getSnapshot(): SwarmSeedingStatus {
    return this.seeding.getStatus(this.transfers.getActive(), this.driftmarkKey.isKnown)
  }

  /** Begins to share, and follows what comes and goes. */
  start(): void {
    const { transfers } = this.#options.store
    transfers.on('status-change', () => this.syncFiles())
    transfers.on('companion-change', () => this.syncFiles())
    this.syncFiles()
  }

  /** Shares what lies in the models folder now. */
  syncFiles(): void {
    this.#mustSyncAgain = true
    if (!this.#isSyncing) void this.#sync().catch((error) => logNonFatalError('swarmSeedManager', error, 'sync'))
  }

  async #sync() {
    this.#isSyncing = true
    try {
      while (this.#mustSyncAgain) {
        this.#mustSyncAgain = false
        this.seeding.sync(await this.#listFiles())
      }
    } finally {
      this.#isSyncing = false
    }
  }

  #listFiles(): Promise<string[]> {
    const { store } = this.#options
    const [verified, kept] = [store.listVerifiedFilePaths(), store.listPrivateFilePaths()]
    return listSeedableModelFiles({ rootDir: store.rootDir, verified, kept })
  }

  /** Shares a file that the person has named, if it's a model of theirs. */
  async addFile(file: string): Promise<boolean> {
    const mayBeShared = await isModelFileBelow(this.#options.store.rootDir, file)
    if (mayBeShared) this.seeding.add(file)
    return mayBeShared
  }

  /** The settings have changed. */
  refresh(): void {
    this.transfers.refreshLimit()
    this.seeding.refresh()
    this.syncFiles()
  }

  async close(): Promise<void> {
    await Promise.all([this.transfers.close(), this.seeding.close()])
  }
}
