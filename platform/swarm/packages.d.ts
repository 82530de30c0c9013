// What the helper uses of four packages that bring no types.

declare module 'bencode' {
  // Decoded texts are typed as bytes, so whoever wants a string has to convert them. Only the keys
  // of dictionaries are strings.
  type Bencoded = number | Uint8Array | Bencoded[] | { [key: string]: Bencoded }
  // Wider than `Bencoded`, so that whatever was decoded can be encoded again as it is.
  type Encodable =
    number | string | Uint8Array | readonly Encodable[] | { readonly [key: string]: Encodable | undefined }
  const bencode: {
    encode(value: Encodable): Uint8Array
    /** `position` is where the last decoded value ended. */
    decode: { (bytes: Uint8Array): Bencoded | null; position: number; readonly data: Uint8Array; buffer(): Uint8Array }
  }
  export default bencode
  export type { Bencoded, Encodable }
}

declare module 'bittorrent-protocol' {
  import type { Duplex } from 'node:stream'
  import type { Bencoded, Encodable } from 'bencode'

  // The argument lists of the listeners, which `on`, `once` and `off` look up by the event's name.
  export interface WireEvents {
    handshake: [infoHash: string, peerId: string, extensions: object]
    /**
     * The payload is either raw bytes or a decoded dictionary, so a listener has to tell the two
     * apart before it uses it.
     */
    extended: [name: string | number, payload: Uint8Array | { [key: string]: Bencoded }]
    request: [piece: number, offset: number, length: number, respond: (error: Error | null, data?: Uint8Array) => void]
    unknownmessage: [message: Uint8Array]
    choke: []
    unchoke: []
    interested: []
    uninterested: []
    bitfield: []
    have: [piece: number]
    'have-all': []
    upload: [bytes: number]
    download: [bytes: number]
    timeout: []
    error: [error: Error]
    close: []
  }

  // biome-ignore lint/suspicious/noExplicitAny: the events of all streams, besides its own
  type AnyListener = (...args: any[]) => void

  // Bytes from the peer are written into this stream, and what is read from it goes to the peer,
  // as in `socket.pipe(wire).pipe(socket)`.
  interface Wire extends Duplex {
    /**
     * TypeScript tries overloads from the top, so the typed one has to stand before the one for
     * any event. A misspelt name falls through to the second and isn't reported.
     */
    on<Name extends keyof WireEvents>(event: Name, listener: (...args: WireEvents[Name]) => void): this
    on(event: string | symbol, listener: AnyListener): this
    once<Name extends keyof WireEvents>(event: Name, listener: (...args: WireEvents[Name]) => void): this
    once(event: string | symbol, listener: AnyListener): this
    off<Name extends keyof WireEvents>(event: Name, listener: (...args: WireEvents[Name]) => void): this
    off(event: string | symbol, listener: AnyListener): this
    readonly peerId: string | null
    readonly amChoking: boolean
    readonly amInterested: boolean
    readonly peerChoking: boolean
    readonly peerInterested: boolean
    readonly peerPieces: { get(piece: number): boolean }
    readonly peerRequests: readonly unknown[]
    readonly requests: readonly unknown[]
    readonly hasFast: boolean
    readonly uploaded: number
    readonly downloaded: number
    uploadSpeed(): number
    downloadSpeed(): number
    extendedHandshake: { [key: string]: Encodable }
    /**
     * Each side picks its own numbers for extensions: this maps ours to names, and
     * `peerExtendedMapping` maps names to the numbers the peer wants to get.
     */
    extendedMapping: { [id: number]: string }
    readonly peerExtendedMapping: { readonly [name: string]: number }
    /** Bytes of a message that hasn't come whole yet. */
    readonly _bufferSize: number
    /** How many bytes still wait until the other side reads on. */
    readonly _readableState: { readonly buffered: number }
    /**
     * Members with an underscore are internals of the package. As these types are written by hand,
     * the compiler won't notice when an update changes them.
     */
    _write(data: Uint8Array, done: (error: Error | null) => void): void
    _message(id: number, numbers: readonly number[], data: Uint8Array | null): void
    handshake(infoHash: Uint8Array, peerId: Uint8Array, extensions: { dht?: boolean; fast?: boolean }): void
    extended(name: string, payload: Uint8Array): void
    setKeepAlive(on: boolean): void
    setTimeout(ms: number, unref?: boolean): void
    choke(): void
    unchoke(): void
    interested(): void
    haveAll(): void
    haveNone(): void
    bitfield(pieces: Uint8Array): void
    /**
     * The three numbers identify a request, and `cancel` has to get the same ones.
     */
    request(piece: number, offset: number, length: number, done: (error: Error | null, data?: Uint8Array) => void): void
    cancel(piece: number, offset: number, length: number): void
  }
  // Shares its name with the interface, so the default export serves both as a type and as a class
  // to construct or extend.
  const Wire: new () => Wire
  export default Wire
}

declare module 'bittorrent-dht' {
  import type { Socket } from 'node:dgram'
  import { EventEmitter } from 'node:events'

  export default class DHT extends EventEmitter<{
    peer: [peer: { host: string; port: number }, infoHash: Buffer]
    error: [error: Error]
    warning: [error: Error]
    ready: []
    listening: []
  }> {
    constructor(options?: { bootstrap?: false | readonly string[]; socket?: Socket })
    readonly nodes: { toArray(): unknown[] }
    listen(port: number, address: string | undefined, done?: () => void): void
    address(): { port: number }
    lookup(infoHash: Uint8Array, done?: (error: Error | null) => void): void
    announce(infoHash: Uint8Array, port: number, done?: (error: Error | null) => void): void
    destroy(done?: () => void): void
  }
}

declare module 'bittorrent-lsd' {
  import { EventEmitter } from 'node:events'

  // Unlike the DHT, this gives a peer's address as one text and the info-hash as a string.
  export default class LSD extends EventEmitter<{
    peer: [address: string, infoHash: string]
    error: [error: Error]
    warning: [error: Error | string]
  }> {
    constructor(options: { peerId: string; infoHash: string; port: number })
    start(): void
    destroy(): void
    _announce(): void
    _parseAnnounce(announce: string): object | null
  }
}
