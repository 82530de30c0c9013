/*
 * Serves a local model over HTTP. `answerRequest` picks a handler from `ROUTES` by method and
 * path, hands it a `Call` and sends what it returns as JSON; errors from the handlers end in its
 * one `catch`. A chat runs from the request body to a prompt and then to the model's events, which
 * are either gathered into one answer or written out one by one as server-sent events. Once the
 * stream has begun, the status can't change, so a failure then travels as an event.
 */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { RequestError, readChatRequest, readConversation } from './chat-request.ts'
import type { Adapter, AnswerEvent, Figures, LocalModel, Prompt } from './local-model.ts'
import { isOwnCaller } from './own-caller.ts'

/**
 * `body` is undefined for all but POST requests. Handlers need `response` only if they write the
 * answer themselves.
 */
interface Call {
  readonly model: LocalModel
  readonly body: unknown
  readonly request: IncomingMessage
  readonly response: ServerResponse
  /** Aborted when the caller has gone. */
  readonly signal: AbortSignal
}

/** What a route returns is sent as JSON, unless it has answered by itself. */
const ROUTES: Record<string, (call: Call) => unknown> = {
  'GET /health': health,
  'GET /props': properties,
  'GET /v1/props': properties,
  'GET /v1/models': ({ model }) => ({ object: 'list', data: [{ id: model.name, object: 'model', owned_by: 'local' }] }),
  'POST /v1/chat/completions': completeChat,
  'POST /v1/prefix/prewarm': prewarm,
  'POST /v1/prefix-prewarm': prewarm,
  'POST /lora-adapters': changeAdapters,
}

export async function answerRequest(model: LocalModel, request: IncomingMessage, response: ServerResponse) {
  const caller = new AbortController()
  // The event also follows a complete answer, so an aborted signal alone doesn't prove that the
  // caller left early.
  response.on('close', () => caller.abort())
  try {
    if (isFromBrowser(request)) throw new RequestError(403, 'This server answers no web pages.')
    // The query is cut off before the lookup: `/v1/models?x=1` finds `GET /v1/models`.
    const route = ROUTES[`${request.method} ${request.url?.split('?')[0]}`]
    if (!route) throw new RequestError(404, 'There is nothing at this address.')
    const body = request.method === 'POST' ? await readJson(request) : undefined
    const result = await route({ model, body, request, response, signal: caller.signal })
    // A streamed chat has sent its headers and returns nothing, and a second head would throw.
    if (!response.headersSent) sendJson(response, 200, result)
  } catch (error) {
    // Nobody is left to read an answer, and errors that follow from the abort would only fill the
    // log.
    if (caller.signal.aborted) return
    // Callers start a server anew that answers 503, and after a failure of the model's library that is what helps.
    const status = error instanceof RequestError ? error.status : 503
    if (status === 503) console.error(error)
    const failure = { error: { message: (error as Error).message, code: status } }
    // The stream ends with the error as its last event and without `[DONE]`.
    if (response.headersSent) response.end(event(failure))
    else sendJson(response, status, failure)
  }
}

/**
 * A web page anywhere could load adapters or read answers. Browsers name the page in `Origin`, except when a foreign name
 * leads to this computer: then the page counts as our own, and only `Host` still tells that name.
 */
function isFromBrowser({ headers }: IncomingMessage): boolean {
  // Takes the port off, so `localhost:8093` passes as `localhost`. A request without `Host` is
  // refused, as undefined equals neither name.
  const host = headers.host?.replace(/:\d+$/, '').toLowerCase()
  return headers.origin !== undefined || (host !== '127.0.0.1' && host !== 'localhost')
}

export function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
}

/**
 * Malformed or empty bodies become a 400 here. As plain errors they would count as 503, on which
 * callers start the server anew.
 */
async function readJson(request: IncomingMessage): Promise<unknown> {
  try {
    return await json(request)
  } catch (error) {
    throw new RequestError(400, `The request holds no JSON: ${(error as Error).message}`)
  }
}

/**
 * `properties` spreads this result, so a field added here appears under `/props` too.
 */
function health({ model }: Call) {
  return {
    ok: true,
    status: 'ok',
    engine: model.engine,
    model: model.name,
    architecture: model.architecture,
    ctx: model.contextSize,
    takes_tools: model.template.takesTools,
    thinking_control: model.template.thinkingControl,
    // Said outright, because callers otherwise conclude both from the files beside the model.
    mtp_ready: false,
    vision_ready: false,
  }
}

function properties(call: Call) {
  const { model } = call
  return {
    ...health(call),
    engine_build: model.engineBuild,
    model_alias: model.name,
    total_slots: model.slotCount,
    chat_template: model.template.source,
    chat_template_tool_use: model.template.takesTools,
    modalities: { vision: false, audio: false },
    lora_adapters: model.adapters,
  }
}

/**
 * A false result from the model means that no slot was free, which the caller learns as 409 rather
 * than as a failure of the server.
 */
async function prewarm({ model, body, signal }: Call) {
  if (await model.prewarm(readConversation(body), signal)) return { ok: true }
  throw new RequestError(409, 'All slots are in use by other conversations.')
}

/** All else is open to whoever reaches the server, but an adapter decides what its owner's agents do. */
async function changeAdapters({ model, body, request }: Call) {
  // Comes before the body is looked at, so other users learn nothing about what a valid list is.
  if (!(await isOwnCaller(request.socket))) {
    throw new RequestError(403, 'Only the user who has started this server changes its adapters.')
  }
  if (!Array.isArray(body)) throw new RequestError(400, 'A list of adapters was expected.')
  const adapters = body.map((adapter): Adapter => {
    // The `?.` lets a null entry end in this 400 instead of a TypeError, which would be answered
    // with 503.
    if (typeof adapter?.path !== 'string') throw new RequestError(400, 'An adapter needs a path.')
    // A missing scale, or one that is no number, counts as 1.
    return { path: adapter.path, scale: typeof adapter.scale === 'number' ? adapter.scale : 1 }
  })
  // Scale 0 means that the adapter is off: a list whose scales are all 0 reaches the model as an
  // empty list.
  await model.useAdapters(adapters.filter(({ scale }) => scale !== 0))
  return { ok: true, lora_adapters: model.adapters }
}

