import { createSocket, type Socket } from 'node:dgram'
import { EventEmitter } from 'node:events'
import DHT from 'bittorrent-dht'
import LSD from 'bittorrent-lsd'
import { decodeDictionary } from '../bencode.ts'
import type { DiscoveryRecord } from '../records.ts'

export interface DiscoveryOptions {
  readonly port: number
  readonly host?: string
  readonly peerId: string
  readonly dht: boolean
  readonly lsd: boolean
  readonly dhtNodes?: readonly string[]
}

/** The port of all who look for each other in a local network. */
const LSD_PORT = 6771

/** Finds peers without a tracker: in the local network, and in the table that all peers of the world keep together. */
export class Discovery extends EventEmitter<{ peer: [address: string, infoHash: string, isLocal: boolean] }> {
  readonly #figures = { lsdAnnounces: 0, lsdPeerHits: 0, dhtPeerHits: 0 }
  readonly #options: DiscoveryOptions
  readonly #dht: DHT | undefined
  #dhtError = ''
  readonly #local = new Map<string, LSD>()

  constructor(options: DiscoveryOptions) {
    super()
    this.#options = options
    if (options.dht) this.#dht = this.#openDht()
  }

  record(): DiscoveryRecord {
    const dhtNodes = this.#dht?.nodes.toArray().length ?? 0
    return {
      lsdEnabled: this.#options.lsd,
      lsdPort: this.#options.lsd ? LSD_PORT : 0,
      dhtEnabled: this.#dht !== undefined,
      dhtStatus: this.#dht ? this.#dhtError || (dhtNodes > 0 ? 'ready' : 'bootstrapping') : 'disabled',
      dhtNodes,
      ...this.#figures,
      stobaEnabled: false,
      stobaStatus: 'disabled',
    }
  }

  /** Asks for others, tells them of this computer, or both. */
  find(infoHash: Buffer, asks: boolean, tells: boolean): void {
    if (this.#options.lsd && tells) this.#findLocally(infoHash.toString('hex'))
    if (asks) this.#dht?.lookup(infoHash)
    if (tells) this.#dht?.announce(infoHash, this.#options.port)
  }

  forget(infoHash: Buffer): void {
    const key = infoHash.toString('hex')
    this.#local.get(key)?.destroy()
    this.#local.delete(key)
  }

  close(): void {
    for (const local of this.#local.values()) local.destroy()
    this.#local.clear()
    this.#dht?.destroy()
  }

  #openDht(): DHT {
    const { dhtNodes, port, host } = this.#options
    const socket = createSocket('udp4')
    const dht = new DHT({ socket, ...(dhtNodes && { bootstrap: dhtNodes }) })
    hearCarefully(socket)
    dht.on('peer', (peer, infoHash) => {
      this.#figures.dhtPeerHits++
      this.emit('peer', `${peer.host}:${peer.port}`, infoHash.toString('hex'), false)
    })
    dht.on('error', (error) => {
      this.#dhtError = error.message
    })
    dht.on('warning', () => undefined)
    dht.listen(port, host)
    return dht
  }

  #findLocally(infoHash: string) {
    const known = this.#local.get(infoHash)
    if (known) {
      known._announce()
    } else {
      const { peerId, port } = this.#options
      const local = new LocalDiscovery({ peerId, infoHash, port })
      local.on('peer', (address, found) => {
        if (found.toLowerCase() !== infoHash) return
        this.#figures.lsdPeerHits++
        this.emit('peer', address, infoHash, true)
      })
      // There may be no network, or one that lets nobody talk to all.
      local.on('error', () => this.forget(Buffer.from(infoHash, 'hex')))
      local.on('warning', () => undefined)
      this.#local.set(infoHash, local)
      local.start()
    }
    this.#figures.lsdAnnounces++
  }
}

/** The package fails over calls that aren't whole, and anybody in the local network can send one. */
class LocalDiscovery extends LSD {
  override _parseAnnounce(announce: string): object | null {
    try {
      return super._parseAnnounce(announce)
    } catch {
      return null
    }
  }
}

/** The package fails over messages that aren't what they should be, or reads them for ever. Anybody can send one. */
function hearCarefully(socket: Socket) {
  const [hear] = socket.listeners('message')
  socket.removeAllListeners('message')
  socket.on('message', (message, sender) => {
    try {
      decodeDictionary(message)
      hear?.(message, sender)
    } catch {
      // Whoever sent it gets no answer.
    }
  })
}
