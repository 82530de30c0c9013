/*
 * Serves one whole file to the peers that ask for it. Opening reads the file's head and makes the
 * torrent's info from hashes worked out before; sharing then starts a gathering, and each peer it
 * brings is offered the info, the hashes and a place among the upload slots. A requested block
 * passes a range check, the upload pace, the read and a look at the file's size and time before it
 * is sent. A pause drops the gathering but keeps the file handle, so sharing can begin again;
 * closing gives up both.
 */
import { type FileHandle, open, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { type FileHashes, readFully } from '../file-hashes.ts'
import { makeInfo } from '../file-torrent.ts'
import { gateOf, HEAD_BYTES, refusalOf } from '../header-gate.ts'
import type { Pace } from '../pace.ts'
import { Gathering } from '../peers/gathering.ts'
import { offerHashes } from '../peers/hashes.ts'
import { offerInfo } from '../peers/metadata.ts'
import type { Network } from '../peers/network.ts'
import type { Peer } from '../peers/peer.ts'
import { peerRecord } from '../peers/peer-record.ts'
import type { HeaderGate, PeerRecord, SharedFileRecord } from '../records.ts'
import { HashAnswers } from './hash-answers.ts'
import type { UploadSlots } from './upload-slots.ts'

/**
 * The seeder hands the same network, pace and slots to each file, so their limits hold for all
 * files together.
 */
export interface Sharing {
  readonly network: Network
  readonly uploads: Pace
  readonly slots: Pick<UploadSlots, 'add'>
  readonly onUpload: (bytes: number) => void
  /** Nobody can fetch it any more: its bytes don't fit the hashes that peers have. */
  readonly onChange: () => void
}

/** Peers ask for a block at a time, some for a few, and send a number of requests ahead. */
const MOST_REQUEST_BYTES = 131_072
/**
 * Counted for each peer over its requests that are still unanswered. One that goes beyond is
 * closed, not merely refused.
 */
const MOST_REQUESTS = 500

/** One whole file, and those who fetch it. */
export class SharedFile {
  readonly path: string
  readonly hashes: FileHashes
  readonly btmh: string
  readonly #info: Buffer
  readonly #file: FileHandle
  readonly #headerGate: HeaderGate
  readonly #sharing: Sharing
  readonly #answers: HashAnswers
  #gathering: Gathering | undefined
  #uploadedBytes = 0

  static async open(path: string, hashes: FileHashes, sharing: Sharing): Promise<SharedFile> {
    const file = await open(path)
    const head = Buffer.alloc(Math.min(HEAD_BYTES, hashes.bytes))
    await readFully(file, head, 0)
    const target = gateOf(path)
    // A raw file has no header to check. The outcome is only told in the record and doesn't decide
    // whether the file is shared.
    const headerGate = target === 'raw' ? 'raw' : refusalOf(head, target) ? 'rejected' : 'admitted'
    return new SharedFile(path, hashes, file, headerGate, sharing)
  }

  private constructor(path: string, hashes: FileHashes, file: FileHandle, headerGate: HeaderGate, sharing: Sharing) {
    // The name is part of the info, so the same bytes under another file name get another btmh,
    // though their piecesRoot stays.
    const { raw, btmh } = makeInfo(basename(path), { [basename(path)]: hashes }, hashes.pieceLength)
    this.path = path
    this.hashes = hashes
    this.btmh = btmh
    this.#info = raw
    this.#file = file
    this.#headerGate = headerGate
    this.#sharing = sharing
    this.#answers = new HashAnswers(hashes, file)
  }

  get peers(): ReadonlySet<Peer> {
    return this.#gathering?.peers ?? new Set()
  }

  get isOpen(): boolean {
    return this.#gathering !== undefined
  }

  /** Lets itself be found by others. */
  share(): void {
    // Resuming calls this also for files that are shared already; a second gathering would lose
    // track of the first and its peers.
    if (this.#gathering) return
    // A handshake has room for 20 bytes, so the 32 of the SHA-256 are cut to their first 20, as is
    // usual for v2 torrents.
    this.#gathering = new Gathering(this.#sharing.network, {
      infoHashes: [Buffer.from(this.btmh, 'hex').subarray(0, 20)],
      trackers: [],
      looksForPeers: false,
      figures: () => ({ uploaded: this.#uploadedBytes, downloaded: 0, left: 0 }),
      handshake: { metadata_size: this.#info.length },
    })
    this.#gathering.on('peer', (peer) => this.#serve(peer))
  }

  pause(): void {
    // Without a gathering the file counts as not open and has no peers. The uploaded bytes are
    // kept over a pause.
    this.#gathering?.leave()
    this.#gathering = undefined
  }

  reannounce(): void {
    this.#gathering?.reannounce()
  }

  /**
   * Final, unlike a pause: nothing opens the handle again. Peers are left first, so that no new
   * ones come to a closed file.
   */
  async close(): Promise<void> {
    this.pause()
    await this.#file.close()
  }

  record(): SharedFileRecord {
    const { bytes, pieceLength, piecesRoot } = this.hashes
    const peers = [...this.peers]
    const name = basename(this.path)
    return {
      id: this.btmh,
      displayName: name,
      filePath: this.path,
      edition: 'v2',
      totalBytes: bytes,
      verifiedBytes: bytes,
      pieceLength,
      pieceCount: this.#pieceCount,
      bitfieldHex: this.#bitfield().toString('hex'),
      headerGate: this.#headerGate,
      state: this.isOpen ? 'seeding' : 'paused',
      uploadBytesPerSec: Math.round(peers.reduce((sum, { wire }) => sum + wire.uploadSpeed(), 0)),
      uploadedBytes: this.#uploadedBytes,
      piecesRoot: piecesRoot.toString('hex'),
      btmh: this.btmh,
      magnet: `magnet:?xt=urn:btmh:1220${this.btmh}&dn=${encodeURIComponent(name)}`,
      leechers: peers.length,
      connectedPeers: peers.length,
      lanPeers: peers.filter(({ isLan }) => isLan).length,
      error: '',
    }
  }

  peerRecords(): PeerRecord[] {
    return [...this.peers].map((peer) => peerRecord(peer, 'v2', this.btmh))
  }

  get #pieceCount(): number {
    return Math.ceil(this.hashes.bytes / this.hashes.pieceLength)
  }

  /** All pieces, most significant bit first. */
  #bitfield(): Buffer {
    const bits = Buffer.alloc(Math.ceil(this.#pieceCount / 8), 0xff)
    // 100,000 bytes in pieces of 16,384 make 7 pieces: one byte with 1 spare bit, so 0xff becomes
    // 0xfe. Spare bits have to be zero, or a peer may take the bitfield for a broken one.
    const spare = bits.length * 8 - this.#pieceCount
    if (spare > 0) bits[bits.length - 1] = (0xff << spare) & 0xff
    return bits
  }

  #serve(peer: Peer) {
    const { wire } = peer
    if (wire.hasFast) wire.haveAll()
    else wire.bitfield(this.#bitfield())
    // Two that have everything have nothing for each other.
    wire.on('have-all', () => peer.close())
    offerInfo(peer, this.#info)
    offerHashes(peer, (request) => this.#answers.answer(request))
    this.#sharing.slots.add(peer)
    wire.on('request', (piece, offset, length, respond) => {
      if (wire.peerRequests.length > MOST_REQUESTS) return peer.close()
      // The signal ends the wait for the upload pace when the peer goes, and a block that is ready
      // too late is dropped.
      this.#read(piece, offset, length, peer.closed).then(
        (bytes) => {
          if (!peer.closed.aborted) respond(null, bytes)
        },
        (error) => respond(error),
      )
    })
    // Counts what went out on the wire, not what was read, both for this file and for the seeder's
    // total.
    wire.on('upload', (bytes) => {
      this.#uploadedBytes += bytes
      this.#sharing.onUpload(bytes)
    })
  }

  async #read(piece: number, offset: number, length: number, closed: AbortSignal): Promise<Buffer> {
    const { bytes, pieceLength } = this.hashes
    const start = piece * pieceLength + offset
    // Only the start has to lie within the file. With 100,000 bytes, piece 6 starts at 98,304, and
    // a request for its full 16,384 bytes passes though just 1,696 are there.
    const isInside = piece >= 0 && offset >= 0 && length > 0 && start < bytes && offset + length <= pieceLength
    if (!isInside || length > MOST_REQUEST_BYTES) throw new Error('There is no such block.')
    // Spent after the check, so that a refused request uses up nothing, and before the buffer is
    // made, so that waiting requests hold no memory for it.
    await this.#sharing.uploads.spend(length, closed)
    // Some programs take the last piece for a full one, whose end is zeros.
    const block = Buffer.alloc(length)
    const there = block.subarray(0, Math.min(length, bytes - start))
    const isWhole = (await readFully(this.#file, there, start)) === there.length
    // Looked at after the read, so that a change made in the meantime counts too. One failure ends
    // sharing for all peers, not just for this request.
    if (isWhole && (await this.#isUnchanged())) return block
    this.#sharing.onChange()
    throw new Error('The file has changed.')
  }

  /** Looks at the path, not at the open file: many programs put another file in its place. */
  async #isUnchanged(): Promise<boolean> {
    // A path that can't be looked at gives null, which counts as changed.
    const found = await stat(this.path).catch(() => null)
    return found?.size === this.hashes.bytes && found.mtimeMs === this.hashes.modifiedMs
  }
}
