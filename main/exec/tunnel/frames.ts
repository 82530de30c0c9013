import { createCipheriv, createDecipheriv } from 'node:crypto'

/** One message between this computer and the host, which the relay sees only as noise. */
export interface TunnelFrame {
  /** Of a request; 0 for what concerns the tunnel itself. */
  readonly streamId: number
  readonly type: number
  /** Nothing follows from this side in that stream. */
  readonly isLast?: boolean
  readonly payload: Uint8Array
}

export const frameTypes = {
  requestHead: 1,
  requestBody: 2,
  responseHead: 3,
  responseBody: 4,
  streamCancel: 5,
  ping: 6,
  pong: 7,
  telemetry: 8,
  p2pOffer: 9,
  p2pAnswer: 10,
  p2pFallback: 11,
  rekey: 12,
  rekeyAck: 13,
} as const

export type TunnelPath = 'relay' | 'direct'

/** Both use the same keys, so their numbers have to make different nonces. */
const pathNumbers = { relay: 0, direct: 1 } as const
const pathBytes = { relay: 0x20, direct: 0x21 } as const
const cipher = 'chacha20-poly1305'
const headerBytes = 9
const tagBytes = 16
const frameHeadBytes = 10
const shortest = headerBytes + frameHeadBytes + tagBytes

/** `number` is never used twice with the same key on the same path. */
export function encryptTunnelFrame(key: Buffer, path: TunnelPath, number: bigint, frame: TunnelFrame): Buffer {
  const head = Buffer.alloc(frameHeadBytes)
  head.writeUInt32BE(frame.streamId)
  head[4] = frame.type
  head[5] = frame.isLast ? 1 : 0
  head.writeUInt32BE(frame.payload.length, 6)
  const header = Buffer.alloc(headerBytes)
  header[0] = pathBytes[path]
  header.writeBigUInt64BE(number, 1)
  const sealing = createCipheriv(cipher, key, nonceOf(path, header), { authTagLength: tagBytes })
  sealing.setAAD(header, { plaintextLength: head.length + frame.payload.length })
  return Buffer.concat([
    header,
    sealing.update(head),
    sealing.update(frame.payload),
    sealing.final(),
    sealing.getAuthTag(),
  ])
}

/** The number of a frame that came on this path; nothing when it can be none. */
export function frameNumber(wire: Buffer, path: TunnelPath): bigint | undefined {
  return wire.length >= shortest && wire[0] === pathBytes[path] ? wire.readBigUInt64BE(1) : undefined
}

/** The bytes in a frame; nothing when it wasn't sealed with this key. */
export function decryptTunnelFrame(key: Buffer, path: TunnelPath, wire: Buffer): Buffer | undefined {
  const header = wire.subarray(0, headerBytes)
  const sealed = wire.subarray(headerBytes, -tagBytes)
  const opening = createDecipheriv(cipher, key, nonceOf(path, header), { authTagLength: tagBytes })
  opening.setAAD(header, { plaintextLength: sealed.length })
  opening.setAuthTag(wire.subarray(-tagBytes))
  const opened = opening.update(sealed)
  try {
    opening.final()
    return opened
  } catch {
    return undefined
  }
}

/** Nothing when the length doesn't fit. */
export function readFrame(opened: Buffer): TunnelFrame | undefined {
  const payload = opened.subarray(frameHeadBytes)
  if (opened.readUInt32BE(6) !== payload.length) return undefined
  return { streamId: opened.readUInt32BE(0), type: opened[4]!, isLast: (opened[5]! & 1) === 1, payload }
}

function nonceOf(path: TunnelPath, header: Buffer): Buffer {
  return Buffer.concat([Buffer.of(0, 0, 0, pathNumbers[path]), header.subarray(1)])
}
