/*
 * Listens on a Unix socket and passes HTTP requests and CONNECT tunnels on to the hosts that the
 * policy permits. A connection goes through fixed steps: its head is read and parsed, the host is
 * checked by name, the name is looked up, and the address found is checked again before anything
 * connects to it. After that, bytes are piped both ways until the sides end. Refusals by the
 * policy are answered with 403 and recorded, while malformed, oversized or unreachable requests
 * are answered but not recorded. The two lists and the set of open clients are shared by the
 * connections of one proxy.
 */
import { lookup } from 'node:dns/promises'
import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { connect, createServer, type Socket } from 'node:net'
import { messageOf } from '#shared/text/message-of.ts'
import { asError } from '../../base/as-error.ts'
import { blockedPlace, type CoworkEgressPolicy, refuseHost } from './egress-policy.ts'
import { VsockBridgeError } from './errors.ts'

/** The only way by which a virtual machine reaches the network. */
export interface CoworkEgressProxy {
  readonly socketPath: string
  /** In the order in which they were refused. */
  readonly blockedRequests: readonly { readonly host: string; readonly reason: string }[]
  /**
   * Recorded once both checks have passed and before connecting, so a host that then can't be
   * reached is listed too.
   */
  readonly allowedRequests: readonly { readonly host: string; readonly port: number }[]
  close(): Promise<void>
}

/**
 * In bytes, counted only while the end of the head hasn't been found.
 */
const longestHead = 65_536
const headEnd = '\r\n\r\n'

/** An HTTP proxy on a Unix socket. Each connection is good for one request. */
export async function startCoworkEgressProxy(
  socketPath: string,
  policy: CoworkEgressPolicy,
): Promise<CoworkEgressProxy> {
  const blockedRequests: { host: string; reason: string }[] = []
  const allowedRequests: { host: string; port: number }[] = []
  const clients = new Set<Socket>()

  async function serve(client: Socket): Promise<void> {
    const received = await readHead(client)
    if (!received) return refuse(client, '431 Request Header Fields Too Large', 'unknown', 'oversize_header')
    const request = parseProxyRequestHead(received.head)
    if (!request) return refuse(client, '400 Bad Request', 'unknown', 'malformed_proxy_request')
    const { host, port } = request
    const block = (reason: string) => {
      blockedRequests.push({ host, reason })
      refuse(client, '403 Forbidden', host, reason)
    }
    const refusal = refuseHost(host, policy)
    if (refusal) return block(refusal)
    const address = await addressOf(host)
    // The failed lookup comes back as a value, so that the client gets a 502 with the reason. A
    // throw would end in the catch below, which just drops the connection.
    if (address instanceof Error) {
      return refuse(client, '502 Bad Gateway', host, `dns_or_connect_failed:${address.message}`)
    }
    // A name of the internet may lead to this computer.
    const blocked = blockedPlace(address, policy)
    if (blocked) return block(`dns_rebind_blocked_${blocked}`)
    // The client may have left during the lookup. Its `close` event may be over by then, and
    // nothing would destroy the upstream socket.
    if (client.destroyed) return
    allowedRequests.push({ host, port })

    // Connects to the address that was checked, not to the name, since a second lookup could give
    // another one. Half-open sockets let a client end its side and still get the answer.
    const upstream = connect({ host: address, port, allowHalfOpen: true })
    client.once('close', () => upstream.destroy())
    upstream.once('error', (error) => {
      // Once bytes have passed, a 502 would land in the middle of somebody else's answer or
      // tunnel.
      if (upstream.bytesRead > 0 || client.bytesWritten > 0) client.destroy()
      else refuse(client, '502 Bad Gateway', host, `upstream_error:${error.message}`)
    })
    upstream.once('connect', () => {
      if (request.forward) upstream.write(request.forward)
      else client.write(`HTTP/1.1 200 Connection Established${headEnd}`)
      // These bytes came in along with the head, so they must go out before the pipe adds later
      // ones.
      upstream.write(received.rest)
      client.pipe(upstream).pipe(client)
    })
  }

  const server = createServer({ allowHalfOpen: true }, (client) => {
    clients.add(client)
    client.once('close', () => clients.delete(client))
    client.on('error', () => client.destroy())
    serve(client).catch(() => client.destroy())
  })
  await rm(socketPath, { force: true })
  await once(server.listen(socketPath), 'listening').catch((error) => {
    throw asError(VsockBridgeError, error)
  })
  return {
    socketPath,
    blockedRequests,
    allowedRequests,
    async close() {
      // The server's `close` event waits for open connections, so a tunnel left open would hold it
      // up.
      for (const client of clients) client.destroy()
      if (server.listening) await once(server.close(), 'close')
      await rm(socketPath, { force: true })
    },
  }
}

