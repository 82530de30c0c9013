import { existsSync } from 'node:fs'
import path from 'node:path'
import type { SwarmPeer, SwarmTracker, SwarmTransfer } from '#shared/contracts/swarm.ts'
import { type JsonRecord, numberOf, textOf } from '#shared/json/fields.ts'
import { fullDisk } from '../store/disk-space.ts'
import { isHuggingFaceUrl } from '../store/hugging-face-tokens.ts'
import type { DriftmarkCatalogue } from './driftmark-catalogue.ts'
import { withoutGateWords } from './fetch-by-helper.ts'
import { HelperProcess, type SwarmHelper } from './helper-process.ts'
import { readHelperRows } from './helper-rows.ts'
import { redactTrackerCredentials } from './redact-swarm.ts'
import { isMeant, type SwarmActiveTransfers } from './swarm-seeding.ts'
import { planTransfer, type SwarmTransferRequest, type TransferPlan } from './transfer-plan.ts'

export interface TransferOptions {
  /** Null: nothing can be fetched. */
  readonly helper: SwarmHelper | null
  readonly catalogue: DriftmarkCatalogue
  readonly rootDir: string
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
  /** None once it has failed. */
  helper: HelperProcess | null
  row: SwarmTransfer
  peers: readonly SwarmPeer[]
  trackers: readonly SwarmTracker[]
}

const STOP_MS = 1200

/** Downloads that the person has started with a link. Each is one run of the helper. */
export class SwarmTransfers {
  readonly #options: TransferOptions
  readonly #entries = new Map<string, Entry>()
  /** Those that were told to end, by id. They may still write. */
  readonly #ending = new Map<string, Promise<void>>()

  constructor(options: TransferOptions) {
    this.#options = options
  }

  async start(request: SwarmTransferRequest): Promise<TransferStart> {
    const { catalogue, helper, rootDir } = this.#options
    if (!helper) return { ok: false, error: 'Native vantrel-swarm helper binary is unavailable.' }
    const { torrentPath, repoId } = request
    const torrent = torrentPath ? await catalogue.inspectTorrent(torrentPath) : undefined
    if (torrent && !('files' in torrent)) return { ok: false, error: torrent.error }
    const isUnclear = repoId && !(request.magnet && request.pathInRepo && request.webseedUrl)
    const repo = isUnclear ? await catalogue.getRepoInfo(repoId) : undefined
    if (repo?.ok === false && !request.magnet && !torrentPath && !request.webseedUrl) {
      return { ok: false, error: repo.error ?? 'Repository metadata unavailable on Driftmark.' }
    }
    const plan = planTransfer(request, { torrent, repo: repo?.ok ? repo : undefined })
    const outPath = path.join(rootDir, 'swarm', plan.folderName, plan.fileName)
    const id = `dl:${plan.folderName}/${plan.fileName}`
    await this.#ending.get(id)
    // A second click must not let two runs write into one file: from here to its start nothing waits.
    if (!this.#entries.get(id)?.helper) this.#run(helper, plan, { id, outPath })
    return { ok: true, id, outPath }
  }

  #run(helper: SwarmHelper, plan: TransferPlan, { id, outPath }: Pick<Entry, 'id' | 'outPath'>) {
    const { getDriftmarkKey, getHfToken, onChange } = this.#options
    const row = firstRow(plan, id, outPath)
    const entry: Entry = { id, outPath, plan, helper: null, row, peers: [], trackers: [] }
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
        Object.assign(entry, progressOf(entry, record))
        onChange()
      },
    })
    entry.helper = run
    this.#entries.set(id, entry)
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
    // One that has failed goes on where it was.
    if (!entry.helper && !isPaused && helper) this.#run(helper, entry.plan, entry)
    if (!entry.helper) return
    entry.helper.say(isPaused ? 'PAUSE' : 'RESUME')
    entry.row = { ...entry.row, state: isPaused ? 'paused' : 'downloading', downloadBytesPerSec: 0 }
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

  /** Ends a transfer and forgets it. What has come stays. */
  async detach(key: string): Promise<boolean> {
    const entry = this.#find(key)
    if (!entry) return false
    const { helper } = entry
    entry.helper = null
    this.#entries.delete(entry.id)
    const end = helper?.stop(STOP_MS).finally(() => this.#ending.delete(entry.id))
    if (end) this.#ending.set(entry.id, end)
    await end
    this.#options.onChange()
    return true
  }

  async close(): Promise<void> {
    await Promise.all([...this.#entries.keys()].map((id) => this.detach(id)))
  }

  getActive(): SwarmActiveTransfers {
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

function firstRow({ expectedBytes, magnet, pathInRepo, sha256 }: TransferPlan, id: string, outPath: string) {
  const fileName = path.basename(outPath)
  const file = { path: outPath, relativePath: pathInRepo ?? fileName, bytes: expectedBytes, sha256, verified: false }
  return readRow({
    id,
    displayName: fileName,
    filePath: outPath,
    totalBytes: expectedBytes,
    sha256,
    files: [file],
    state: 'downloading',
    headerGate: /\.gguf$/i.test(fileName) ? 'pending' : 'raw',
    magnet: redactTrackerCredentials(magnet),
  })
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
