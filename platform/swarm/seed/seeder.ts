import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { HashStore } from '../file-hashes.ts'
import type { Pace } from '../pace.ts'
import type { Network } from '../peers/network.ts'
import type { SeedRecord, SharedFileRecord } from '../records.ts'
import { SharedFile } from './shared-file.ts'
import { UploadSlots } from './upload-slots.ts'

export interface SeederOptions {
  readonly network: Network
  readonly uploads: Pace
  readonly store: HashStore
  readonly write: (record: SeedRecord) => void
  readonly warn: (text: string) => void
}

/** While somebody fetches or a file is checked, its figures are told so often. */
const REPORT_MS = 2000

/** A file that was asked for. It is shared once its hashes are known. */
interface Entry {
  readonly path: string
  /** The torrent's hash once that is known, also while the file is read again. */
  id: string
  bytes: number
  readonly end: AbortController
  shared?: SharedFile
  isPaused: boolean
  checkedBytes: number
  error: string
}

/** Shares whole files. */
export class Seeder {
  readonly #options: SeederOptions
  readonly #entries = new Map<string, Entry>()
  readonly #slots = new UploadSlots()
  readonly #timer = setInterval(() => this.#reportWhenBusy(), REPORT_MS)
  #isPaused: boolean
  #uploadedBytes = 0
  #wasBusy = false
  /** Files are read one after the other, else all would become slow. */
  #checking = Promise.resolve()

  constructor(options: SeederOptions, isPaused = false) {
    this.#options = options
    this.#isPaused = isPaused
  }

