/*
 * Brings one file to disk from a web server, from peers or from both, and goes on from what an
 * earlier run left. `run` opens the part file, lets `#fill` choose the sources, then checks
 * beginning, length and digests before the file gets its final name. Without a plan the web
 * server's bytes are streamed in order; once a plan is learned, `#fetchPieces` checks what is
 * there and lets the sources share the missing pieces. `#end` is the one signal that stops all
 * this work, and the public fields are live state that others may read meanwhile.
 */
import { createHash } from 'node:crypto'
import { readFile, rename, rm } from 'node:fs/promises'
import { basename } from 'node:path'
import { hashFile, readFully } from '../file-hashes.ts'
import { HEAD_BYTES, refusalOf } from '../header-gate.ts'
import { type Magnet, readMagnet } from '../magnet.ts'
import { elapsed, type Pace } from '../pace.ts'
import type { Network } from '../peers/network.ts'
import type { HeaderGate } from '../records.ts'
import { findFile, readTorrent, type Torrent, webSeedsOf } from '../torrent.ts'
import { Crowd } from './crowd.ts'
import type { FetchRequest } from './fetch-request.ts'
import { PartFile } from './part-file.ts'
import { PieceDownload } from './piece-download.ts'
import { planOf, type Topic, type TorrentPlan, type Wanted } from './torrent-plan.ts'
import { ShorterFileError, SilentServerError, WebFile, WebFileError, type WebFileOptions } from './web-file.ts'
import { WebSource } from './web-source.ts'

export interface TransferOptions {
  readonly pace: Pace
  readonly token?: WebFileOptions['token']
  /** Called only when peers are wanted. */
  readonly openNetwork: () => Promise<Network>
}

/** So much of a file without known pieces is read at a time. */
const STREAM_BYTES = 262_144
/** So much of what is here is fetched again before a download goes on, to see that it is still the same file. */
const COMPARED_BYTES = 65_536

/** Fetches one file from wherever it can be had. */
export class Transfer {
  readonly request: FetchRequest
  /** Bytes by where they came from. */
  readonly received = { hf: 0, swarm: 0, lan: 0 }
  /**
   * Goes from 'pending' to 'admitted' or 'rejected' in `#look`. 'raw' stays as it is and switches
   * that look off.
   */
  headerGate: HeaderGate
  /**
   * Stays 0 while nobody has told the length. A learned plan or the web server may fill it in
   * later.
   */
  totalBytes: number
  /** Known once the torrent is. */
  plan: TorrentPlan | undefined
  download: PieceDownload | undefined
  crowd: Crowd | undefined
  readonly #options: TransferOptions
  /**
   * Aborted when the caller's signal is, when writing fails, and at the end of every `run` that
   * opened a part file.
   */
  readonly #end = new AbortController()
  #part: PartFile | undefined
  /**
   * Stands in for the part's length when `run` finds the finished file and opens no part.
   */
  #foundBytes = 0

  constructor(request: FetchRequest, options: TransferOptions) {
    this.request = request
    this.#options = options
    this.headerGate = request.gate === 'raw' ? 'raw' : 'pending'
    // `lastByte` is inclusive: 99 means 100 bytes.
    this.totalBytes = request.lastByte === undefined ? request.expectedBytes : request.lastByte + 1
  }

  /** How much of the file's beginning is there. */
  get length(): number {
    return this.#part?.length ?? this.#foundBytes
  }

  /** Resolves when the file is whole. What is there stays when it isn't, unless it is the wrong file. */
  async run(signal: AbortSignal): Promise<void> {
    const { out, isFinal, sha256 } = this.request
    // A file that can't be read, for instance because there is none, simply counts as not there.
    const there = isFinal && sha256 ? await digestsOf(out).catch(() => undefined) : undefined
    if (there && there.sha256 === sha256) {
      this.totalBytes = this.#foundBytes = there.bytes
      return
    }
    // Only a final file gets the detour over `.part`, so that its real name appears after all
    // checks have passed.
    const part = await PartFile.open(isFinal ? `${out}.part` : out)
    this.#part = part
    const stop = () => this.#end.abort(signal.reason)
    signal.addEventListener('abort', stop, { once: true })
    // A signal that was aborted before doesn't fire its event again.
    if (signal.aborted) stop()
    let isWhole = false
    try {
      await this.#fill(part)
      // A file shorter than the head hasn't been looked at yet, since `#look` waits for enough
      // bytes unless told that the file is whole.
      await this.#look(part, true)
      this.#checkLength(part.length)
      if (isFinal) await this.#checkDigests(part)
      isWhole = true
    } finally {
      signal.removeEventListener('abort', stop)
      // Stops whatever still runs, such as a slower source or the learning of a plan, before the
      // part is closed under it.
      this.#end.abort(new Error('The download has ended.'))
      this.crowd?.leave()
      await part.close()
      // An empty part is of no use to the next run. Anything longer stays, to go on from.
      if (!isWhole && part.length === 0) await rm(part.path, { force: true })
    }
    if (isFinal) await rename(part.path, out)
  }