async function completeChat({ model, body, request, response, signal }: Call) {
  // The mere presence of the header marks an aside, whatever its value. Node gives header names in
  // lower case.
  const asked = { ...readChatRequest(body), isAside: 'x-vantrel-aside' in request.headers }
  // Runs before any header is written, so an error thrown here still reaches the caller with its
  // own status.
  const prompt = model.prompt(asked)
  const events = model.answer(prompt, asked, signal)
  // Made once, because all chunks of a stream must carry the same id and time. `created` is in
  // seconds, hence the division.
  const head = { id: `chatcmpl-${randomUUID()}`, created: Math.floor(Date.now() / 1000), model: model.name }
  if (!asked.stream) return collect(head, events)
  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' })
  response.write(chunk(head, { role: 'assistant', content: '' }, null))
  for await (const item of events) response.write(toStream(head, item, prompt))
  response.end('data: [DONE]\n\n')
}

type Head = { readonly id: string; readonly created: number; readonly model: string }

/**
 * Builds the answer for callers that don't stream. Thoughts and content grow separately, events
 * about waiting and reading are skipped, and the `end` event brings the reason and the figures
 * that complete it.
 */
async function collect(head: Head, events: AsyncIterable<AnswerEvent>) {
  const message = { role: 'assistant', content: '', reasoning_content: '' }
  for await (const item of events) {
    if (item.type === 'text') {
      if ('content' in item.delta) message.content += item.delta.content
      else message.reasoning_content += item.delta.reasoning_content
    }
    if (item.type !== 'end') continue
    const choices = [{ index: 0, message, finish_reason: item.reason }]
    return { ...head, object: 'chat.completion', choices, ...report(item.figures) }
  }
}

/**
 * Text and the end become data chunks, the end with an empty delta; waiting and reading become
 * comments.
 */
function toStream(head: Head, item: AnswerEvent, prompt: Prompt): string {
  if (item.type === 'text') return chunk(head, item.delta, null)
  if (item.type === 'end') return chunk(head, {}, item.reason, report(item.figures))
  if (item.type === 'waiting') return comment({ phase: 'Waiting', detail: 'The model is answering another request' })
  // `done` includes the cached tokens, which took no reading. With 1000 tokens in all, 600 cached
  // and 800 done after 500 ms, the detail says 800 of 1,000, but the prefill counts 200 of 400 at
  // 400 tokens per second.
  const { done, cached, ms } = item
  const total = prompt.tokens.length
  return comment({
    phase: 'Reading prompt',
    detail: `${done.toLocaleString('en')} of ${total.toLocaleString('en')} tokens`,
    prompt_tokens: total,
    cached_tokens: cached,
    prefill_done: done - cached,
    prefill_total: total - cached,
    prefill_tps: perSecond(done - cached, ms),
  })
}

const chunk = (head: Head, delta: object, finish_reason: string | null, rest?: object) =>
  event({ ...head, object: 'chat.completion.chunk', choices: [{ index: 0, delta, finish_reason }], ...rest })
/**
 * JSON escapes line breaks within strings, so the value stays on one `data:` line, and the blank
 * line ends the event.
 */
const event = (value: unknown) => `data: ${JSON.stringify(value)}\n\n`
/** Readers of the answer skip comments; the program shows them while there is no text yet. */
const comment = (status: object) => `: vx-status ${JSON.stringify(status)}\n\n`

/**
 * Gives the same measurements in three forms for different readers. Cached tokens don't count as
 * read: 1000 prompt tokens with 600 cached make `prompt_n` 400. An answer of 101 tokens written in
 * 2000 ms gives 100 / 2000 * 1000 = 50 tokens per second.
 */
function report(figures: Figures) {
  const { promptTokens, cachedTokens, answerTokens, thinkingTokens, firstTokenMs, readingMs, writingMs } = figures
  const readTokens = promptTokens - cachedTokens
  const readingSpeed = perSecond(readTokens, readingMs)
  // The first token belongs to the reading.
  const writingSpeed = perSecond(answerTokens - 1, writingMs)
  return {
    usage: {
      prompt_tokens: promptTokens,
      completion_tokens: answerTokens,
      total_tokens: promptTokens + answerTokens,
      prompt_tokens_details: { cached_tokens: cachedTokens },
      completion_tokens_details: { reasoning_tokens: thinkingTokens },
    },
    timings: {
      cache_n: cachedTokens,
      prompt_n: readTokens,
      prompt_ms: readingMs,
      prompt_per_second: readingSpeed,
      predicted_n: answerTokens,
      predicted_ms: writingMs,
      predicted_per_second: writingSpeed,
    },
    quorlix_metrics: {
      ttft_ms: firstTokenMs,
      prefill_ms: readingMs,
      decode_ms: writingMs,
      cached_tokens: cachedTokens,
      prefill_tps: readingSpeed,
      // Its readers know the speed by two names.
      decode_tok_s: writingSpeed,
      decode_tps: writingSpeed,
    },
  }
}

/**
 * Gives 0 where no speed can be told, as for an answer of one token, whose count is 0 here. A
 * division by 0 ms would give Infinity, which JSON turns into null.
 */
const perSecond = (count: number, ms: number) => (count > 0 && ms > 0 ? (count / ms) * 1000 : 0)
