import { HASH_BYTES, pieceHeight } from '../merkle.ts'
import { isPieceLayer, type TorrentFile } from '../torrent.ts'
import type { Peer } from './peer.ts'

/** Messages of the protocol's second version, by which peers hand out parts of a file's hash tree. */
const [REQUEST, HASHES, REJECT] = [21, 22, 23]
const MOST_HASHES = 512
/** Nobody needs so many answers at once. */
const MOST_REQUESTS = 500
/** What a torrent claims is believed only later. */
const MOST_PIECES = 2 ** 21

export interface HashRequest {
  readonly root: Buffer
  /** Levels above the blocks. */
  readonly level: number
  readonly index: number
  readonly count: number
  /** How many levels further up the way to the root is asked for, too. */
  readonly proofLevels: number
}

/** Asks for the hashes of all pieces of a file, and makes sure that they are right. */
export async function askForPieceHashes(peer: Peer, file: TorrentFile, pieceLength: number, signal: AbortSignal) {
  const root = file.piecesRoot!
  const pieces = Math.ceil(file.bytes / pieceLength)
  if (pieces > MOST_PIECES) throw new Error('The torrent has too many pieces.')
  const count = Math.min(MOST_HASHES, 2 ** Math.ceil(Math.log2(pieces)))
  const parts: Buffer[] = []
  for (let index = 0; index < pieces; index += count) {
    const request = writeRequest({ root, level: pieceHeight(pieceLength), index, count, proofLevels: 0 })
    const answer = peer.hear('unknownmessage', (message) => (isAnswer(message, request) ? message : undefined), signal)
    peer.wire._message(REQUEST, [], request)
    const message = await answer
    if (message[0] === REJECT) throw new Error('The peer keeps the hashes to itself.')
    parts.push(Buffer.from(message.subarray(1 + request.length)))
  }
  const layer = Buffer.concat(parts).subarray(0, pieces * HASH_BYTES)
  if (!isPieceLayer(layer, root, file.bytes, pieceLength)) throw new Error('The peer has sent wrong hashes.')
  return layer
}

const isAnswer = (message: Uint8Array, request: Buffer) =>
  (message[0] === HASHES || message[0] === REJECT) && request.equals(message.subarray(1, 1 + request.length))

/**
 * Answers such requests. `hashesFor` gives nothing when they can't be had. For one it may have to read megabytes, so each
 * peer gets its answers one after the other.
 */
export function offerHashes(peer: Peer, hashesFor: (request: HashRequest) => Promise<Buffer | undefined>): void {
  let waiting = 0
  let answered = Promise.resolve()
  const answer = async (request: Buffer) => {
    if (peer.closed.aborted) return
    const hashes = await hashesFor(readRequest(request)).catch(() => undefined)
    if (hashes) peer.wire._message(HASHES, [], Buffer.concat([request, hashes]))
    else peer.wire._message(REJECT, [], request)
    waiting--
  }
  peer.wire.on('unknownmessage', (message) => {
    if (message[0] !== REQUEST || message.length !== 1 + REQUEST_BYTES) return
    if (++waiting > MOST_REQUESTS) return peer.close()
    const request = Buffer.from(message.subarray(1))
    answered = answered.then(() => answer(request))
  })
}

const REQUEST_BYTES = HASH_BYTES + 16

function writeRequest({ root, level, index, count, proofLevels }: HashRequest): Buffer {
  const request = Buffer.alloc(REQUEST_BYTES, root)
  for (const [at, value] of [level, index, count, proofLevels].entries())
    request.writeInt32BE(value, HASH_BYTES + 4 * at)
  return request
}

function readRequest(request: Buffer): HashRequest {
  const number = (at: number) => request.readInt32BE(HASH_BYTES + 4 * at)
  return {
    root: request.subarray(0, HASH_BYTES),
    level: number(0),
    index: number(1),
    count: number(2),
    proofLevels: number(3),
  }
}
