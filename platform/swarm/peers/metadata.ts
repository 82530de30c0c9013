/*
 * Passes the `info` of a torrent between peers in extension messages, in both directions. One side
 * answers each request with a part or a refusal. The other takes the size from what the peer told
 * of itself, asks for one part after another and gathers them in one buffer. That buffer is
 * returned only if it matches one of the known hashes.
 */
import { hash } from 'node:crypto'
import bencode from 'bencode'
import { countOf, decodeDictionary } from '../bencode.ts'
import { sha256 } from '../merkle.ts'
import type { Peer } from './peer.ts'

/** What a torrent is made of travels in parts of this size. */
const PART_BYTES = 16_384
/**
 * The size is only the peer's claim, so this limits the memory set aside before anything could be
 * checked.
 */
const MOST_BYTES = 32 * 1_048_576
const [REQUEST, DATA, REJECT] = [0, 1, 2]
const EXTENSION = 'ut_metadata'

/** Gives this peer the `info` of the torrent whenever it asks. */
export function offerInfo({ wire }: Peer, info: Buffer): void {
  wire.on('extended', (name, payload) => {
    if (name !== EXTENSION || !(payload instanceof Uint8Array)) return
    const message = readMessage(payload)
    if (message?.type !== REQUEST || !wire.peerExtendedMapping[EXTENSION]) return
    // `subarray` stops at the end: of 40,000 bytes, part 2 holds 7,232 and part 3 is empty, which
    // becomes a refusal.
    const part = info.subarray(message.part * PART_BYTES, (message.part + 1) * PART_BYTES)
    const head = { msg_type: part.length > 0 ? DATA : REJECT, piece: message.part, total_size: info.length }
    wire.extended(EXTENSION, Buffer.concat([bencode.encode(head), part]))
  })
}

/** Asks this peer for the `info` of a torrent of which only the hash is known. */
export async function askForInfo(peer: Peer, hashes: { btih: string; btmh: string }, signal: AbortSignal) {
  const { wire } = peer
  const size = await infoSize(peer, signal)
  const info = Buffer.alloc(size)
  for (let part = 0; part * PART_BYTES < size; part++) {
    const isAnswer = (name: string | number, payload: unknown) => {
      const message = name === EXTENSION && payload instanceof Uint8Array ? readMessage(payload) : undefined
      // The peer may ask for the same part in the meantime, and its request isn't an answer.
      return message?.part === part && message.type !== REQUEST ? message : undefined
    }
    const answer = peer.hear('extended', isAnswer, signal)
    wire.extended(EXTENSION, bencode.encode({ msg_type: REQUEST, piece: part }))
    const { type, rest } = await answer
    if (type !== DATA) throw new Error('The peer keeps the torrent to itself.')
    // Bytes beyond the size are cut off, since `set` would throw; a part that is too short leaves
    // zeros, and the hash no longer fits.
    info.set(rest.subarray(0, size - part * PART_BYTES), part * PART_BYTES)
  }
  const isRight = sha256(info).toString('hex') === hashes.btmh || hash('sha1', info) === hashes.btih
  if (!isRight) throw new Error('The peer has sent another torrent.')
  return info
}

async function infoSize(peer: Peer, signal: AbortSignal): Promise<number> {
  // The listener in the constructor of `Peer` was added earlier, so `about` is already set when
  // this one looks.
  const about = peer.about ?? (await peer.hear('extended', () => peer.about, signal))
  const size = countOf(about.metadata_size)
  if (size === 0 || size > MOST_BYTES) throw new Error("The peer doesn't have the torrent.")
  return size
}

function readMessage(payload: Uint8Array) {
  try {
    const head = decodeDictionary(payload)
    const rest = payload.subarray(bencode.decode.position)
    return { type: Number(head.msg_type), part: countOf(head.piece), rest }
  } catch {
    return undefined
  }
}
