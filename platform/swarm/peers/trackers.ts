/*
 * Announces a torrent to a tracker and brings its answer into one form, whichever protocol the
 * address asks for. Over HTTP that is a single request with a bencoded answer. Over UDP it takes
 * two exchanges on one socket, because the announcement has to carry the connection number from
 * the first answer. Both ways share the reader for compact peer lists and fail with an error when
 * the tracker refuses or stays silent.
 */
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { isIPv6 } from 'node:net'
import { bytesOf, countOf, decodeDictionary, isDictionary, listOf, textOf } from '../bencode.ts'

export interface Announcement {
  readonly infoHash: Buffer
  readonly peerId: Buffer
  readonly port: number
  readonly uploaded: number
  readonly downloaded: number
  readonly left: number
  readonly event?: 'started'
}

export interface TrackerAnswer {
  /** As `host:port`. */
  readonly peers: readonly string[]
  readonly seeders: number
  readonly leechers: number
  readonly completed: number
  readonly intervalSec: number
}

const ANSWER_MS = 15_000
const WANTED_PEERS = 50
const MOST_ANSWER_BYTES = 1_048_576

/** Tells a tracker that this computer is here, and gets the others. */
export function announce(url: string, announcement: Announcement): Promise<TrackerAnswer> {
  return /^udp:/i.test(url) ? announceByUdp(new URL(url), announcement) : announceByHttp(url, announcement)
}

async function announceByHttp(url: string, announcement: Announcement): Promise<TrackerAnswer> {
  // What remains in `figures` goes into the query under its own name, so a new field of
  // `Announcement` would be sent to HTTP trackers as well.
  const { infoHash, peerId, event, ...figures } = announcement
  const query = [
    `info_hash=${percent(infoHash)}&peer_id=${percent(peerId)}&compact=1&numwant=${WANTED_PEERS}`,
    ...Object.entries(figures).map(([name, value]) => `${name}=${value}`),
    ...(event ? [`event=${event}`] : []),
  ].join('&')
  const address = url + (url.includes('?') ? '&' : '?') + query
  const response = await fetch(address, { signal: AbortSignal.timeout(ANSWER_MS) })
  const bytes = await readAnswer(response)
  if (!response.ok) throw new Error(`The tracker answers with HTTP ${response.status}.`)
  const answer = decodeDictionary(bytes)
  const refusal = textOf(answer['failure reason'])
  if (refusal) throw new Error(refusal)
  // `peers` comes either as packed bytes or as a list of dictionaries. Both are tried, and the
  // form that is absent adds nothing.
  const compact = bytesOf(answer.peers)
  const listed = listOf(answer.peers).flatMap((peer) =>
    isDictionary(peer) ? [address4or6(textOf(peer.ip), countOf(peer.port))] : [],
  )
  return {
    peers: [...listed, ...(compact ? readPeers(compact, 4) : []), ...readPeers(bytesOf(answer.peers6), 16)],
    seeders: countOf(answer.complete),
    leechers: countOf(answer.incomplete),
    completed: countOf(answer.downloaded),
    intervalSec: countOf(answer.interval),
  }
}

