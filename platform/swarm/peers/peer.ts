import type { Socket } from 'node:net'
import type { Bencoded } from 'bencode'
import Wire, { type WireEvents } from 'bittorrent-protocol'
import { bytesOf } from '../bencode.ts'

/** One connected computer that has the same torrent, or parts of it. */
export class Peer {
  readonly wire: Wire
  readonly endpoint: string
  readonly isLan: boolean
  /** What it tells of itself at first, once that has come. */
  about: { readonly [key: string]: Bencoded } | undefined
  readonly #socket: Socket
  readonly #closed = new AbortController()

  constructor(socket: Socket, wire: Wire) {
    this.wire = wire
    this.#socket = socket
    const host = socket.remoteAddress?.replace(/^::ffff:/, '') ?? ''
    this.endpoint = host.includes(':') ? `[${host}]:${socket.remotePort}` : `${host}:${socket.remotePort}`
    this.isLan = isLanAddress(host)
    wire.on('extended', (name, about) => {
      if (name === 'handshake' && !(about instanceof Uint8Array)) this.about = about
    })
    socket.once('close', () => this.#closed.abort(new Error('The peer has gone.')))
  }

  /** The name of its program. */
  get client(): string {
    return bytesOf(this.about?.v)?.toString().slice(0, MOST_NAME) ?? ''
  }

  /** Aborted when the connection has ended. */
  get closed(): AbortSignal {
    return this.#closed.signal
  }

  close(): void {
    this.#socket.destroy()
  }

  /** Resolves to what `find` sees in the first event that holds what it looks for. */
  hear<Name extends keyof WireEvents, Found>(
    event: Name,
    find: (...args: WireEvents[Name]) => Found | undefined,
    signal: AbortSignal,
  ): Promise<Found> {
    const end = AbortSignal.any([signal, this.closed, AbortSignal.timeout(ANSWER_MS)])
    return new Promise((resolve, reject) => {
      const stop = () => {
        this.wire.off(event, read)
        end.removeEventListener('abort', fail)
      }
      const fail = () => {
        stop()
        reject(end.reason)
      }
      const read = (...args: WireEvents[Name]) => {
        const found = find(...args)
        if (found === undefined) return
        stop()
        resolve(found)
      }
      this.wire.on(event, read)
      end.addEventListener('abort', fail, { once: true })
      if (end.aborted) fail()
    })
  }
}

const MOST_NAME = 64
const ANSWER_MS = 30_000

/** No message is longer than a list of pieces for the largest torrents. */
const MOST_MESSAGE_BYTES = 2_097_152
/** Four times what the most eager programs ask for at once. Who asks on and on without reading would fill the memory. */
const MOST_UNREAD_BYTES = 33_554_432
const SILENCE_MS = 120_000

/** Speaks the protocol over the socket. */
export function openWire(socket: Socket): Wire {
  const wire = new CarefulWire()
  // Each request that waits listens.
  wire.setMaxListeners(0)
  const end = () => socket.destroy()
  socket.on('error', end)
  wire.on('error', end)
  wire.on('close', end)
  socket.setTimeout(SILENCE_MS, end)
  // What a message says of its own length is believed, and kept in memory until all has come.
  socket.on('data', () => {
    if (wire._bufferSize > MOST_MESSAGE_BYTES || wire._readableState.buffered > MOST_UNREAD_BYTES) end()
  })
  socket.pipe(wire).pipe(socket)
  wire.setKeepAlive(true)
  socket.once('close', () => {
    wire.setKeepAlive(false)
    wire.destroy()
  })
  return wire
}

/** The package fails over messages that aren't what they should be. Then this one peer has to go, not the helper. */
class CarefulWire extends Wire {
  override _write(data: Uint8Array, done: (error: Error | null) => void): void {
    try {
      super._write(data, done)
    } catch (error) {
      done(error as Error)
    }
  }
}

/** Addresses that only computers of the same household or office have. */
export const isLanAddress = (host: string): boolean =>
  /^(127|10|192\.168|169\.254|172\.(1[6-9]|2\d|3[01]))\.|^::1$|^f[cd]|^fe80/i.test(host)
