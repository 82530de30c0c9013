/** A packet of the micro transport protocol (BEP 29). */
export interface UtpPacket {
  readonly type: number
  readonly connectionId: number
  /** In microseconds, of the sender's own clock. */
  readonly sentAt: number
  readonly delay: number
  readonly number: number
  /** The last one that the sender has received in order. */
  readonly acknowledged: number
  readonly payload: Buffer
}

export const utpTypes = { data: 0, fin: 1, state: 2, reset: 3, syn: 4 } as const

const version = 1
const headerBytes = 20
const receiveWindow = 262_144
const mostExtensions = 4

export function encodeUtpPacket(packet: Omit<UtpPacket, 'payload'> & { readonly payload?: Buffer }): Buffer {
  const header = Buffer.alloc(headerBytes)
  header[0] = (packet.type << 4) | version
  header.writeUInt16BE(packet.connectionId, 2)
  header.writeUInt32BE(packet.sentAt, 4)
  header.writeUInt32BE(packet.delay, 8)
  header.writeUInt32BE(receiveWindow, 12)
  header.writeUInt16BE(packet.number, 16)
  header.writeUInt16BE(packet.acknowledged, 18)
  return packet.payload ? Buffer.concat([header, packet.payload]) : header
}

export function parseUtpPacket(bytes: Buffer): UtpPacket | undefined {
  const [first = 0] = bytes
  const type = first >> 4
  if (bytes.length < headerBytes || (first & 0xf) !== version || type > utpTypes.syn) return undefined
  const payload = skipExtensions(bytes)
  if (!payload) return undefined
  return {
    type,
    connectionId: bytes.readUInt16BE(2),
    sentAt: bytes.readUInt32BE(4),
    delay: bytes.readUInt32BE(8),
    number: bytes.readUInt16BE(16),
    acknowledged: bytes.readUInt16BE(18),
    payload,
  }
}

/** Each names the type of the next one and its own length. */
function skipExtensions(bytes: Buffer): Buffer | undefined {
  let next = bytes[1]
  let start = headerBytes
  for (let count = 0; next; count++) {
    const length = bytes[start + 1] ?? 0
    const end = start + 2 + length
    if (count === mostExtensions || length < 4 || length % 4 !== 0 || end > bytes.length) return undefined
    next = bytes[start]
    start = end
  }
  return bytes.subarray(start)
}
