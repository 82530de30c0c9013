import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setImmediate as nextPacket } from 'node:timers/promises'
import { zstdDecompressSync } from 'node:zlib'

/**
 * A model provider with the chat-completions API. The test writes down what the model says, answer by answer:
 *
 *     const model = await startChatModelPeer({
 *       answers: [
 *         { status: 429, error: 'Slow down.' },
 *         [{ think: 'Which file?' }, { call: 'read', input: { path: 'a.txt' } }],
 *         ['It ', 'is empty.'],
 *       ],
 *     })
 */
export type Answer = readonly Piece[] | { status: number; error?: string; body?: unknown; headers?: HeadersOut }
type Piece =
  | string // text; every piece is a chunk of its own
  | { think: string }
  | { call: string; input: unknown; extras?: object } // arguments arrive in two chunks; extras: more fields of the call
  | { until: Promise<unknown> } // says nothing before that
  | { chunk: object } // any chunk, sent as it is
  | { end: string; usage?: object } // a finish reason, or 'unfinished' (stream without one), or 'lost' (connection)
type HeadersOut = Readonly<Record<string, string>>

export interface ChatModelOptions {
  /** One for each request; a request beyond them is a fault. */
  readonly answers?: readonly Answer[]
  /** Answers requests beside the conversation (titles, summaries), which may come at any time. */
  readonly aside?: (request: ChatRequest) => Answer | undefined
  readonly apiKey?: string // required when given
  /** More JSON answers, for instance to "GET /health". A function gets what was sent, and may give a status instead. */
  readonly routes?: Readonly<Record<string, unknown>>
  readonly packetSize?: number // bytes; splits the stream wherever that cuts a line or a character
}

export interface ChatRequest {
  readonly headers: IncomingHttpHeaders
  // biome-ignore lint/suspicious/noExplicitAny: a test looks at whatever was sent
  readonly body: { readonly messages: readonly any[]; readonly [key: string]: any }
  readonly closed: Promise<unknown> // the answer is complete or the client has hung up
}

export type ChatModelPeer = Awaited<ReturnType<typeof startChatModelPeer>>

