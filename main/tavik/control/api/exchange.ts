/*
 * Reads a request into the plain form that the handlers use, and writes answers in two shapes: one
 * JSON text, or a stream of server-sent events. A stream sends its head as soon as it's
 * constructed, so a refusal with another status has to come before that.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import { readBody } from '../../../tools/mcp/host/http-exchange.ts'

/** A request as the routes read it. */
export interface ControlRequest {
  readonly method: string
  readonly path: string
  readonly query: URLSearchParams
  readonly headers: IncomingMessage['headers']
  /** Empty when the client sent no JSON object. */
  readonly body: JsonRecord
}

export async function readControlRequest(request: IncomingMessage, url: URL): Promise<ControlRequest> {
  const { headers, method = 'GET' } = request
  const content = await readBody(request)
  if (!content) throw new Error('Payload Too Large')
  const text = content.toString().trim()
  // A blank body counts as an empty record, while malformed JSON throws.
  const body = (text && recordOf(JSON.parse(text))) || {}
  return { method, path: url.pathname, query: url.searchParams, headers, body }
}

export function answerJson(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' })
  response.end(`${JSON.stringify(body)}\n`)
}

/** Events as they come, until the client goes or `end` is called. */
export class EventStream {
  readonly #response: ServerResponse

  constructor(response: ServerResponse) {
    this.#response = response
    response.writeHead(200, {
      'content-type': 'text/event-stream; charset=utf-8',
      'cache-control': 'no-cache',
      connection: 'keep-alive',
    })
  }

  /**
   * An arrow function in a field, so that `stream.send` can be handed over as a callback and keep
   * its `this`. Events that come after the end are dropped. `JSON.stringify` escapes line breaks,
   * which keeps each event on one `data:` line.
   */
  send = (event: object): void => {
    if (!this.#response.writableEnded) this.#response.write(`data: ${JSON.stringify(event)}\n\n`)
  }

  end(): void {
    if (!this.#response.writableEnded) this.#response.end('data: [DONE]\n\n')
  }
}
