import { existsSync } from 'node:fs'
import { rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import type { SwarmPeer, SwarmTracker, SwarmTransfer } from '#shared/contracts/swarm.ts'
import { type JsonRecord, numberOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { statsOf } from '../../base/files/stats-of.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import { fullDisk } from '../store/disk-space.ts'
import { isHuggingFaceUrl } from '../store/hugging-face-tokens.ts'
import type { DriftmarkCatalogue } from './driftmark-catalogue.ts'
import { withoutGateWords } from './fetch-by-helper.ts'
import { HelperProcess, type SwarmHelper } from './helper-process.ts'
import { readHelperRows } from './helper-rows.ts'
import { isMeant, type SwarmActiveTransfers } from './swarm-seeding.ts'
import { planTransfer, readKeptTransfers, type SwarmTransferRequest, type TransferPlan } from './transfer-plan.ts'

export interface TransferOptions {
  /** Null: nothing can be fetched. */
  readonly helper: SwarmHelper | null
  readonly catalogue: DriftmarkCatalogue
  readonly rootDir: string
  /** Of the list of downloads: a link can hold a login. */
  readonly kept: SecretSlot
  /** Bytes a second; -1 is no limit. */
  readonly getLimit: () => number
  readonly getHfFirst: () => boolean
  readonly getHfToken: () => string | null
  readonly getDriftmarkKey: () => string | null
  readonly onChange: () => void
  readonly onCompletedFile: (file: string) => void
}

export type TransferStart =
  { readonly ok: true; readonly id: string; readonly outPath: string } | { readonly ok: false; readonly error: string }

interface Entry {
  readonly id: string
  readonly outPath: string
  readonly plan: TransferPlan
  /** None once it has failed, and before it goes on after a restart. */
  helper: HelperProcess | null
  row: SwarmTransfer
  peers: readonly SwarmPeer[]
  trackers: readonly SwarmTracker[]
}

const STOP_MS = 1200

/** Downloads that the person has started with a link. Each is one run of the helper. */
export class SwarmTransferSupervisor {
  readonly #options: TransferOptions
  readonly #entries = new Map<string, Entry>()
  /** Those that were told to end, by id. They may still write. */
  readonly #ending = new Map<string, Promise<void>>()
  #isRestored = false

  constructor(options: TransferOptions) {
    this.#options = options
  }

  async startTransfer(request: SwarmTransferRequest): Promise<TransferStart> {
    const { catalogue, helper, rootDir } = this.#options
    if (!helper) return { ok: false, error: 'Native vantrel-swarm helper binary is unavailable.' }
    this.restore()
    const { torrentPath, repoId } = request
    const torrent = torrentPath ? await catalogue.inspectTorrentFile(torrentPath) : undefined
    if (torrent && !('files' in torrent)) return { ok: false, error: torrent.error }
    const isUnclear = repoId && !(request.magnet && request.pathInRepo && request.webseedUrl)
    const repo = isUnclear ? await catalogue.getDriftmarkRepoInfo(repoId) : undefined
    if (repo?.ok === false && !request.magnet && !torrentPath && !request.webseedUrl) {
      return { ok: false, error: repo.error ?? 'Repository metadata unavailable on Driftmark.' }
    }
    const entry = newEntry(planTransfer(request, { torrent, repo: repo?.ok ? repo : undefined }), rootDir)
    const { id, outPath } = entry
    await this.#ending.get(id)
    // A second click must not let two runs write into one file: from here to its start nothing waits.
    if (!this.#entries.get(id)?.helper) this.#run(helper, entry)
    return { ok: true, id, outPath }
  }

  /** Those of the program's last run wait until the person lets them go on. */
  restore(): void {
    if (this.#isRestored) return
    this.#isRestored = true
    for (const { plan, totalBytes } of readKeptTransfers(this.#options.kept.load())) {
      const entry = newEntry(plan, this.#options.rootDir)
      const verifiedBytes = statsOf(partOf(entry))?.size ?? 0
      entry.row = { ...entry.row, totalBytes, verifiedBytes, state: 'paused' }
      this.#entries.set(entry.id, entry)
    }
  }

  #keep() {
    const { kept } = this.#options
    const transfers = [...this.#entries.values()].map(({ plan, row }) => ({ plan, totalBytes: row.totalBytes }))
    try {
      if (transfers.length > 0) kept.save(JSON.stringify({ transfers }))
      else kept.clear()
    } catch (error) {
      logNonFatalError('swarm-transfers', error, 'keep')
    }
  }

  #run(helper: SwarmHelper, entry: Entry) {
    const { getDriftmarkKey, getHfToken, onChange } = this.#options
    const { id, outPath, plan } = entry
    const isForHuggingFace = plan.webseedUrl !== undefined && isHuggingFaceUrl(plan.webseedUrl)
    const run = new HelperProcess(helper, this.#argumentsOf(plan, outPath), {
      secrets: {
        HF_TOKEN: isForHuggingFace ? getHfToken() : null,
        DRIFTMARK_KEY: getDriftmarkKey(),
        VANTREL_WEB_URL: mayHoldKey(plan.webseedUrl) ? plan.webseedUrl : null,
        VANTREL_MAGNET: mayHoldKey(plan.magnet) ? plan.magnet : null,
      },
      onRecord: (record) => {
        if (entry.helper !== run) return
        const { totalBytes } = entry.row
        Object.assign(entry, progressOf(entry, record))
        if (entry.row.totalBytes !== totalBytes) this.#keep()
        onChange()
      },
    })
    entry.helper = run
    this.#entries.set(id, entry)
    this.#keep()
    void run.ended.then(({ code, error }) => {
      if (entry.helper === run) this.#end(entry, code, error)
    })
    onChange()
  }

  #argumentsOf(plan: TransferPlan, outPath: string): string[] {
    const { getHfFirst, getLimit } = this.#options
    const { expectedBytes, magnet, pathInRepo, sha256, torrentPath, webseedUrl } = plan
    const limit = getLimit()
    const values = {
      out: outPath,
      url: mayHoldKey(webseedUrl) ? undefined : webseedUrl,
      magnet: mayHoldKey(magnet) ? undefined : magnet,
      'torrent-file': torrentPath,
      'path-in-repo': pathInRepo,
      sha256,
      'expected-bytes': expectedBytes > 0 ? `${expectedBytes}` : undefined,
      'max-download-bps': limit > 0 ? `${limit}` : undefined,
    }
    const flags = Object.entries(values).flatMap(([name, value]) => (value ? [`--${name}`, value] : []))
    const hfFirst = webseedUrl && getHfFirst() ? ['--hf-first'] : []
    return ['fetch', ...flags, '--final', '--json-progress', '--control-stdin', ...hfFirst]
  }

  #end(entry: Entry, code: number | null, error: string) {
    entry.helper = null
    entry.peers = []
    if (code === 0 && existsSync(entry.outPath)) {
      this.#entries.delete(entry.id)
      this.#keep()
      this.#options.onCompletedFile(entry.outPath)
    } else {
      const { displayName: name } = entry.row
      const reason = /ENOSPC/.test(error) ? fullDisk({ id: entry.id, name }).message : withoutGateWords(error)
      const shown = reason || `Swarm download exited with code ${code}`
      entry.row = { ...entry.row, state: 'error', downloadBytesPerSec: 0, activePieces: [], error: shown }
    }
    this.#options.onChange()
  }

  // Steering. A key is an id, a file or a hash.

  /** False when there is no such transfer. */
  pause(key: string, isPaused: boolean): boolean {
    const entry = this.#find(key)
    if (entry) this.#pause(entry, isPaused)
    return entry !== undefined
  }

  pauseAll(isPaused: boolean): void {
    for (const entry of this.#entries.values()) this.#pause(entry, isPaused)
  }

  #pause(entry: Entry, isPaused: boolean) {
    const { helper } = this.#options
    // One that has failed goes on where it was, and so does one of the program's last run.
    if (!entry.helper && !isPaused && helper) this.#run(helper, entry)
    if (!entry.helper) return
    entry.helper.say(isPaused ? 'PAUSE' : 'RESUME')
    entry.row = { ...entry.row, state: isPaused ? 'paused' : 'downloading', downloadBytesPerSec: 0, error: '' }
    this.#options.onChange()
  }

  reannounce(key?: string): boolean {
    const entries = key === undefined ? [...this.#entries.values()] : [this.#find(key)].filter((entry) => entry)
    for (const entry of entries) entry?.helper?.say('REANNOUNCE_ALL')
    return key === undefined || entries.length > 0
  }

  /** The settings have changed. */
  refreshLimit(): void {
    for (const { helper } of this.#entries.values()) helper?.say('DL_LIMIT', `${this.#options.getLimit()}`)
  }

  /** Ends a transfer and deletes what has come of it: nobody would find that half of a file. */
  async detach(key: string): Promise<boolean> {
    const entry = this.#find(key)
    if (!entry) return false
    this.#entries.delete(entry.id)
    this.#keep()
    const end = this.#stop(entry)
      .then(() => removePart(entry))
      .finally(() => this.#ending.delete(entry.id))
    this.#ending.set(entry.id, end)
    await end
    this.#options.onChange()
    return true
  }

  async #stop(entry: Entry): Promise<void> {
    const { helper } = entry
    entry.helper = null
    await helper?.stop(STOP_MS)
  }

  async close(): Promise<void> {
    await Promise.all([...this.#entries.values()].map((entry) => this.#stop(entry)))
  }

  getActiveSnapshots(): SwarmActiveTransfers {
    const entries = [...this.#entries.values()]
    return {
      rows: entries.map(({ row }) => row),
      peers: entries.flatMap(({ peers }) => peers),
      trackers: entries.flatMap(({ trackers }) => trackers),
      downloadBytesPerSec: entries.reduce((sum, { row }) => sum + row.downloadBytesPerSec, 0),
    }
  }

  #find(key: string): Entry | undefined {
    return this.#entries.get(key) ?? [...this.#entries.values()].find(({ row }) => isMeant(row, key))
  }
}

/** Addresses can have a login or a signature in them, and the trackers of a magnet link the person's key. */
const mayHoldKey = (link = '') => /[?@]|&(?:tr|ws)(?:\.\d+)?=/i.test(link.replace(/^magnet:\?/i, '&'))

function newEntry(plan: TransferPlan, rootDir: string): Entry {
  const { expectedBytes, fileName, folderName, magnet, pathInRepo, sha256 } = plan
  const id = `dl:${folderName}/${fileName}`
  const outPath = path.join(rootDir, 'swarm', folderName, fileName)
  const file = { path: outPath, relativePath: pathInRepo ?? fileName, bytes: expectedBytes, sha256, verified: false }
  const row = readRow({
    id,
    displayName: fileName,
    filePath: outPath,
    totalBytes: expectedBytes,
    sha256,
    files: [file],
    state: 'downloading',
    headerGate: /\.gguf$/i.test(fileName) ? 'pending' : 'raw',
    magnet,
  })
  return { id, outPath, plan, helper: null, row, peers: [], trackers: [] }
}

/** Where the helper puts a file until it is whole. */
const partOf = ({ outPath }: Entry) => `${outPath}.part`

async function removePart(entry: Entry): Promise<void> {
  await rm(partOf(entry), { force: true })
  await rmdir(path.dirname(entry.outPath)).catch(() => {}) // others may lie there, too
}

/** How a transfer stands after a line of its helper. What the line leaves open stays. */
function progressOf({ id, row }: Entry, told: JsonRecord): Pick<Entry, 'row' | 'peers' | 'trackers'> {
  const { bytesPerSec, paused, pieceCount, pieceLength, bitfieldHex, headerGate } = told
  const [btih, btmh, piecesRoot] = [told.btih, told.btmh, told.piecesRoot].map((hash) => textOf(hash) || undefined)
  const totalBytes = Math.max(row.totalBytes, numberOf(told.totalBytes) ?? 0)
  const verifiedBytes = numberOf(told.verifiedBytes) ?? numberOf(told.downloadedBytes) ?? 0
  const hashes = { btih: btih ?? row.btih, btmh: btmh ?? row.btmh, piecesRoot: piecesRoot ?? row.piecesRoot }
  const edition = hashes.btih && hashes.btmh ? 'hybrid' : hashes.btmh ? 'v2' : hashes.btih ? 'v1' : row.edition
  const { swarmBytes, hfBytes, lanBytes, seeders, leechers, connectedPeers, lanPeers, activePieces } = told
  const isWhole = totalBytes > 0 && verifiedBytes >= totalBytes
  const peers = Array.isArray(told.peers) ? told.peers.map((peer) => ({ torrentId: id, ...peer })) : []
  const { trackers, ...lists } = readHelperRows({ peers, trackers: told.trackers })
  return {
    row: readRow({
      ...row,
      ...hashes,
      edition,
      totalBytes,
      verifiedBytes,
      activePieces,
      swarmBytes,
      hfBytes,
      lanBytes,
      seeders,
      leechers,
      connectedPeers,
      lanPeers,
      pieceLength: pieceLength || row.pieceLength,
      pieceCount: pieceCount || row.pieceCount,
      bitfieldHex: bitfieldHex ?? row.bitfieldHex,
      headerGate: headerGate === 'raw' ? row.headerGate : (headerGate ?? row.headerGate),
      state: paused === true ? 'paused' : 'downloading',
      downloadBytesPerSec: paused === true ? 0 : bytesPerSec,
      files: row.files.map((file) => ({
        ...file,
        bytes: totalBytes,
        piecesRoot: hashes.piecesRoot,
        verified: isWhole,
      })),
    }),
    peers: lists.peers,
    trackers,
  }
}

const readRow = (row: JsonRecord): SwarmTransfer => readHelperRows({ torrents: [row] }).torrents[0]!