export async function startChatModelPeer(options: ChatModelOptions) {
  const requests: ChatRequest[] = []
  const faults: string[] = []
  const server = createServer(async (incoming, response) => {
    const content = Buffer.concat(await incoming.toArray())
    const isCompressed = incoming.headers['content-encoding'] === 'zstd'
    const text = (isCompressed ? zstdDecompressSync(content) : content).toString()
    const route = `${incoming.method} ${incoming.url}`
    const refuse = (status: number, message: string) => {
      faults.push(`${route}: ${message}`)
      sendJson(response, status, { error: { message } })
    }
    if (options.routes && route in options.routes) {
      const given = options.routes[route]
      const told = typeof given === 'function' ? await given(text && JSON.parse(text)) : given
      return told?.status > 0 ? sendJson(response, told.status, told.body) : sendJson(response, 200, told)
    }
    if (route === readsAhead || incoming.headers['x-vantrel-prewarm']) return sendJson(response, 200, {})
    if (specialties.includes(route)) return sendJson(response, 404, {})
    if (!/^POST .*\/chat\/completions$/.test(route)) return refuse(404, 'Unknown route.')
    if (options.apiKey && incoming.headers.authorization !== `Bearer ${options.apiKey}`)
      return refuse(401, 'Wrong key.')

    const request = { headers: incoming.headers, body: JSON.parse(text), closed: once(response, 'close') }
    const open = openCall(request.body.messages)
    if (open) return refuse(400, `The call ${open} and its result don't follow each other.`)
    const answer = options.aside?.(request) ?? options.answers?.[requests.push(request) - 1]
    server.emit('chat')
    if (!answer) return refuse(500, 'The model has nothing more to say.')
    if ('status' in answer) {
      return sendJson(response, answer.status, answer.body ?? { error: { message: answer.error } }, answer.headers)
    }
    if (!request.body.stream) return sendJson(response, 200, completion(answer))
    for (const part of chunks(answer)) {
      if (part instanceof Promise) await part
      else if (part === 'lost') response.destroy()
      else await sendEvent(response, part, options.packetSize)
    }
    response.end()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests: requests as readonly ChatRequest[],
    /** Waits for the given request, counted from 1. */
    async request(number: number): Promise<ChatRequest> {
      while (requests.length < number) await once(server, 'chat')
      return requests[number - 1]!
    },
    /** Fails when a request had to be refused. */
    async close() {
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
      if (faults.length > 0) throw new Error(`The chat model refused:\n${faults.join('\n')}`)
    },
  }
}

/** Nothing that a person would notice. */
const readsAhead = 'POST /v1/prefix/prewarm'

/** What only some servers have, so that every client must do without. */
const specialties = [
  ...['GET /health/liveliness', 'GET /health', 'GET /props', 'GET /v1/props', 'GET /v1/models'],
  ...['GET /api/ps', 'GET /api/v0/models', 'POST /api/show'],
  ...['POST /v1/prefix-prewarm', 'POST /v1/workspace-context'],
]

function* chunks(answer: readonly Piece[]): Generator<object | string> {
  const delta = (delta: object, finish_reason?: string) => ({ choices: [{ index: 0, delta, finish_reason }] })
  const { end, usage } = endOf(answer)
  let index = 0
  for (const piece of answer) {
    if (typeof piece === 'string') yield delta({ content: piece })
    else if ('think' in piece) yield delta({ reasoning_content: piece.think })
    else if ('until' in piece) yield piece.until
    else if ('chunk' in piece) yield piece.chunk
    else if ('call' in piece) {
      const { function: called, ...call } = toolCall(piece, index)
      const half = called.arguments.length >> 1
      yield delta({
        tool_calls: [{ index, ...call, function: { ...called, arguments: called.arguments.slice(0, half) } }],
      })
      yield delta({ tool_calls: [{ index, function: { arguments: called.arguments.slice(half) } }] })
      index++
    }
  }
  if (end === 'lost') return yield 'lost'
  if (end === 'unfinished') return
  yield delta({}, end)
  yield { choices: [], usage }
  yield '[DONE]'
}

/** The same answer for a client that doesn't ask for a stream. */
function completion(answer: readonly Piece[]) {
  const calls = answer.filter((piece) => typeof piece === 'object' && 'call' in piece).map(toolCall)
  const content = answer.filter((piece) => typeof piece === 'string').join('')
  const message = { role: 'assistant', content, ...(calls.length > 0 && { tool_calls: calls }) }
  const { end, usage } = endOf(answer)
  return { choices: [{ index: 0, message, finish_reason: end }], usage }
}

function endOf(answer: readonly Piece[]): { end: string; usage: object } {
  const called = answer.some((piece) => typeof piece === 'object' && 'call' in piece)
  const given = answer.find((piece) => typeof piece === 'object' && 'end' in piece)
  const usage = { prompt_tokens: 20, completion_tokens: 5, total_tokens: 25 }
  return { end: called ? 'tool_calls' : 'stop', usage, ...given }
}

function toolCall({ call, input, extras }: Extract<Piece, { call: string }>, index: number) {
  return {
    id: `call_${index}`,
    type: 'function',
    function: { name: call, arguments: JSON.stringify(input) },
    ...extras,
  }
}

/** Real providers refuse a conversation in which a call isn't followed by its result. */
function openCall(messages: ChatRequest['body']['messages']): string | undefined {
  let open: string[] = []
  for (const message of messages) {
    if (message.role !== 'tool' && open.length > 0) break
    if (message.role !== 'tool') open = (message.tool_calls ?? []).map((call: { id: string }) => call.id)
    else if (open.includes(message.tool_call_id)) open = open.filter((id) => id !== message.tool_call_id)
    else return message.tool_call_id
  }
  return open[0]
}

function sendJson(response: ServerResponse, status: number, body: unknown, headers?: HeadersOut) {
  response
    .writeHead(status, { 'content-type': 'application/json', ...headers })
    .end(typeof body === 'string' ? body : JSON.stringify(body))
}

async function sendEvent(response: ServerResponse, content: string | object, packetSize = Number.POSITIVE_INFINITY) {
  if (!response.headersSent) response.writeHead(200, { 'content-type': 'text/event-stream' })
  const bytes = Buffer.from(`data: ${typeof content === 'string' ? content : JSON.stringify(content)}\n\n`)
  for (let start = 0; start < bytes.length; start += packetSize) {
    response.write(bytes.subarray(start, start + packetSize))
    await nextPacket()
  }
}