interface ProxyRequest {
  readonly host: string
  readonly port: number
  /** What the other side gets of the head; nothing for a tunnel. */
  readonly forward?: string
}

/** Undefined when it names no host. */
export function parseProxyRequestHead(head: string): ProxyRequest | undefined {
  const [first = '', ...headers] = head.split('\r\n')
  const [method = '', target = '', version] = first.trim().split(/\s+/)
  if (!version) return undefined
  // `CONNECT example.org:8443 HTTP/1.1` gives host `example.org`, port 8443 and no `forward`,
  // which makes it a tunnel.
  if (method.toUpperCase() === 'CONNECT') return readAuthority(`https://${target}`, 443)
  const isWhole = /^https?:\/\//i.test(target)
  const named = headers.find((line) => /^host:/i.test(line))?.slice(5)
  if (!isWhole && !named?.trim()) return undefined
  const place = isWhole ? target : `http://${named?.trim()}`
  const authority = readAuthority(place, /^https/i.test(place) ? 443 : 80)
  const url = URL.parse(place)
  if (!authority || !url) return undefined
  const path = isWhole ? url.pathname + url.search : target.replace(/^(?!\/)/, '/')
  const kept = headers.filter((line) => !/^(proxy-)?connection:/i.test(line))
  const lines = [`${method.toUpperCase()} ${path} ${version}`, ...kept, 'Connection: close']
  return { ...authority, forward: lines.join('\r\n') + headEnd }
}

function readAuthority(address: string, usualPort: number) {
  const url = URL.parse(address)
  return url?.hostname ? { host: url.hostname.replace(/^\[|\]$/g, ''), port: Number(url.port) || usualPort } : undefined
}

/** Nothing when the head is too long. What follows the head stays in the connection. */
async function readHead(client: Socket): Promise<{ readonly head: string; readonly rest: Buffer } | undefined> {
  let received = Buffer.alloc(0)
  // Leaving the loop would otherwise destroy the socket, which is still needed for the answer.
  for await (const chunk of client.iterator({ destroyOnReturn: false })) {
    received = Buffer.concat([received, chunk])
    // Searches all that has come so far, as the blank line may be split between two chunks.
    const end = received.indexOf(headEnd)
    if (end >= 0) return { head: received.toString('utf8', 0, end), rest: received.subarray(end + headEnd.length) }
    if (received.length > longestHead) return undefined
  }
  throw new Error('The client has gone before its request was whole.')
}

async function addressOf(host: string): Promise<string | Error> {
  try {
    return (await lookup(host)).address
  } catch (error) {
    return new Error(messageOf(error), { cause: error })
  }
}

function refuse(client: Socket, status: string, host: string, verdict: string): void {
  const body = `Vantrel vsock egress blocked (${host}): ${verdict}\n`
  const lines = [
    `HTTP/1.1 ${status}`,
    'Content-Type: text/plain; charset=utf-8',
    `Content-Length: ${Buffer.byteLength(body)}`,
    `X-VX-Egress-Verdict: ${verdict}`,
    'Connection: close',
  ]
  client.end(lines.join('\r\n') + headEnd + body)
  client.resume() // else the end of what it still sends is never seen
}
