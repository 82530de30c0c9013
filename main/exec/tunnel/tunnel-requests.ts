import { numberOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { asError } from '../../base/as-error.ts'
import { frameTypes, type TunnelFrame } from './frames.ts'
import { RemoteTunnelTransportError } from './transport.ts'

interface TunnelRequest {
  readonly requestId: string | null
  /** Held, because a request that nobody holds stops passing on its signal. */
  readonly asked: readonly (string | URL | Request)[]
  readonly head: PromiseWithResolvers<Response>
  readonly body: ReadableStream<Uint8Array>
  readonly bodyEnd: ReadableStreamDefaultController<Uint8Array>
  readonly stopListening: () => void
  hasHead: boolean
}

const longestPart = 16_384
const lastStreamId = 0x7fff_ffff
/** They may have no body, not even an empty one. */
const bodilessStatus = new Set([101, 103, 204, 205, 304])

/** The HTTP requests in a tunnel. Each is a stream of frames, and so is its answer. */
export class TunnelRequests {
  readonly #open = new Map<number, TunnelRequest>()
  #nextId = 1
  readonly #send: (frame: TunnelFrame) => void
  readonly #tellCancelled: (streamId: number) => void

  constructor(send: (frame: TunnelFrame) => void, tellCancelled: (streamId: number) => void) {
    this.#send = send
    this.#tellCancelled = tellCancelled
  }

  get areOpen(): boolean {
    return this.#open.size > 0
  }

  /** Like `fetch`. The host gets the path alone, without a query. */
  async fetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
    const request = new Request(input, init)
    const payload = new Uint8Array(await request.arrayBuffer())
    const { headers, method, signal } = request
    if (signal.aborted) throw failure('Request aborted before entering Cloud GPU E2EE tunnel.')
    const streamId = this.#nextId
    this.#nextId = streamId === lastStreamId ? 1 : streamId + 1
    const { head } = this.#register(streamId, request, input)
    const about = { method, path: new URL(request.url).pathname, headers: Object.fromEntries(headers) }
    const isLast = payload.length === 0
    try {
      this.#send({ streamId, type: frameTypes.requestHead, isLast, payload: Buffer.from(JSON.stringify(about)) })
      for (let start = 0; start < payload.length && this.#open.has(streamId); start += longestPart) {
        const part = payload.subarray(start, start + longestPart)
        const isEnd = start + longestPart >= payload.length
        this.#send({ streamId, type: frameTypes.requestBody, isLast: isEnd, payload: part })
      }
    } catch (error) {
      this.#end(streamId, asError(RemoteTunnelTransportError, error))
    }
    return head.promise
  }

  /** What belongs to no open request is ignored. */
  receive({ isLast = false, payload, streamId, type }: TunnelFrame): void {
    const request = this.#open.get(streamId)
    if (!request) return
    if (type === frameTypes.responseHead && !request.hasHead) {
      try {
        request.head.resolve(readResponse(payload, request.body))
        request.hasHead = true
      } catch (error) {
        this.cancel(streamId, messageOf(error)) // a header that can be none
      }
    } else if (type !== frameTypes.responseBody) return
    else if (payload.length > 0) request.bodyEnd.enqueue(Uint8Array.from(payload))
    if (isLast) this.#end(streamId)
  }

  /** Ends a request here and on the host. False when there is none. */
  cancel(streamId: number, reason = 'stream_cancelled'): boolean {
    if (!this.#open.has(streamId)) return false
    this.#end(streamId, failure(reason))
    this.#tellCancelled(streamId)
    return true
  }

  /** The latest that carries the id. */
  cancelByRequestId(requestId: string): boolean {
    const found = [...this.#open].findLast(([, request]) => request.requestId === requestId)
    return found !== undefined && this.cancel(found[0])
  }

  failAll(error: Error): void {
    for (const streamId of [...this.#open.keys()]) this.#end(streamId, error)
  }

  #register(streamId: number, request: Request, input: string | URL | Request): TunnelRequest {
    const { headers, signal } = request
    const cancel = () => void this.cancel(streamId)
    let bodyEnd!: ReadableStreamDefaultController<Uint8Array>
    const body = new ReadableStream<Uint8Array>({
      start(controller) {
        bodyEnd = controller // at once
      },
      cancel,
    })
    signal.addEventListener('abort', cancel, { once: true })
    const opened = {
      requestId: headers.get('x-vx-request-id'),
      asked: [request, input],
      head: Promise.withResolvers<Response>(),
      body,
      bodyEnd,
      stopListening: () => signal.removeEventListener('abort', cancel),
      hasHead: false,
    }
    this.#open.set(streamId, opened)
    return opened
  }

  /** With an error the reader learns that the answer isn't whole. */
  #end(streamId: number, error?: unknown): void {
    const request = this.#open.get(streamId)
    if (!request) return
    this.#open.delete(streamId)
    request.stopListening()
    const reason =
      error ?? (request.hasHead ? undefined : failure('The Cloud GPU host ended its answer without a head.'))
    if (reason) request.bodyEnd.error(reason)
    else request.bodyEnd.close()
    request.head.reject(reason) // nothing when the head is there
  }
}

const failure = (message: string) => new RemoteTunnelTransportError({ message })

function readResponse(payload: Uint8Array, body: ReadableStream<Uint8Array>): Response {
  const told = parseRecord(Buffer.from(payload).toString()) ?? {}
  const given = numberOf(told.status) ?? 0
  const status = Number.isInteger(given) && given >= 200 && given <= 599 ? given : 200
  const headers = Object.entries(recordOf(told.headers) ?? {}).flatMap(([name, value]): [string, string][] => {
    const text = textOf(value)
    return text === undefined ? [] : [[name, text]]
  })
  return new Response(bodilessStatus.has(status) ? null : body, { status, headers })
}