async function readAnswer({ body }: Response): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let bytes = 0
  for await (const chunk of body ?? []) {
    // Counted while it arrives, so an endless answer ends soon after the limit instead of filling
    // the memory.
    bytes += chunk.length
    if (bytes > MOST_ANSWER_BYTES) throw new Error('The tracker sends too much.')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/**
 * Escapes each byte, so 0x41 0x0a becomes `%41%0a`. The usual encoders take text as UTF-8 and
 * would change the bytes of a hash.
 */
const percent = (bytes: Buffer) => bytes.toString('hex').replace(/../g, '%$&')
const address4or6 = (host: string, port: number) => (isIPv6(host) ? `[${host}]:${port}` : `${host}:${port}`)

function readPeers(bytes: Buffer | undefined, hostBytes: 4 | 16): string[] {
  const peers: string[] = []
  const size = hostBytes + 2
  // An entry is the address and two bytes of port. From 13 bytes with IPv4 come two peers, and the
  // odd byte at the end is ignored.
  for (let at = 0; bytes && at + size <= bytes.length; at += size) {
    const host = bytes.subarray(at, at + hostBytes)
    const port = bytes.readUInt16BE(at + hostBytes)
    // Nobody can be reached at port 0.
    if (port === 0) continue
    peers.push(
      hostBytes === 4 ? `${host.join('.')}:${port}` : `[${host.toString('hex').match(/.{4}/g)!.join(':')}]:${port}`,
    )
  }
  return peers
}

const PROTOCOL_ID = 0x41727101980n
const [CONNECT, ANNOUNCE, FAILURE] = [0, 1, 3]
const STARTED = 2

async function announceByUdp(url: URL, announcement: Announcement): Promise<TrackerAnswer> {
  // `URL` keeps the brackets around an IPv6 address, but the socket wants it without them.
  const host = url.hostname.replace(/^\[|\]$/g, '')
  const socket = createSocket(isIPv6(host) ? 'udp6' : 'udp4')
  // One deadline for connecting and both exchanges together, not for each step.
  const signal = AbortSignal.timeout(ANSWER_MS)
  // Whoever waits for an answer hears of it; this one is for all that comes later.
  socket.on('error', () => undefined)
  // Sends a request and resolves to the answer that belongs to it. Both kinds of request have
  // their transaction number at byte 12, so it is filled in here; `least` is the shortest answer
  // the caller can read.
  const ask = async (request: Buffer, least: number) => {
    const transaction = Math.floor(Math.random() * 2 ** 32)
    request.writeUInt32BE(transaction, 12)
    const answers = new Promise<Buffer>((resolve, reject) => {
      const read = (answer: Buffer) => {
        // A datagram that is too short or belongs to another request is passed over, and the
        // waiting goes on.
        if (answer.length < 8 || answer.readUInt32BE(4) !== transaction) return
        socket.off('message', read)
        if (answer.readUInt32BE(0) === FAILURE) reject(new Error(answer.toString('utf8', 8)))
        else if (answer.length < least) reject(new Error('The tracker sends too little.'))
        else resolve(answer)
      }
      socket.on('message', read)
      socket.once('error', reject)
      signal.addEventListener('abort', () => reject(new Error("The tracker doesn't answer.")), { once: true })
    })
    // The listeners are in place by now, because a promise runs its function at once.
    socket.send(request)
    return answers
  }
  try {
    socket.connect(Number(url.port), host)
    await once(socket, 'connect', { signal })
    const hello = Buffer.alloc(16)
    hello.writeBigUInt64BE(PROTOCOL_ID)
    hello.writeUInt32BE(CONNECT, 8)
    const connection = await ask(hello, 16)
    // Bytes 8 to 15 of the first answer are the connection number, which the announcement begins
    // with.
    const answer = await ask(announceMessage(connection.subarray(8, 16), announcement), 20)
    // This protocol doesn't tell how many have completed the download, hence the zero. Peers
    // follow from byte 20, in the address family of the socket.
    return {
      intervalSec: answer.readUInt32BE(8),
      leechers: answer.readUInt32BE(12),
      seeders: answer.readUInt32BE(16),
      completed: 0,
      peers: readPeers(answer.subarray(20), isIPv6(host) ? 16 : 4),
    }
  } finally {
    socket.close()
  }
}

function announceMessage(connection: Buffer, announcement: Announcement): Buffer {
  const { infoHash, peerId, port, uploaded, downloaded, left, event } = announcement
  // `alloc` fills with zeros, and the fields not written here stay that way. Bytes 12 to 15 are
  // left to `ask`.
  const message = Buffer.alloc(98)
  connection.copy(message)
  message.writeUInt32BE(ANNOUNCE, 8)
  infoHash.copy(message, 16)
  peerId.copy(message, 36)
  // The protocol fixes this order: downloaded at 56, left at 64, uploaded at 72.
  for (const [index, bytes] of [downloaded, left, uploaded].entries()) {
    message.writeBigUInt64BE(BigInt(bytes), 56 + 8 * index)
  }
  message.writeUInt32BE(event ? STARTED : 0, 80)
  message.writeInt32BE(WANTED_PEERS, 92)
  message.writeUInt16BE(port, 96)
  return message
}