  async add(path: string): Promise<void> {
    const known = this.#entries.get(path)
    if (known?.shared) return this.#tellAdded(known.shared)
    if (known && !known.error) return
    // From here on it is known: the order to forget it may come next.
    const entry: Entry = {
      path,
      id: path,
      bytes: 0,
      end: new AbortController(),
      isPaused: false,
      checkedBytes: 0,
      error: '',
    }
    this.#entries.set(path, entry)
    try {
      entry.bytes = (await stat(path)).size
    } catch (error) {
      if (this.#entries.get(path) === entry) this.#entries.delete(path)
      throw error
    }
    if ((await this.#open(entry)) && entry.shared) this.#tellAdded(entry.shared)
  }

  /** Forgets a file. The caller may then delete it. */
  async detach(key: string): Promise<void> {
    const entry = this.#find(key)
    if (entry) {
      this.#entries.delete(entry.path)
      entry.end.abort(new Error('The file is no longer shared.'))
      await entry.shared?.close()
    }
    this.#options.write({ event: 'detached', path: entry?.path ?? key, activeTorrents: this.#active })
  }

  pauseAll(isPaused: boolean): void {
    this.#isPaused = isPaused
    for (const entry of this.#entries.values()) {
      if (!isPaused) entry.isPaused = false
      this.#apply(entry)
    }
    this.#options.write({ event: isPaused ? 'paused' : 'resumed' })
  }

  pause(key: string, isPaused: boolean): void {
    const entry = this.#known(key)
    entry.isPaused = isPaused
    // Whoever resumes one file wants it shared, also after a pause of all.
    if (!isPaused && this.#isPaused) {
      this.#isPaused = false
      for (const other of this.#entries.values()) other.isPaused = other !== entry
    }
    this.#apply(entry)
    this.#options.write({ event: isPaused ? 'paused_torrent' : 'resumed_torrent', key })
  }

  /** Reads the file again, whatever is remembered of it. A damaged one is no longer shared. */
  async verify(key: string): Promise<void> {
    const entry = this.#known(key)
    const shared = entry.shared
    // It is just being read.
    if (!shared && !entry.error) return
    entry.shared = undefined
    await shared?.close()
    if (await this.#open(entry, 'readAgain')) this.#options.write({ event: 'verified', key })
  }

  reannounce(key?: string): void {
    const entries = key === undefined ? [...this.#entries.values()] : [this.#known(key)]
    for (const { shared } of entries) shared?.reannounce()
    this.#options.write({ event: 'reannounced', key })
  }

  report(): void {
    const { network, write } = this.#options
    const entries = [...this.#entries.values()]
    const peers = entries.flatMap(({ shared }) => shared?.peerRecords() ?? [])
    write({
      event: 'telemetry',
      listenPort: network.port,
      activeTorrents: this.#active,
      connectedPeers: peers.length,
      lanPeers: peers.filter(({ isLan }) => isLan).length,
      uploadBytesPerSec: peers.reduce((sum, peer) => sum + peer.uploadBytesPerSec, 0),
      uploadedBytesTotal: this.#uploadedBytes,
      paused: this.#isPaused,
      natMapped: false,
      utpEnabled: false,
      discovery: network.discovery.record(),
      trackers: [],
      torrents: entries.map(recordOf),
      peers,
    })
  }

  async close(): Promise<void> {
    clearInterval(this.#timer)
    this.#slots.close()
    for (const { end, shared } of this.#entries.values()) {
      end.abort(new Error('The helper ends.'))
      await shared?.close()
    }
  }

  get #active(): number {
    return [...this.#entries.values()].filter(({ shared }) => shared?.isOpen).length
  }

  #find(key: string): Entry | undefined {
    const isMeant = ({ path, id, shared }: Entry) =>
      path === key || id === key || shared?.hashes.piecesRoot.toString('hex') === key
    return [...this.#entries.values()].find(isMeant)
  }

  #known(key: string): Entry {
    const entry = this.#find(key)
    if (!entry) throw new Error(`Nothing is shared as "${key}".`)
    return entry
  }

  /** Works out what peers have to know of the file, and tells whether it is shared now. */
  #open(entry: Entry, read: 'hashesOf' | 'readAgain' = 'hashesOf'): Promise<boolean> {
    const { store, network, uploads } = this.#options
    entry.error = ''
    const opened = this.#checking.then(async () => {
      try {
        const onBytes = (bytes: Buffer) => {
          entry.checkedBytes += bytes.length
        }
        entry.checkedBytes = 0
        const hashes = await store[read](entry.path, { signal: entry.end.signal, onBytes })
        const onUpload = (bytes: number) => {
          this.#uploadedBytes += bytes
        }
        const onChange = () => this.#endSharing(entry, 'The file has changed since it was shared.')
        const sharing = { network, uploads, slots: this.#slots, onUpload, onChange }
        const shared = await SharedFile.open(entry.path, hashes, sharing)
        // It may have been taken away while its last bytes were read.
        if (entry.end.signal.aborted) await shared.close()
        else Object.assign(entry, { shared, id: shared.btmh, error: '' })
        this.#apply(entry)
      } catch (error) {
        if (entry.end.signal.aborted) return false
        this.#endSharing(entry, (error as Error).message)
      }
      return entry.shared !== undefined
    })
    this.#checking = opened.then(() => undefined)
    return opened
  }

  /** Until somebody asks for it again. */
  #endSharing(entry: Entry, error: string) {
    if (entry.error) return
    const { shared } = entry
    entry.shared = undefined
    entry.error = error
    this.#options.warn(`${entry.path} can't be shared: ${error}`)
    void shared?.close()
    this.report()
  }

  #apply({ shared, isPaused }: Entry) {
    if (isPaused || this.#isPaused) shared?.pause()
    else shared?.share()
  }

  #tellAdded({ path, btmh, hashes }: SharedFile) {
    const { bytes, pieceLength, piecesRoot } = hashes
    this.#options.write({
      event: 'added',
      path,
      btmh,
      piecesRoot: piecesRoot.toString('hex'),
      bytes,
      pieceLength,
      listenPort: this.#options.network.port,
      activeTorrents: this.#active,
    })
  }

  #reportWhenBusy() {
    const isBusy = [...this.#entries.values()].some(({ shared, error }) => (shared ? shared.peers.size > 0 : !error))
    // Once more after the last peer has gone, so that nobody goes on showing it.
    if (isBusy || this.#wasBusy) this.report()
    this.#wasBusy = isBusy
  }
}

/** A file that isn't shared yet, or can't be. */
function recordOf({ shared, id, path, bytes, checkedBytes, error }: Entry): SharedFileRecord {
  if (shared) return shared.record()
  return {
    id,
    displayName: basename(path),
    filePath: path,
    edition: 'v2',
    totalBytes: bytes,
    verifiedBytes: checkedBytes,
    pieceLength: 0,
    pieceCount: 0,
    bitfieldHex: '',
    headerGate: 'pending',
    state: error ? 'error' : 'verifying',
    uploadBytesPerSec: 0,
    uploadedBytes: 0,
    piecesRoot: '',
    btmh: '',
    magnet: '',
    leechers: 0,
    connectedPeers: 0,
    lanPeers: 0,
    error,
  }
}
