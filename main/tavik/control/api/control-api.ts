/*
 * Answers HTTP requests under `/v1`: it checks the path, reads the body and picks a handler. Chat
 * completions, session events and turns write their own responses, because they can stream; the
 * other endpoints come from the route table, and what they return is sent as JSON with status 200.
 * Errors thrown on the way meet in the one catch of the entry function, which chooses the status.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { ControlOperations } from '../operations.ts'
import { completeChat } from './chat-completions.ts'
import { answerJson, type ControlRequest, EventStream, readControlRequest } from './exchange.ts'
import { fastPathRoutes } from './fast-path-routes.ts'
import { programRoutes } from './program-routes.ts'
import { matchPath, Refusal, type Route } from './route.ts'
import { sessionRoutes } from './session-routes.ts'
import { turnRequest } from './turn-options.ts'

const routes: readonly Route[] = [...programRoutes, ...sessionRoutes, ...fastPathRoutes]

/**
 * The control API, by which programs on this computer drive the running one. Whoever calls it has checked who asks. False
 * when the path isn't one of its own.
 */
export async function handleDesktopControlHttpRequest(
  operations: ControlOperations,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<boolean> {
  const url = URL.parse(request.url ?? '', 'http://127.0.0.1')
  // `/v1` and `/v1/status` pass, `/v10` doesn't. False leaves the response untouched, so the
  // caller can still answer it.
  if (!url || !/^\/v1(\/|$)/.test(url.pathname)) return false
  try {
    await answer(operations, await readControlRequest(request, url), response)
  } catch (error) {
    // A stream that has begun can't change its status any more, so the error is logged and the
    // response ends without `[DONE]`. Before that, a `Refusal` brings its own status, and other
    // errors, such as malformed JSON in the body, become a 400.
    if (response.headersSent) {
      logNonFatalError('tavik-control', error, 'stream')
      response.end()
    } else if (error instanceof Refusal) answerJson(response, error.status, error.body)
    else answerJson(response, 400, { ok: false, error: messageOf(error) })
  }
  return true
}

async function answer(operations: ControlOperations, request: ControlRequest, response: ServerResponse): Promise<void> {
  const { method, path } = request
  const of = (kind: string) => /^\/v1\/agent-tavik\/sessions\/([^/]+)\/(\w+)$/.exec(path)?.[2] === kind
  // `/v1/agent-tavik/sessions/a%20b/turns` begins with a slash, so its first piece is empty and
  // index 4 holds `a%20b`, decoded to `a b`.
  const id = decodeURIComponent(path.split('/')[4] ?? '')
  if (method === 'POST' && path === '/v1/chat/completions') return completeChat(operations, request, response)
  if (method === 'GET' && of('events')) return watchSession(operations, id, response)
  if (method === 'POST' && of('turns')) return takeTurn(operations, request, id, response)

  // The first fit wins. `matchPath` gives "" for a fitting path without an open segment, so the
  // result must be compared with undefined and not tested for truth.
  for (const route of routes) {
    const named = route.method === method ? matchPath(route.path, path) : undefined
    if (named !== undefined) return answerJson(response, 200, await route.answer(operations, request, named))
  }
  throw new Refusal(404, `Unknown control endpoint: ${method} ${path}`)
}

/** Until the client goes. */
function watchSession(operations: ControlOperations, conversationId: string, response: ServerResponse): void {
  const stream = new EventStream(response)
  stream.send({ type: 'connected', conversationId, atMs: Date.now() })
  // Subscribing after the greeting keeps `connected` the first event. What the subscription
  // returns is called when the connection closes.
  response.once('close', operations.subscribeSessionEvents(conversationId, stream.send))
}

async function takeTurn(
  operations: ControlOperations,
  { body, headers }: ControlRequest,
  conversationId: string,
  response: ServerResponse,
): Promise<void> {
  const turn = { ...turnRequest(body), conversationId, viaApi: true }
  const isStreamed = body.stream === true || headers.accept?.includes('text/event-stream') === true
  if (!isStreamed) return answerJson(response, 200, await operations.runTurn(turn))
  const stream = new EventStream(response)
  const result = await operations.runTurn({ ...turn, onEvent: stream.send })
  stream.send({ type: 'turn_completed', conversationId, result, atMs: Date.now() })
  stream.end()
}