  async #fill(part: PartFile) {
    const { request } = this
    const torrent = request.torrentPath ? readTorrent(await readFile(request.torrentPath)) : undefined
    const magnet = request.magnet ? readMagnet(request.magnet) : undefined
    const wanted: Wanted = { path: request.pathInRepo, bytes: request.expectedBytes, piecesRoot: request.piecesRoot }
    // May leave the plan unset when the torrent lacks the piece hashes; peers are then asked for
    // them below.
    if (torrent) this.#learn(planOf(torrent, wanted))
    const topics = topicsOf(request, torrent, magnet)
    // Only the first address is used: the request's own, then the magnet's, then the torrent's.
    let web = this.#webFile(addressesOf(request, torrent, magnet)[0])
    if (!web && topics.length === 0) throw new Error('Nothing says where the file can be had.')

    let webFailure: unknown
    if (web && (request.hfFirst || topics.length === 0)) {
      // With no topic there is nobody to turn to, so the server is waited for longer.
      web.isPatient = topics.length === 0
      try {
        return await this.#fetchFromWeb(part, web, this.#end.signal)
      } catch (error) {
        // Without topics the server's failure is final. With them it only leads on to the peers.
        if (this.#end.signal.aborted || topics.length === 0) throw error
        if (error instanceof SilentServerError) {
          web.isPatient = true // it may come back while others help
        } else {
          // The crowd doesn't exist yet, so the failure is kept and handed over once it does.
          webFailure = error
          web = undefined
        }
      }
    }
    const crowd = new Crowd(await this.#options.openNetwork(), topics, {
      pace: this.#options.pace,
      signal: this.#end.signal,
      figures: () => this.#figures(),
      onBytes: (bytes, { isLan }) => {
        this.received[isLan ? 'lan' : 'swarm'] += bytes
      },
    })
    this.crowd = crowd
    if (webFailure) crowd.loseWeb(webFailure)
    if (!this.plan) {
      const state = await this.#fetchUntilLearned(part, web, crowd, wanted)
      if (state === 'whole') return
      if (state === 'without web') web = undefined
    }
    await this.#fetchPieces(part, web, crowd)
  }

  /** Until somebody has told what the torrent is made of, only the web server can give the file. */
  async #fetchUntilLearned(part: PartFile, web: WebFile | undefined, crowd: Crowd, wanted: Wanted) {
    // Aborted as soon as the plan is there, which ends the plain streaming so that pieces can take
    // over.
    const known = new AbortController()
    const learning = crowd.learn(wanted).then((plan) => {
      this.#learn(plan)
      known.abort()
    })
    // Without peers the web server may still do.
    learning.catch(() => undefined)
    let hasFailed = false
    if (web) {
      // Gives peers a head start in telling the plan before the web server is used without one.
      await elapsed(this.request.graceMs, [known.signal, this.#end.signal])
      try {
        if (!this.plan) await this.#fetchFromWeb(part, web, AbortSignal.any([known.signal, this.#end.signal]))
        // The stream came to its end and still no plan is known, so pieces aren't needed any more.
        if (!this.plan) return 'whole'
      } catch (error) {
        // An ended download has to fail as such, and not count as a failure of the server.
        this.#end.signal.throwIfAborted()
        // When `known` is aborted, the read was broken off on purpose and the server is still
        // good.
        hasFailed = !known.signal.aborted
        if (hasFailed) crowd.loseWeb(error)
      }
    }
    // Fails if the torrent doesn't hold the wanted file, since `learnPlan` rejects then.
    await learning
    return hasFailed ? 'without web' : 'learned'
  }

  async #fetchFromWeb(part: PartFile, web: WebFile, signal: AbortSignal): Promise<void> {
    if (this.plan) return this.#fetchPieces(part, web, undefined)
    const { pace } = this.#options
    const { expectedBytes, lastByte } = this.request
    // An expected length of 0 means unknown, and `||` turns it into a stream without a set end.
    const end = (lastByte === undefined ? expectedBytes : lastByte + 1) || Number.POSITIVE_INFINITY
    if (expectedBytes > 0 && part.length > expectedBytes) await this.#beginAnew(part)
    /** Ends with the next pause. After that the file may be another one again. */
    let compared: AbortSignal | undefined
    while (part.length < end) {
      await pace.whileRunning(signal)
      const { interruption } = pace
      const ending = AbortSignal.any([signal, interruption])
      try {
        // Differs in the first round and after each pause, as `compared` then holds no signal or
        // an older one. What is here is compared again before anything is appended to it.
        if (interruption !== compared && part.length > 0) {
          const isSame = await this.#isContinued(part, web, ending)
          if (!isSame) await this.#beginAnew(part)
        }
        compared = interruption
        // With 300,000 bytes to go this asks for 262,144 and then for 37,856. An infinite `end`
        // works too.
        const wanted = Math.min(STREAM_BYTES, end - part.length)
        const bytes = await web.read(part.length, wanted, ending)
        this.#learnLength(web)
        await part.append(bytes)
        await this.#look(part, false)
        // `read` gives fewer bytes only where the file ends, so this is how a file of unknown
        // length finishes.
        if (bytes.length < wanted) return
      } catch (error) {
        // Starting over can mend a part that is longer than the file. An abort that came only from
        // a pause is swallowed, and the loop waits in `whileRunning`; other failures go to the
        // caller.
        if (error instanceof ShorterFileError && part.length > 0) await this.#beginAnew(part)
        else if (signal.aborted || !interruption.aborted) throw error
      }
    }
  }

  async #isContinued(part: PartFile, web: WebFile, signal: AbortSignal): Promise<boolean> {
    const last = Buffer.alloc(Math.min(COMPARED_BYTES, part.length))
    // With 1,000,000 bytes here, the 65,536 from 934,464 on are compared. The answer stays open
    // behind them, so the next `read` goes on from there.
    await readFully(part, last, part.length - last.length)
    const isSame = await web.continues(last, part.length, signal)
    this.#learnLength(web)
    return isSame
  }

  /** Fails for a file of another length than expected. */
  #learnLength({ total }: WebFile) {
    const { expectedBytes, lastByte } = this.request
    // A request for only a beginning expects less than the server's total, so that total says
    // nothing about it.
    if (lastByte !== undefined || total === undefined) return
    if (expectedBytes === 0) this.totalBytes = total
    else this.#checkLength(total)
  }

  async #beginAnew(part: PartFile) {
    await part.cutTo(0)
    // The admission was for the bytes just cut off. New ones have to be looked at again.
    if (this.headerGate === 'admitted') this.headerGate = 'pending'
  }

  async #fetchPieces(part: PartFile, web: WebFile | undefined, crowd: Crowd | undefined): Promise<void> {
    const { pace } = this.#options
    const plan = this.plan!
    // Bytes streamed before the plan was known are checked here, so that a wrong tail doesn't stay
    // in the file.
    const missing = await keepRightPieces(part, plan)
    if (missing.length === 0) return
    // A web server may have sent something else before.
    if (this.headerGate === 'rejected') this.headerGate = 'pending'
    const append = async (bytes: Buffer) => {
      try {
        await part.append(bytes)
        await this.#look(part, false)
      } catch (error) {
        // No other source could help.
        this.#end.abort(error)
        throw error
      }
    }
    const download = new PieceDownload(missing, append, pace)
    this.download = download
    const fetchFromWeb = async (web: WebFile) => {
      try {
        await download.work(new WebSource(web, plan.pieces), this.#end.signal)
      } catch (error) {
        // Tells the crowd that the web server is gone, then fails on, so that `Promise.any` counts
        // this source as lost.
        crowd?.loseWeb(error)
        throw error
      }
    }
    const sources = [...(web ? [fetchFromWeb(web)] : []), ...(crowd ? [crowd.fetch(plan, download)] : [])]
    try {
      // One source that finishes is enough, and one that fails doesn't matter while another works.
      // If all fail, the first error is thrown, which is the web server's when there is one, as it
      // comes first in the list.
      await Promise.any(sources)
    } catch (error) {
      this.#end.signal.throwIfAborted()
      throw error instanceof AggregateError ? error.errors[0] : error
    }
  }

  #learn(plan: TorrentPlan | undefined) {
    this.plan = plan
    if (plan) this.totalBytes = plan.file.bytes
  }

  #webFile(url: string | undefined): WebFile | undefined {
    if (!url) return
    const { pace, token } = this.#options
    const onBytes = (bytes: number) => {
      // Counts what comes from whichever web address was chosen, web seeds included.
      this.received.hf += bytes
    }
    return new WebFile(url, { pace, token, onBytes })
  }

  #figures() {
    const { swarm, lan } = this.received
    // The total may still be 0 while bytes are already here, hence the lower bound.
    return { uploaded: 0, downloaded: swarm + lan, left: Math.max(0, this.totalBytes - this.length) }
  }

  /** Refuses a file whose beginning is that of something else. */
  async #look(part: PartFile, isWhole: boolean) {
    const { gate } = this.request
    // Does its work once: after a verdict the gate is no longer 'pending', until `#beginAnew` or
    // `#fetchPieces` sets it back.
    if (this.headerGate !== 'pending' || (part.length < HEAD_BYTES && !isWhole)) return
    const head = Buffer.alloc(Math.min(HEAD_BYTES, part.length))
    await readFully(part, head, 0)
    const refusal = refusalOf(head, gate)
    this.headerGate = refusal ? 'rejected' : 'admitted'
    if (!refusal) return
    // Otherwise the next run would go on from the wrong bytes. With length 0, `run` also removes
    // the part.
    await part.cutTo(0)
    // Callers look for the words "piece-0 header gate", and then don't try elsewhere.
    throw new WebFileError(`What came is ${refusal} (piece-0 header gate).`)
  }

  #checkLength(length: number) {
    const { expectedBytes, lastByte, out } = this.request
    const expected = lastByte === undefined ? expectedBytes : lastByte + 1
    // An expected length of 0 lets any length pass.
    if (expected === 0 || length === expected) return
    throw new WebFileError(`${basename(out)} has ${length} bytes, expected ${expected}.`)
  }

  async #checkDigests(part: PartFile) {
    const { sha256, piecesRoot, out } = this.request
    // Pieces of a torrent with the right root were checked one by one.
    const isRootKnown = this.plan?.file.piecesRoot !== undefined
    // Reading the whole file again is spared when there is no SHA-256 and the root was either not
    // asked for or given by the torrent.
    if (!sha256 && (!piecesRoot || isRootKnown)) return
    const found = await digestsOf(part.path, this.#end.signal)
    const isRight = (!sha256 || found.sha256 === sha256) && (!piecesRoot || found.piecesRoot === piecesRoot)
    if (isRight) return
    // Wrong content can't be continued, so nothing of it is kept.
    await part.cutTo(0)
    const [name, expected, actual] = sha256
      ? ['SHA-256', sha256, found.sha256]
      : ['Pieces root', piecesRoot, found.piecesRoot]
    throw new Error(`${name} mismatch for ${basename(out)} (expected ${expected}, got ${actual}).`)
  }
}

