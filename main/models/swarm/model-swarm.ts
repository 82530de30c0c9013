import path from 'node:path'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { SwarmSeedingStatus } from '#shared/contracts/swarm.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import { TypedEventEmitter } from '../../base/typed-emitter.ts'
import type { QuorlixModelStore } from '../store/model-store.ts'
import { partsOfModel } from '../store/parts-of-model.ts'
import { DriftmarkCatalogue } from './driftmark-catalogue.ts'
import { DriftmarkKey } from './driftmark-key.ts'
import type { SwarmHelper } from './helper-process.ts'
import { isModelFileBelow, listSeedableModelFiles } from './seedable-files.ts'
import { SeedingRewards } from './seeding-rewards.ts'
import { SharingChoices } from './sharing-choices.ts'
import { SharingPauses } from './sharing-pauses.ts'
import { limitOf, SwarmSeedManager } from './swarm-seeding.ts'
import { SwarmTransferSupervisor } from './swarm-transfers.ts'

export interface ModelSwarmOptions {
  readonly helper: SwarmHelper | null
  readonly store: QuorlixModelStore
  readonly getPrefs: () => Readonly<DesktopPrefs>
  readonly driftmarkKey: SecretSlot
  /** Of the person's downloads by link. */
  readonly transfers: SecretSlot
  /** Of the key that proves to the cloud what this computer shares. */
  readonly seederKey: SecretSlot
  readonly warn: (message: string) => void
}

/** Fetches models from other people's computers and shares finished ones. */
export class ModelSwarm extends TypedEventEmitter<{ change: [] }> {
  readonly driftmarkKey: DriftmarkKey
  readonly catalogue: DriftmarkCatalogue
  readonly seeding: SwarmSeedManager
  readonly transfers: SwarmTransferSupervisor
  readonly rewards: SeedingRewards
  readonly #options: ModelSwarmOptions
  readonly #choices: SharingChoices
  #isSyncing = false
  #mustSyncAgain = false

  constructor(options: ModelSwarmOptions) {
    super()
    this.#options = options
    this.#choices = new SharingChoices(options.store.rootDir)
    const { getPrefs, helper, store, warn } = options
    this.driftmarkKey = new DriftmarkKey(options.driftmarkKey)
    const getDriftmarkKey = () => this.driftmarkKey.load()
    const onChange = () => void this.emit('change')
    this.catalogue = new DriftmarkCatalogue(helper)
    const pauses = new SharingPauses(store.rootDir)
    this.seeding = new SwarmSeedManager({ helper, pauses, getPrefs, getDriftmarkKey, onChange, warn })
    this.transfers = new SwarmTransferSupervisor({
      helper,
      getDriftmarkKey,
      onChange,
      catalogue: this.catalogue,
      rootDir: store.rootDir,
      kept: options.transfers,
      getLimit: () => limitOf(getPrefs().localModelMaxDownloadMbps),
      getHfFirst: () => getPrefs().localModelHfFirst,
      getHfToken: () => store.transfers.hfToken,
      onCompletedFile: () => this.syncSwarmSeeds(),
    })
    this.rewards = new SeedingRewards({
      secret: options.seederKey,
      listFiles: () => this.seeding.files,
      findRoot: (file) => this.seeding.findTorrentByIdOrPath(file)?.piecesRoot || undefined,
    })
  }

  getSnapshot(): SwarmSeedingStatus {
    return this.seeding.getStatus(this.transfers.getActiveSnapshots(), this.driftmarkKey.isKnown)
  }

  /** Begins to share, and follows what comes and goes. */
  start(): void {
    const { transfers } = this.#options.store
    transfers.on('status-change', () => this.syncSwarmSeeds())
    transfers.on('companion-change', () => this.syncSwarmSeeds())
    // The helper then finds it damaged, too, and remembers that.
    transfers.on('damaged', (file) => this.seeding.order('VERIFY', file))
    this.transfers.restore()
    this.syncSwarmSeeds()
  }

  /** Looks at what lies in the models folder now. */
  syncSwarmSeeds(): void {
    this.#mustSyncAgain = true
    if (!this.#isSyncing) void this.#sync().catch((error) => logNonFatalError('swarmSeedManager', error, 'sync'))
  }

  async #sync() {
    this.#isSyncing = true
    try {
      while (this.#mustSyncAgain) {
        this.#mustSyncAgain = false
        const { store } = this.#options
        const verified = store.listVerifiedFilePaths()
        const known = await listSeedableModelFiles({ rootDir: store.rootDir, verified })
        this.seeding.syncVerifiedFiles([...this.#freelyGiven(verified), ...this.#choices.shared], known)
        this.emit('change')
      }
    } finally {
      this.#isSyncing = false
    }
  }

  /** Everybody can have what the catalogue offers to all. Whatever else the person has is theirs until they say otherwise. */
  #freelyGiven(verified: readonly string[]): readonly string[] {
    const ownFiles = this.#options.store.listPrivateFilePaths()
    return verified.filter((file) => !ownFiles.includes(file) && !this.#choices.isRefused(file))
  }

  /** Shares a model that the person has named by one of its files, if it's one of theirs. */
  async addFile(file: string): Promise<boolean> {
    const files = partsOfModel(file)
    const mayBeShared = await Promise.all(files.map((part) => isModelFileBelow(this.#options.store.rootDir, part)))
    if (mayBeShared.includes(false)) return false
    this.share(files)
    return true
  }

  /** From now on, also after a restart. */
  share(files: readonly string[]): void {
    for (const file of files) {
      this.seeding.add(file)
      try {
        this.#choices.choose(file, true)
      } catch (error) {
        logNonFatalError('swarmSeedManager', error, 'keep-choice') // it holds until the program ends
      }
    }
  }

  /** The same for the end of it. False when nothing is known by this key. */
  async unshare(key: string): Promise<boolean> {
    const file = this.seeding.findTorrentByIdOrPath(key)?.filePath ?? (path.isAbsolute(key) ? key : null)
    if (file === null) return false
    await this.seeding.detachUserTorrent([file])
    this.#choices.choose(file, false)
    this.syncSwarmSeeds()
    return true
  }

  /** The settings have changed. */
  refresh(): void {
    this.transfers.refreshLimit()
    this.seeding.refreshConfig()
    this.syncSwarmSeeds()
  }

  async close(): Promise<void> {
    await Promise.all([this.transfers.close(), this.seeding.close()])
  }
}
