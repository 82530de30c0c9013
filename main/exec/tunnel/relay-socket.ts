/** Messages of a relay, kept until somebody listens, so that none is lost between two who do. */
export class RelaySocket {
  readonly #socket: WebSocket
  readonly #kept: Buffer[] = []
  #listener: ((message: Buffer) => void) | undefined

  constructor(url: string) {
    this.#socket = new WebSocket(url)
    this.#socket.binaryType = 'arraybuffer'
    this.#socket.addEventListener('message', ({ data }) => {
      const message = Buffer.from(data)
      if (this.#listener) this.#listener(message)
      else this.#kept.push(message)
    })
  }

  get isOpen(): boolean {
    return this.#socket.readyState === WebSocket.OPEN
  }

  /** Resolves when it is open, and fails when it can't be. */
  async opened(): Promise<void> {
    if (this.isOpen) return
    const { promise, reject, resolve } = Promise.withResolvers<void>()
    this.#socket.addEventListener('open', () => resolve(), { once: true })
    this.onEnd(reject)
    await promise
  }

  /** Gets what has been kept first. */
  listen(listener: (message: Buffer) => void): void {
    this.#listener = listener
    for (const message of this.#kept.splice(0)) listener(message)
  }

  /** The next message. Fails when there will be none. */
  async next(): Promise<Buffer> {
    const kept = this.#kept.shift()
    if (kept) return kept
    const { promise, reject, resolve } = Promise.withResolvers<Buffer>()
    this.onEnd(reject)
    this.#listener = (message) => {
      this.#listener = undefined
      resolve(message)
    }
    return promise
  }

  /** Also called when it has ended already. */
  onEnd(listener: (reason: 'tunnel_closed' | 'tunnel_error') => void): void {
    if (this.#socket.readyState >= WebSocket.CLOSING) listener('tunnel_closed')
    this.#socket.addEventListener('error', () => listener('tunnel_error'), { once: true })
    this.#socket.addEventListener('close', () => listener('tunnel_closed'), { once: true })
  }

  send(message: Uint8Array<ArrayBuffer>): void {
    this.#socket.send(message)
  }

  close(): void {
    this.#socket.close(1000, 'client_disconnect')
  }
}