async function digestsOf(path: string, signal?: AbortSignal) {
  const digest = createHash('sha256')
  const { bytes, piecesRoot } = await hashFile(path, { signal, onBytes: (bytes) => digest.update(bytes) })
  return { bytes, sha256: digest.digest('hex'), piecesRoot: piecesRoot.toString('hex') }
}

/** Cuts off what isn't the beginning of the file, and gives the pieces that are missing. */
async function keepRightPieces(part: PartFile, { pieces }: TorrentPlan) {
  for (const [at, piece] of pieces.list.entries()) {
    const bytes = Buffer.allocUnsafe(piece.end - piece.start)
    // A short read must not pass, since `allocUnsafe` leaves old memory in the rest of the buffer.
    const isThere = piece.end <= part.length && (await readFully(part, bytes, piece.start)) === bytes.length
    if (isThere && pieces.mayBeRight(piece, bytes)) continue
    // With pieces of 100 bytes and 250 here, the third one ends at 300 and isn't whole: the part
    // is cut to 200, and the third and all later pieces are fetched. Right pieces behind a wrong
    // one go too, as the part has to stay an unbroken beginning.
    await part.cutTo(piece.start)
    return pieces.list.slice(at)
  }
  // All pieces are right, so only bytes behind the last one can be too many.
  await part.cutTo(pieces.list.at(-1)?.end ?? 0)
  return []
}

function addressesOf(request: FetchRequest, torrent?: Torrent, magnet?: Magnet): string[] {
  if (request.swarmOnly) return []
  const seeds = torrent ? webSeedsOf(torrent, findFile(torrent.info, request.pathInRepo)) : []
  // Drops an empty address, so that the first one left can be used.
  return [request.url, ...(magnet?.webSeeds ?? []), ...seeds].filter(Boolean)
}

function topicsOf({ peers, btmh, repoBtih }: FetchRequest, torrent?: Torrent, magnet?: Magnet): Topic[] {
  const topics: Topic[] = []
  if (torrent) {
    const { info, trackers } = torrent
    topics.push({ btih: info.btih, btmh: info.btmh, trackers, peers, torrent })
  }
  // Peers named in the request are joined with the magnet's own instead of being replaced by them.
  if (magnet) topics.push({ ...magnet, peers: [...peers, ...magnet.peers] })
  if (btmh) topics.push({ btih: '', btmh, trackers: [], peers })
  if (repoBtih) topics.push({ btih: repoBtih, btmh: '', trackers: [], peers })
  return topics
}
