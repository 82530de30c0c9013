import { createHash, timingSafeEqual, X509Certificate } from 'node:crypto'
import { once } from 'node:events'
import { request as sendRequest } from 'node:http'
import { isIPv4 } from 'node:net'
import { Readable } from 'node:stream'
import { connect, type TLSSocket } from 'node:tls'
import { Data } from 'effect'
import { asError } from '../../base/as-error.ts'

/** Why a request to a host on the internet came to nothing. */
export class RemoteQwen4ClientError extends Data.TaggedError('RemoteQwen4ClientError')<{
  readonly message: string
  readonly cause?: unknown
}> {}

/**
 * A fetch for hosts on the internet whose key is known beforehand. Every request has a connection of its own, and nothing
 * is sent before the host has shown that key. `rejectUnauthorized: false` is for certificates that nobody else vouches for.
 */
export function createPinnedHttpsFetch(pin: string, { rejectUnauthorized = true } = {}): typeof fetch {
  const expected = normalizeSpkiPin(pin)
  return async (input, init) => {
    const request = new Request(input, init)
    const url = new URL(request.url)
    if (url.protocol !== 'https:') throw failure(`Pinned HTTPS client refused non-HTTPS scheme "${url.protocol}".`)
    const { signal } = request
    if (signal.aborted) throw aborted()
    const hasBody = request.method !== 'GET' && request.method !== 'HEAD'
    const body = hasBody ? Buffer.from(await request.arrayBuffer()) : undefined

    const host = url.hostname.replace(/^\[|\]$/g, '')
    const socket = connect({
      host,
      port: Number(url.port) || 443,
      rejectUnauthorized,
      ...(!isIPv4(host) && !host.includes(':') && { servername: host }),
    })
    const hangUp = () => socket.destroy(aborted())
    signal.addEventListener('abort', hangUp, { once: true })
    socket.once('close', () => signal.removeEventListener('abort', hangUp))
    try {
      await once(socket, 'secureConnect')
      checkPin(socket, host, expected)
      return await exchange(socket, url, request, body)
    } catch (error) {
      socket.destroy()
      throw signal.aborted ? aborted() : asError(RemoteQwen4ClientError, error)
    }
  }
}

const failure = (message: string) => new RemoteQwen4ClientError({ message })
const aborted = () => new DOMException('Request aborted.', 'AbortError')

/** Takes `sha256/<base64>`, as browsers and servers write it, or hex. Gives 64 lower-case hex digits. */
export function normalizeSpkiPin(pin: string): string {
  const digest = pin.trim().replace(/^sha256[:/]/i, '')
  if (/^[0-9a-f]{64}$/i.test(digest)) return digest.toLowerCase()
  const bytes = /^[\w+/-]+=*$/.test(digest) ? Buffer.from(digest, 'base64') : Buffer.alloc(0)
  if (bytes.length === 32) return bytes.toString('hex')
  throw new Error('Invalid TLS SPKI SHA-256 pin (expected 64-hex or 32-byte base64 digest).')
}

/** Of the key alone, so that the host may renew its certificate. */
export function spkiSha256OfPeerCertificate(socket: TLSSocket): string {
  const { raw } = socket.getPeerCertificate()
  if (!raw) throw new Error('TLS peer certificate missing raw/pubkey material for SPKI pin check.')
  const key = new X509Certificate(raw).publicKey.export({ type: 'spki', format: 'der' })
  return createHash('sha256').update(key).digest('hex')
}

function checkPin(socket: TLSSocket, host: string, expected: string): void {
  const shown = spkiSha256OfPeerCertificate(socket)
  if (timingSafeEqual(Buffer.from(shown), Buffer.from(expected))) return
  const [wanted, got] = [expected.slice(0, 16), shown.slice(0, 16)]
  throw new Error(`TLS SPKI pin mismatch for ${host}: expected ${wanted}..., got ${got}...`)
}

async function exchange(socket: TLSSocket, url: URL, { headers, method }: Request, body?: Buffer): Promise<Response> {
  const outgoing = sendRequest({
    createConnection: () => socket,
    method,
    path: url.pathname + url.search,
    headers: {
      ...Object.fromEntries(headers),
      host: url.host,
      connection: 'close',
      ...(body && { 'content-length': body.length }),
    },
  })
  outgoing.end(body)
  const [incoming] = await once(outgoing, 'response')
  outgoing.on('error', () => {}) // from now on whoever reads the answer hears of it
  const { headers: told, statusCode: status = 502, statusMessage: statusText } = incoming
  const answer = new Headers()
  for (const [name, value] of Object.entries(told)) answer.set(name, [value].flat().join(', '))
  const isEmpty = [204, 205, 304].includes(status) || method === 'HEAD'
  if (isEmpty) incoming.resume()
  const stream = isEmpty ? null : (Readable.toWeb(incoming) as ReadableStream<Uint8Array>)
  return new Response(stream, { status, statusText, headers: answer })
}
