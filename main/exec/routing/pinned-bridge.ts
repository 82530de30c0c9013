/*
 * Runs a small HTTP server on the loopback address that passes requests on to one origin through
 * the `send` it was given. A caller has to show the random token made when the bridge opened, or
 * gets a 403. The body of a request is collected whole before it goes out, while the answer is
 * streamed back as it comes.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { LoopbackBridge } from '../tunnel/transport.ts'

const tokenHeader = 'x-vx-bridge-token'

/** An address on this computer by which those who can't use a fetch of their own reach `origin` through `send`. */
export async function openPinnedBridge(
  origin: string,
  send: typeof fetch,
): Promise<LoopbackBridge & { readonly close: () => void }> {
  const authToken = randomBytes(32).toString('hex')
  const server = createServer((incoming, outgoing) => {
    // A missing token becomes an empty text, which never has the length of the real one.
    if (isToken(textOf(incoming.headers[tokenHeader]) ?? '', authToken)) void carry(incoming, outgoing, origin, send)
    else sendJson(outgoing, 403, { ok: false, code: 'bridge_auth_required' })
  })
  // Port 0 lets the system pick a free one, and `unref` lets the program end while the bridge is
  // still open.
  server.listen(0, '127.0.0.1').unref()
  // The port is known only once the server listens.
  await once(server, 'listening')
  const address = server.address()
  const port = typeof address === 'object' ? address?.port : undefined
  return {
    baseUrl: `http://127.0.0.1:${port}`,
    authHeaderName: tokenHeader,
    authToken,
    close() {
      server.close()
      // `close` alone takes no new connections but leaves running answers open; this ends them
      // too.
      server.closeAllConnections()
    },
  }
}

const isToken = (given: string, token: string) =>
  given.length === token.length && timingSafeEqual(Buffer.from(given), Buffer.from(token))

/**
 * Left out in both directions. They describe a single connection or the length of its message, and
 * the token is only for the bridge, so the host doesn't get it.
 */
const notCarried = new Set(['host', 'connection', 'content-length', 'transfer-encoding', tokenHeader])

async function carry(incoming: IncomingMessage, outgoing: ServerResponse, origin: string, send: typeof fetch) {
  const hangUp = new AbortController()
  // When the caller goes away, the request to the host is ended as well.
  outgoing.once('close', () => hangUp.abort())
  try {
    const { headers, method = 'GET', url = '/' } = incoming
    const body = Buffer.concat(await incoming.toArray())
    // `url` is the path with its query, so it can be put right behind the origin.
    const response = await send(origin + url, {
      method,
      headers: Object.entries(headers).flatMap(([name, value]): [string, string][] =>
        notCarried.has(name) || value === undefined ? [] : [[name, [value].flat().join(', ')]],
      ),
      ...(method !== 'GET' && method !== 'HEAD' && { body }),
      signal: hangUp.signal,
    })
    const carried = [...response.headers].filter(([name]) => !notCarried.has(name))
    outgoing.writeHead(response.status, Object.fromEntries(carried))
    // Waits until the answer is through, so that a break in the middle reaches the `catch` below.
    if (response.body) await pipeline(response.body, outgoing)
    else outgoing.end()
  } catch (error) {
    // In the middle of an answer a clean end would look like a whole one.
    if (outgoing.headersSent) outgoing.destroy()
    else sendJson(outgoing, 502, { ok: false, code: 'spki_bridge_error', error: messageOf(error) })
  }
}

function sendJson(response: ServerResponse, status: number, content: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(content))
}
