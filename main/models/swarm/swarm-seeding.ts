import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { SwarmPeer, SwarmSeedingStatus, SwarmTracker, SwarmTransfer } from '#shared/contracts/swarm.ts'
import { booleanOf, type JsonRecord, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { statsOf } from '../../base/files/stats-of.ts'
import { HelperProcess, type SwarmHelper } from './helper-process.ts'
import { type HelperRows, readHelperRows } from './helper-rows.ts'
import type { SharingPauses } from './sharing-pauses.ts'

export interface SeedingOptions {
  /** Null: nothing is ever shared. */
  readonly helper: SwarmHelper | null
  readonly pauses: SharingPauses
  readonly getPrefs: () => SeedingPrefs
  readonly getDriftmarkKey: () => string | null
  readonly onChange: () => void
  readonly warn: (message: string) => void
}

type SeedingPrefs = Pick<
  DesktopPrefs,
  'localModelSeedSwarm' | 'localModelMaxUploadMbps' | 'localModelMaxDownloadMbps' | 'localModelHfFirst'
>

/** What the person's own downloads add to what is shown. */
export interface SwarmActiveTransfers {
  readonly rows: readonly SwarmTransfer[]
  readonly peers: readonly SwarmPeer[]
  readonly trackers: readonly SwarmTracker[]
  readonly downloadBytesPerSec: number
}

const USUAL_PORT = 6881
const STOP_MS = 1500

/** In bytes a second; -1 is no limit, as the helper has it. */
export const limitOf = (megabytes: number): number => (megabytes > 0 ? Math.round(megabytes * 1_048_576) : -1)

const idleFigures = { listenPort: 0, activeTorrents: 0, connectedPeers: 0, lanPeers: 0, uploadBytesPerSec: 0 }
const noRows: Omit<HelperRows, 'discovery'> = { trackers: [], torrents: [], peers: [] }

/** Shares model files with other people's computers, by one run of the helper that lasts while there is something to share. */
export class SwarmSeedManager {
  readonly #options: SeedingOptions
  readonly #wanted = new Set<string>()
  /** Those that the running helper was told of. */
  readonly #told = new Set<string>()
  /** All that could be shared. */
  #known: readonly SwarmTransfer[] = []
  readonly #leaving = new Map<string, () => void>()
  #helper: HelperProcess | null = null
  #isClosed = false

  #figures = idleFigures
  #rows = noRows
  #discovery: HelperRows['discovery']
  #uploadedBytesTotal = 0
  #pausedAll: boolean

  constructor(options: SeedingOptions) {
    this.#options = options
    this.#pausedAll = options.pauses.isAll
  }

  /** Those that others get from here. */
  get files(): readonly string[] {
    return this.#options.getPrefs().localModelSeedSwarm ? [...this.#wanted] : []
  }

  /** Shares these files and no others. `known` are all that the person could share. */
  syncVerifiedFiles(files: readonly string[], known: readonly string[]): void {
    this.#known = known.map(unsharedRow)
    const next = new Set(files.filter(isShareable))
    for (const file of this.#wanted) {
      if (next.has(file)) continue
      this.#wanted.delete(file)
      if (this.#told.delete(file)) this.#helper?.say('DETACH', file)
    }
    for (const file of next) this.#wanted.add(file)
    this.#follow()
  }

  add(file: string): void {
    if (!isShareable(file)) return
    this.#wanted.add(file)
    this.#follow()
  }

  /** Resolves when the helper has closed the files, so that they can be deleted. */
  async detachUserTorrent(files: readonly string[]): Promise<void> {
    await Promise.all(files.map((file) => this.#detach(file)))
  }

  async #detach(file: string): Promise<void> {
    this.#wanted.delete(file)
    this.#options.pauses.forget(file)
    if (!this.#helper || !this.#told.delete(file)) return
    const left = new Promise<void>((resolve) => {
      this.#leaving.set(file, resolve)
      setTimeout(resolve, STOP_MS).unref()
    })
    this.#helper.say('DETACH', file)
    await left
    this.#leaving.delete(file)
  }

  /** By a file, an id or a hash. */
  findTorrentByIdOrPath(key: string): SwarmTransfer | undefined {
    return this.#rows.torrents.find((torrent) => isMeant(torrent, key))
  }

  pauseAll(isPaused: boolean): void {
    this.#pausedAll = isPaused
    this.#options.pauses.pauseAll(isPaused)
    this.#helper?.say(isPaused ? 'PAUSE' : 'RESUME')
    this.#options.onChange()
  }

  /** False when nothing is shared by this key. */
  order(order: 'PAUSE_TORRENT' | 'RESUME_TORRENT' | 'VERIFY' | 'REANNOUNCE', key: string): boolean {
    const torrent = this.findTorrentByIdOrPath(key)
    if (!torrent || !this.#helper) return false
    const { pauses } = this.#options
    if (order === 'PAUSE_TORRENT') pauses.pause(torrent.filePath)
    if (order === 'RESUME_TORRENT') {
      this.#pausedAll = false
      pauses.resume(torrent.filePath, this.#told)
    }
    this.#helper.say(order, key)
    return true
  }

  reannounceAll(): void {
    this.#helper?.say('REANNOUNCE_ALL')
  }

  /** The settings have changed. */
  refreshConfig(): void {
    const { localModelMaxDownloadMbps, localModelMaxUploadMbps } = this.#options.getPrefs()
    this.#helper?.say('LIMIT', `${limitOf(localModelMaxUploadMbps)}`)
    this.#helper?.say('DL_LIMIT', `${limitOf(localModelMaxDownloadMbps)}`)
    this.#follow()
    this.#options.onChange()
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await this.#stopHelper()
  }

  getStatus(transfers: SwarmActiveTransfers, driftmarkKeyConfigured: boolean): SwarmSeedingStatus {
    const { getPrefs, helper } = this.#options
    const prefs = getPrefs()
    const enabled = prefs.localModelSeedSwarm
    const figures = enabled ? this.#figures : idleFigures
    const rows = enabled ? this.#rows : noRows
    const trackers = new Map([...transfers.trackers, ...rows.trackers].reverse().map((row) => [row.url, row]))
    return {
      enabled,
      pausedOnBattery: false,
      driftmarkKeyConfigured,
      binaryAvailable: helper !== null,
      activeTorrents: figures.activeTorrents + transfers.rows.length,
      connectedPeers: figures.connectedPeers + transfers.peers.length,
      lanPeers: figures.lanPeers + transfers.peers.filter(({ isLan }) => isLan).length,
      uploadBytesPerSec: this.#pausedAll ? 0 : figures.uploadBytesPerSec,
      uploadedBytesTotal: this.#uploadedBytesTotal,
      maxUploadMbps: prefs.localModelMaxUploadMbps,
      maxDownloadMbps: prefs.localModelMaxDownloadMbps,
      hfFirst: prefs.localModelHfFirst,
      listenPort: figures.listenPort,
      downloadBytesPerSec: transfers.downloadBytesPerSec,
      pausedAll: this.#pausedAll,
      ...(this.#discovery && { discovery: this.#discovery }),
      trackers: [...trackers.values()].reverse(),
      torrents: [...transfers.rows, ...rows.torrents, ...(enabled ? this.#restOf(rows.torrents) : [])],
      peers: [...transfers.peers, ...rows.peers],
    }
  }

  /** What the helper doesn't tell of: files that nobody gets, and those of which it has only just heard. */
  #restOf(shared: readonly SwarmTransfer[]): readonly SwarmTransfer[] {
    const told = new Set(shared.map(({ filePath }) => filePath))
    return this.#known
      .filter(({ filePath }) => !told.has(filePath))
      .map((row) => (this.#told.has(row.filePath) ? { ...row, state: 'verifying', verifiedBytes: 0 } : row))
  }

  /** Starts the helper, tells it of new files, or stops it, as the settings and the files want it. */
  #follow() {
    if (this.#isClosed || !this.#options.getPrefs().localModelSeedSwarm || this.#wanted.size === 0) {
      void this.#stopHelper()
      return
    }
    this.#helper ??= this.#start()
    if (!this.#helper) return
    for (const file of this.#wanted) {
      if (this.#told.has(file)) continue
      this.#told.add(file)
      this.#helper.say('ADD', file)
    }
  }

  #start(): HelperProcess | null {
    const { getDriftmarkKey, getPrefs, helper, warn } = this.#options
    if (!helper) return null
    const { localModelMaxUploadMbps, localModelMaxDownloadMbps } = getPrefs()
    const limits = ['--max-upload-bps', `${limitOf(localModelMaxUploadMbps)}`, '--port', `${portOf(helper.env)}`]
    const args = ['seed', '--control-stdin', ...limits, ...(this.#pausedAll ? ['--paused'] : [])]
    const run: HelperProcess = new HelperProcess(helper, args, {
      secrets: { DRIFTMARK_KEY: getDriftmarkKey() },
      // One that was stopped may still have something to say.
      onRecord: (record) => this.#helper === run && this.#hear(record),
      onError: (text) => text && warn(`[swarm-seed] ${text}`),
    })
    if (localModelMaxDownloadMbps > 0) run.say('DL_LIMIT', `${limitOf(localModelMaxDownloadMbps)}`)
    void run.ended.then(() => {
      if (this.#helper !== run) return
      this.#forgetHelper()
      this.#options.onChange()
    })
    return run
  }

  async #stopHelper(): Promise<void> {
    const run = this.#helper
    if (!run) return
    this.#forgetHelper()
    await run.stop(STOP_MS)
  }

  #forgetHelper() {
    this.#helper = null
    this.#told.clear()
    this.#figures = idleFigures
    this.#rows = noRows
    for (const leave of this.#leaving.values()) leave()
    this.#leaving.clear()
  }

  #hear(record: JsonRecord) {
    const amount = (name: string) => numberOf(record[name]) ?? 0
    if (record.event === 'telemetry') {
      const { discovery, ...rows } = readHelperRows({ ...record, discovery: discoveryOf(record) })
      this.#rows = rows
      this.#discovery = discovery ?? this.#discovery
      this.#figures = {
        listenPort: amount('listenPort') || this.#figures.listenPort,
        activeTorrents: amount('activeTorrents'),
        connectedPeers: amount('connectedPeers'),
        lanPeers: amount('lanPeers'),
        uploadBytesPerSec: amount('uploadBytesPerSec'),
      }
      this.#uploadedBytesTotal = amount('uploadedBytesTotal') || this.#uploadedBytesTotal
      this.#pausedAll = booleanOf(record.paused) ?? this.#pausedAll
    } else {
      // Every other line says that something was done; the figures after it have to be asked for.
      const file = textOf(record.path) ?? ''
      if (record.event === 'detached') this.#leaving.get(file)?.()
      // Before, the helper doesn't know the file.
      if (record.event === 'added' && this.#options.pauses.has(file)) this.#helper?.say('PAUSE_TORRENT', file)
      this.#helper?.say('STATUS')
    }
    this.#options.onChange()
  }
}

/** How the router treats the helper stands beside what it tells of its search for others. */
function discoveryOf(record: JsonRecord): JsonRecord | undefined {
  const { natMapped, natProtocol, externalPort, holepunchAttempts, holepunchHits, utpEnabled } = record
  const discovery = recordOf(record.discovery)
  return (
    discovery && { natMapped, natProtocol, externalPort, holepunchAttempts, holepunchHits, utpEnabled, ...discovery }
  )
}

export const isMeant = ({ btih, btmh, filePath, id, piecesRoot }: SwarmTransfer, key: string): boolean =>
  key !== '' && [id, filePath, btmh, btih, piecesRoot].includes(key)

function unsharedRow(file: string): SwarmTransfer {
  const bytes = statsOf(file)?.size ?? 0
  const row = { id: file, filePath: file, totalBytes: bytes, verifiedBytes: bytes, state: 'unshared' }
  return readHelperRows({ torrents: [row] }).torrents[0]!
}

/** A line break in its name would be read as another order. */
const isShareable = (file: string) => !/[\r\n\0]/.test(file) && statsOf(file)?.isFile() === true

function portOf({ VANTREL_SWARM_PORT = '' }: NodeJS.ProcessEnv): number {
  const port = /^\d+$/.test(VANTREL_SWARM_PORT.trim()) ? Number(VANTREL_SWARM_PORT) : 0
  return port > 0 && port < 65_536 ? port : USUAL_PORT
}
