import type { Readable, Writable } from 'node:stream'
import { Events } from '../emitter.ts'
import type { Commands, ProtocolEvents } from './protocol.ts'

type Parameter<M extends keyof Commands> = Parameters<Commands[M]>
type Result<M extends keyof Commands> = ReturnType<Commands[M]>

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: unknown
  result?: unknown
  error?: { code: number; message: string }
}

interface Waiting {
  method: string
  sessionId: string | undefined
  resolve(result: unknown): void
  reject(error: Error): void
}

/** The browser, or what a command was meant for, has gone. */
export class TargetGone extends Error {}

/** What the browser says about a page or a request that was given up a moment ago. */
const goneCode = -32001
const goneRequest = 'Invalid InterceptionId.'

/** One conversation on the pipe: with the browser itself, or with a page or worker in it. */
export class Session extends Events<ProtocolEvents> {
  readonly #pipe: Pipe
  readonly id: string | undefined

  constructor(pipe: Pipe, id?: string) {
    super()
    this.#pipe = pipe
    this.id = id
  }

  /** The conversation with the browser as a whole, which alone may do some things. */
  get browser(): Session {
    return this.#pipe.browser
  }

  send<M extends keyof Commands>(method: M, ...[params]: Parameter<M>): Promise<Result<M>> {
    return this.#pipe.request(this.id, method, params) as Promise<Result<M>>
  }

  /** Sends a command whose result nobody needs. It may come too late for its page. */
  tell<M extends keyof Commands>(method: M, ...params: Parameter<M>): void {
    this.send(method, ...params).catch((error) => {
      if (!(error instanceof TargetGone)) console.error(`The browser refused a command. ${error.message}`)
    })
  }
}

/** JSON messages that end in a zero byte, in both directions. */
export class Pipe {
  readonly browser: Session = new Session(this)
  readonly #out: Writable
  readonly #sessions = new Map<string, Session>()
  readonly #waiting = new Map<number, Waiting>()
  #lastId = 0
  #closed = false

  constructor(out: Writable, input: Readable) {
    this.#out = out
    let pieces: Buffer[] = []
    input.on('data', (chunk: Buffer) => {
      let start = 0
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        pieces.push(chunk.subarray(start, end))
        const text = pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces)
        pieces = []
        start = end + 1
        this.#receive(JSON.parse(text.toString('utf8')))
      }
      if (start < chunk.length) pieces.push(chunk.subarray(start))
    })
    input.on('close', () => this.#close())
    for (const stream of [out, input]) stream.on('error', () => this.#close())
  }

  session(id: string): Session {
    const known = this.#sessions.get(id)
    if (known) return known
    const session = new Session(this, id)
    this.#sessions.set(id, session)
    return session
  }

  request(sessionId: string | undefined, method: string, params: unknown): Promise<unknown> {
    if (this.#closed) return Promise.reject(new TargetGone(`${method}: the browser has ended`))
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { method, sessionId, resolve, reject })
      this.#out.write(`${JSON.stringify({ id, sessionId, method, params })}\0`)
    })
  }

  #receive(message: Message): void {
    const { id, sessionId, method, params } = message
    if (id !== undefined) {
      this.#answer(id, message)
      return
    }
    // A crashed page answers nothing any more.
    if (method === 'Inspector.targetCrashed') this.#giveUp((command) => command.sessionId === sessionId)
    const session = sessionId ? this.#sessions.get(sessionId) : this.browser
    session?.emit(method as keyof ProtocolEvents, ...([params] as never))
    if (method === 'Target.detachedFromTarget') this.#forget((params as { sessionId: string }).sessionId)
  }

  #answer(id: number, { result, error }: Message): void {
    const command = this.#waiting.get(id)
    this.#waiting.delete(id)
    if (!command) return
    if (!error) {
      command.resolve(result)
      return
    }
    const isGone = error.code === goneCode || error.message === goneRequest
    const text = `${command.method}: ${error.message}`
    command.reject(isGone ? new TargetGone(text) : new Error(text))
  }

  #forget(sessionId: string): void {
    this.#sessions.delete(sessionId)
    this.#giveUp((command) => command.sessionId === sessionId)
  }

  #close(): void {
    this.#closed = true
    this.#giveUp(() => true)
  }

  #giveUp(lost: (command: Waiting) => boolean): void {
    for (const [id, command] of this.#waiting) {
      if (!lost(command)) continue
      this.#waiting.delete(id)
      command.reject(new TargetGone(`${command.method}: the page or the browser has gone`))
    }
  }
}
