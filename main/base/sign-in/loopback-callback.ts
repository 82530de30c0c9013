import { once } from 'node:events'
import { createServer, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

/** What the person's browser gets for a request: a page, or a plain text. */
export type CallbackAnswer = { status: number; html: string } | { status: number; text: string }

export interface LoopbackCallback {
  port: number
  /** `http://127.0.0.1:<port>` */
  origin: string
  /** Takes no more requests. Those that came before still get their answer. */
  close(): void
}

/**
 * A small server on this machine to which a sign-in page sends the person's browser back. Any website can call it too:
 * check the state that came with the request before anything else of it is used or shown.
 */
export async function startLoopbackCallback(options: {
  answer(url: URL, method: string): CallbackAnswer | Promise<CallbackAnswer>
  /** Used when it's free; else, as without one, the system chooses. */
  preferredPort?: number
}): Promise<LoopbackCallback> {
  const server = createServer(async (request, response) => {
    const url = URL.parse(request.url ?? '', 'http://127.0.0.1')
    if (url?.pathname === '/favicon.ico') return reply(response, 204)
    if (!url) return reply(response, 400)
    try {
      const answer = await options.answer(url, request.method ?? 'GET')
      if ('html' in answer) reply(response, answer.status, 'text/html', answer.html)
      else reply(response, answer.status, 'text/plain', answer.text)
    } catch {
      reply(response, 500)
    }
  })
  const { preferredPort = 0 } = options
  await listen(server, preferredPort).catch((error) => {
    if (preferredPort === 0) throw error
    return listen(server, 0)
  })
  const { port } = server.address() as AddressInfo
  return { port, origin: `http://127.0.0.1:${port}`, close: () => server.close() }
}

async function listen(server: Server, port: number) {
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
}

function reply(response: ServerResponse, status: number, type?: string, body?: string) {
  // A connection that stayed open would keep the server from closing.
  response.writeHead(status, {
    'cache-control': 'no-store',
    connection: 'close',
    ...(type && { 'content-type': `${type}; charset=utf-8` }),
  })
  response.end(body)
}
