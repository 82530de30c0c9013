import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net'
import type Wire from 'bittorrent-protocol'
import { Discovery } from './discovery.ts'
import type { Gathering } from './gathering.ts'
import { openWire, Peer } from './peer.ts'

export interface NetworkOptions {
  /** 0 takes any. */
  readonly port: number
  /** Address to be reached at; all of this computer's when absent. */
  readonly host?: string
  readonly dht: boolean
  readonly lsd: boolean
  readonly trackers: boolean
  /** Where to ask first in the distributed table, as `host:port`. */
  readonly dhtNodes?: readonly string[]
}

const CLIENT = 'vantrel-swarm 0.1'
const GREETING_MS = 15_000
/** All peers of all torrents together. */
const MOST_CONNECTIONS = 200

/** This computer among the others: one port for all torrents. */
export class Network {
  readonly options: NetworkOptions
  /** Programs tell each other by these eight letters who they are. */
  readonly peerId = Buffer.concat([Buffer.from('-VS0100-'), randomBytes(12)])
  readonly discovery: Discovery
  readonly #server: Server
  readonly #gatherings = new Map<string, Gathering>()
  readonly #sockets = new Set<Socket>()

  static async open(options: NetworkOptions): Promise<Network> {
    const server = createServer()
    const listen = async (port: number) => {
      server.listen(port, options.host)
      await once(server, 'listening')
    }
    try {
      await listen(options.port)
    } catch (error) {
      // Another program shares files, too, or a helper from before hasn't ended yet.
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
      await listen(0)
    }
    return new Network(options, server)
  }

  private constructor(options: NetworkOptions, server: Server) {
    this.options = options
    this.#server = server
    server.maxConnections = MOST_CONNECTIONS
    // Somebody couldn't be let in, perhaps because too many files are open.
    server.on('error', () => undefined)
    server.on('connection', (socket) => this.#greet(socket))
    this.discovery = new Discovery({ ...options, port: this.port, peerId: this.peerId.toString('hex') })
    this.discovery.on('peer', (address, infoHash, isLocal) => {
      const gathering = this.#gatherings.get(infoHash)
      // Somebody in the local network calls only every few minutes, and would wait that long for an answer.
      if (isLocal || gathering?.options.looksForPeers) gathering?.add(address)
    })
  }

  get port(): number {
    return (this.#server.address() as AddressInfo).port
  }

  join(gathering: Gathering): void {
    for (const infoHash of gathering.options.infoHashes) this.#gatherings.set(infoHash.toString('hex'), gathering)
  }

  leave(gathering: Gathering): void {
    for (const infoHash of gathering.options.infoHashes) {
      const key = infoHash.toString('hex')
      if (this.#gatherings.get(key) !== gathering) continue
      this.#gatherings.delete(key)
      this.discovery.forget(infoHash)
    }
  }

  /** Looks for others, and lets them know of this computer when that is due. */
  find({ options }: Gathering, isDue: boolean): void {
    if (options.isPrivate) return
    for (const infoHash of options.infoHashes) this.discovery.find(infoHash, options.looksForPeers, isDue)
  }

  /** Resolves when the connection has ended, and tells whether there was somebody who has this torrent. */
  async connect(address: string, infoHash: Buffer, gathering: Gathering): Promise<boolean> {
    const [, host = '', port = ''] = /^(.+):(\d+)$/.exec(address) ?? []
    if (this.#sockets.size >= MOST_CONNECTIONS || !(Number(port) > 0 && Number(port) < 65_536)) return false
    const socket = connect(Number(port), host.replace(/^\[|\]$/g, ''))
    let hasMet = false
    const wire = this.#open(socket, (answered) => {
      hasMet = answered === infoHash.toString('hex')
      if (hasMet) gathering.meet(new Peer(socket, wire))
      else socket.destroy()
    })
    socket.once('connect', () => this.#introduce(wire, infoHash, gathering))
    await new Promise((done) => socket.once('close', done))
    return hasMet
  }

  async close(): Promise<void> {
    for (const gathering of new Set(this.#gatherings.values())) gathering.leave()
    for (const socket of this.#sockets) socket.destroy()
    this.discovery.close()
    await new Promise((done) => this.#server.close(done))
  }

  #greet(socket: Socket) {
    const wire = this.#open(socket, (infoHash) => {
      const gathering = this.#gatherings.get(infoHash)
      if (!gathering) return socket.destroy()
      this.#introduce(wire, Buffer.from(infoHash, 'hex'), gathering)
      gathering.meet(new Peer(socket, wire))
    })
  }

  /**
   * `onHandshake` gets the torrent that the other side is there for. It has to listen to the wire at once, because more
   * may have come together with the handshake.
   */
  #open(socket: Socket, onHandshake: (infoHash: string) => void): Wire {
    this.#sockets.add(socket)
    const timer = setTimeout(() => socket.destroy(), GREETING_MS)
    socket.once('close', () => {
      clearTimeout(timer)
      this.#sockets.delete(socket)
    })
    const wire = openWire(socket)
    wire.extendedMapping = { 1: 'ut_metadata' }
    wire.once('handshake', (infoHash, peerId) => {
      clearTimeout(timer)
      if (peerId === this.peerId.toString('hex')) socket.destroy()
      else onHandshake(infoHash)
    })
    return wire
  }

  #introduce(wire: Wire, infoHash: Buffer, gathering: Gathering) {
    wire.extendedHandshake = { v: CLIENT, ...gathering.options.handshake }
    wire.handshake(infoHash, this.peerId, { fast: true })
  }
}
