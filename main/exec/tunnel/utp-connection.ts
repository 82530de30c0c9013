import { encodeUtpPacket, parseUtpPacket, type UtpPacket, utpTypes } from './utp-packet.ts'

export interface UtpEvents {
  readonly sendPacket: (packet: Buffer) => void
  readonly onFrame: (frame: Buffer) => void
  readonly onConnected?: () => void
  /** The other side has ended it, or has sent what makes no frame. Nothing after it can be read. */
  readonly onBroken?: () => void
}

interface Piece {
  readonly data: Buffer
  /** What the frame belongs to. */
  readonly streamId: number
  readonly firstSentAtMs: number
  sentAtMs: number
}

const longestFrame = 32_768
const longestPiece = 1200
/** A piece that is further ahead isn't kept. */
const mostAhead = 256
/** More at once would overflow the buffers on the way. */
const mostUnderway = 64
const resendAfterMs = 150

/** Carries whole frames over UDP, in order and without a loss: a small part of the micro transport protocol (BEP 29). */
export class UtpConnection {
  #state: 'closed' | 'asking' | 'connected' = 'closed'
  /** Of packets that come here. */
  #idHere = (1000 + Math.floor(Math.random() * 60_000)) & 0xfffe
  #idThere = (this.#idHere + 1) & 0xffff
  #nextNumber = 1
  #askedWith = 0
  #askedAtMs = 0
  #received = 0
  #delay = 0
  /** Sent and not yet acknowledged, by number. */
  readonly #underway = new Map<number, Piece>()
  readonly #waiting: Pick<Piece, 'data' | 'streamId'>[] = []
  readonly #early = new Map<number, Buffer>()
  #begun: Buffer = Buffer.alloc(0)
  readonly #events: UtpEvents

  constructor(events: UtpEvents) {
    this.#events = events
  }

  get isConnected(): boolean {
    return this.#state === 'connected'
  }

  connect(): void {
    this.#state = 'asking'
    this.#askedWith = this.#nextNumber
    this.#nextNumber = next(this.#nextNumber)
    this.#ask(Date.now())
  }

  /** False when it can't carry the frame. */
  sendFrame(frame: Buffer, streamId: number): boolean {
    if (!this.isConnected || frame.length === 0 || frame.length > longestFrame) return false
    const length = Buffer.alloc(4)
    length.writeUInt32BE(frame.length)
    const bytes = Buffer.concat([length, frame])
    for (let start = 0; start < bytes.length; start += longestPiece) {
      this.#waiting.push({ data: bytes.subarray(start, start + longestPiece), streamId })
    }
    this.#sendWaiting()
    return true
  }

  /** Sends again what got lost. Has to be called often. */
  tick(now = Date.now()): void {
    if (this.#state === 'asking' && now - this.#askedAtMs >= resendAfterMs) this.#ask(now)
    if (!this.isConnected) return
    for (const [number, piece] of this.#underway) {
      if (now - piece.sentAtMs < resendAfterMs) continue
      piece.sentAtMs = now
      this.#send(utpTypes.data, number, piece.data)
    }
  }

  /** For how long the other side hasn't acknowledged what it was sent first. */
  silentForMs(now = Date.now()): number {
    const [oldest] = this.#underway.values()
    return oldest ? now - oldest.firstSentAtMs : 0
  }

  /** The streams of which something may not have arrived. */
  unacknowledgedStreams(): ReadonlySet<number> {
    return new Set([...this.#underway.values(), ...this.#waiting].map(({ streamId }) => streamId))
  }

  receivePacket(bytes: Buffer) {
    const packet = parseUtpPacket(bytes)
    if (!packet) return
    const { connectionId, number, type } = packet
    if (type === utpTypes.syn) return this.#accept(packet)
    if (connectionId !== this.#idHere) return
    this.#delay = (microseconds() - packet.sentAt) >>> 0
    if (type === utpTypes.reset) return this.#break()
    if (this.#state === 'asking' && type !== utpTypes.fin && packet.acknowledged === this.#askedWith) {
      this.#received = (number - 1) & 0xffff
      this.#connected()
    }
    if (!this.isConnected) return
    for (const sent of this.#underway.keys()) {
      if (distance(packet.acknowledged, sent) >= 0) this.#underway.delete(sent)
    }
    this.#sendWaiting()
    if (type === utpTypes.data) this.#take(packet)
    if (type !== utpTypes.state) this.#acknowledge()
  }

  /** The other side connects by itself. */
  #accept({ connectionId, number }: UtpPacket): void {
    if (this.isConnected) {
      if (connectionId === this.#idThere) this.#acknowledge()
      return
    }
    this.#idThere = connectionId
    this.#idHere = (connectionId + 1) & 0xffff
    this.#received = number
    this.#acknowledge()
    this.#connected()
  }

  #connected(): void {
    this.#state = 'connected'
    this.#events.onConnected?.()
  }

  #break(): void {
    this.#state = 'closed'
    this.#events.onBroken?.()
  }

  #take({ number, payload }: UtpPacket): void {
    const ahead = distance(number, this.#received)
    if (ahead < 1 || ahead > mostAhead) return
    if (!this.#early.has(number)) this.#early.set(number, payload)
    const arrived: Buffer[] = []
    for (let piece = this.#nextArrived(); piece; piece = this.#nextArrived()) arrived.push(piece)
    if (arrived.length === 0) return
    this.#begun = Buffer.concat([this.#begun, ...arrived])
    this.#readFrames()
  }

  #nextArrived(): Buffer | undefined {
    const number = next(this.#received)
    const piece = this.#early.get(number)
    if (piece) this.#received = number
    this.#early.delete(number)
    return piece
  }

  #readFrames() {
    while (this.isConnected && this.#begun.length >= 4) {
      const length = this.#begun.readUInt32BE()
      if (length === 0 || length > longestFrame) return this.#break()
      if (this.#begun.length < 4 + length) return
      const frame = this.#begun.subarray(4, 4 + length)
      this.#begun = this.#begun.subarray(4 + length)
      this.#events.onFrame(frame)
    }
  }

  #sendWaiting(): void {
    while (this.#waiting.length > 0 && !this.#isFull()) {
      const now = Date.now()
      const piece = { ...this.#waiting.shift()!, firstSentAtMs: now, sentAtMs: now }
      const number = this.#nextNumber
      this.#nextNumber = next(number)
      this.#underway.set(number, piece)
      this.#send(utpTypes.data, number, piece.data)
    }
  }

  #isFull(): boolean {
    const [oldest = this.#nextNumber] = this.#underway.keys()
    return distance(this.#nextNumber, oldest) >= mostUnderway
  }

  #ask(now: number): void {
    this.#askedAtMs = now
    const about = { connectionId: this.#idHere, number: this.#askedWith, acknowledged: 0 }
    this.#events.sendPacket(encodeUtpPacket({ type: utpTypes.syn, sentAt: microseconds(), delay: 0, ...about }))
  }

  #acknowledge(): void {
    this.#send(utpTypes.state, this.#nextNumber)
  }

  #send(type: number, number: number, payload?: Buffer): void {
    const about = { connectionId: this.#idThere, sentAt: microseconds(), delay: this.#delay }
    this.#events.sendPacket(encodeUtpPacket({ type, number, acknowledged: this.#received, ...about, payload }))
  }
}

const microseconds = () => Math.floor(performance.now() * 1000) % 2 ** 32

const next = (number: number) => (number + 1) & 0xffff

/** How far `number` lies behind `other`, though both begin anew after 65535. */
const distance = (number: number, other: number) => ((number - other) << 16) >> 16
