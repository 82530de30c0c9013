import { recordOf } from '#shared/json/fields.ts'
import { type AgentLaunch, AgentProcess } from './agent-process.ts'
import {
  AcpTimeoutError,
  type AcpTransportError,
  acpErrorFromJsonRpc,
  type JsonRpcError,
  protocolError,
  toJsonRpcErrorObject,
} from './errors.ts'
import { type Frame, type FrameId, isFrameId } from './frame.ts'

export interface ConnectionOptions {
  /** How long an answer may take, unless the request says it. */
  readonly timeoutMs?: number
  /** What the agent may ask for. */
  readonly handlers?: Readonly<Record<string, RequestHandler>>
  readonly onNotification?: (method: string, params: unknown) => void
  /** The agent has ended without being asked. */
  readonly onLost?: (reason: AcpTransportError) => void
}

/** Answers a request of the agent; nothing means an empty record. The signal comes when the agent takes it back. */
export type RequestHandler = (params: unknown, signal: AbortSignal) => unknown

export interface RequestOptions {
  readonly timeoutMs?: number
  /** Takes the request back. */
  readonly signal?: AbortSignal
  /** The request goes on after its answer until this has settled, and gives what it resolves to. */
  readonly until?: (answer: unknown) => Promise<unknown>
}

interface Waiting {
  readonly method: string
  readonly resolve: (result: unknown) => void
  readonly reject: (reason: unknown) => void
}

const defaultTimeoutMs = 30_000

/** Matches requests and answers, in both directions. */
export class AcpConnection {
  readonly #options: ConnectionOptions
  readonly #waiting = new Map<FrameId, Waiting>()
  readonly #answering = new Map<FrameId, AbortController>()
  #process: AgentProcess | undefined
  #lastId = 0
  /** Why nothing can be asked any more. */
  #end: Error | undefined

  constructor(options: ConnectionOptions = {}) {
    this.#options = options
  }

  /** Starts the agent. */
  async open(launch: AgentLaunch): Promise<void> {
    this.#process = await AgentProcess.start(launch, {
      frame: (frame) => this.#hear(frame),
      end: (reason) => {
        this.#settle(reason)
        this.#options.onLost?.(reason)
      },
    })
  }

  get pid(): number {
    return this.#process?.pid ?? 0
  }

  /** Gives what the agent answers. */
  async request(method: string, params?: unknown, options: RequestOptions = {}): Promise<unknown> {
    const { signal, timeoutMs = this.#options.timeoutMs ?? defaultTimeoutMs, until } = options
    signal?.throwIfAborted()
    if (this.#end) throw this.#end
    const id = ++this.#lastId
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const hear = (answer: unknown) => (until ? void until(answer).then(resolve, reject) : resolve(answer))
    this.#waiting.set(id, { method, resolve: hear, reject })
    const giveUp = (reason: unknown) => {
      reject(reason)
      if (this.#waiting.delete(id)) void this.notify('$/cancel_request', { requestId: id }).catch(() => {})
    }
    const timer = setTimeout(() => giveUp(new AcpTimeoutError({ method, timeoutMs })), timeoutMs)
    const abort = () => giveUp(signal?.reason)
    signal?.addEventListener('abort', abort, { once: true })
    // The agent's end, which tells more, may have settled it before.
    this.#send({ id, method, params }).catch(reject)
    try {
      return await promise
    } finally {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
      this.#waiting.delete(id)
    }
  }

  async notify(method: string, params?: unknown): Promise<void> {
    if (this.#end) throw this.#end
    await this.#send({ method, params })
  }

  /** Ends the agent. */
  async close(): Promise<void> {
    this.#settle(protocolError('cancelled', { message: 'ACP connection closed' }))
    await this.#process?.close()
  }

  #settle(reason: Error): void {
    if (this.#end) return
    this.#end = reason
    for (const { reject } of this.#waiting.values()) reject(reason)
    for (const answering of this.#answering.values()) answering.abort(reason)
    this.#waiting.clear()
    this.#answering.clear()
  }

  #hear(frame: Frame): void {
    switch (frame.kind) {
      case 'request':
        void this.#answer(frame.id, frame.method, frame.params)
        break
      case 'notification':
        if (frame.method === '$/cancel_request') this.#takeBack(recordOf(frame.params)?.requestId)
        else this.#options.onNotification?.(frame.method, frame.params)
        break
      case 'result':
        this.#waiting.get(frame.id)?.resolve(frame.result)
        break
      case 'error': {
        const waiting = frame.id === null ? undefined : this.#waiting.get(frame.id)
        waiting?.reject(acpErrorFromJsonRpc(frame.error, waiting.method))
      }
    }
  }

  async #answer(id: FrameId, method: string, params: unknown): Promise<void> {
    const answering = new AbortController()
    this.#answering.set(id, answering)
    const answer = await this.#work(method, params, answering.signal)
    this.#answering.delete(id)
    if (!this.#end) await this.#send({ id, ...answer }).catch(() => {}) // the agent has ended, as `end` tells
  }

  async #work(
    method: string,
    params: unknown,
    signal: AbortSignal,
  ): Promise<{ result: unknown } | { error: JsonRpcError }> {
    const takenBack = Promise.withResolvers<never>()
    signal.addEventListener('abort', () => takenBack.reject(protocolError('cancelled')))
    try {
      const handler = this.#options.handlers?.[method]
      if (!handler) throw protocolError('methodNotFound', { message: `Method not found: ${method}` })
      return { result: (await Promise.race([handler(params, signal), takenBack.promise])) ?? {} }
    } catch (error) {
      return { error: toJsonRpcErrorObject(signal.aborted ? protocolError('cancelled') : error) }
    }
  }

  #takeBack(id: unknown): void {
    if (isFrameId(id)) this.#answering.get(id)?.abort()
  }

  #send = async (frame: Readonly<Record<string, unknown>>) => this.#process?.send(frame)
}
