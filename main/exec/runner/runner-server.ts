import { timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { chmod, rm } from 'node:fs/promises'
import { createServer as createHttpServer, type IncomingMessage } from 'node:http'
import { createServer, type Server, type Socket } from 'node:net'
import { text } from 'node:stream/consumers'
import { type JsonRecord, parseRecord, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { type RunnerDescriptor, readLines, sendMessage } from './protocol.ts'

type Runner = Pick<RunnerDescriptor, 'runnerId' | 'version'> & { readonly bearerToken: string }

interface SocketHandlers {
  readonly onClient?: (socket: Socket) => void
  readonly onMessage: (socket: Socket, message: JsonRecord) => void
}

/** A socket that only listens to whoever knows the runner's secret. */
export class RunnerSocketServer {
  readonly #runner: Runner
  readonly #path: string
  readonly #handlers: SocketHandlers
  readonly #server: Server
  /**
   * Holds the sockets that haven't authenticated yet, too. `close` needs this wider set, since
   * closing a server leaves its open connections alone.
   */
  readonly #connections = new Set<Socket>()
  readonly clients = new Set<Socket>()

  constructor(runner: Runner, path: string, handlers: SocketHandlers) {
    this.#runner = runner
    this.#path = path
    this.#handlers = handlers
    this.#server = createServer((socket) => this.#welcome(socket))
  }

  async listen(): Promise<void> {
    // On Windows it is no file.
    const isFile = process.platform !== 'win32'
    // A file left by a runner that died would make `listen` fail because the address is in use.
    if (isFile) await rm(this.#path, { force: true })
    this.#server.listen(this.#path)
    // Rejects if the server emits `error` instead, so a failed start reaches the caller.
    await once(this.#server, 'listening')
    if (isFile) await chmod(this.#path, 0o600)
  }

  /** Ends the connections, and takes new ones. */
  release(): void {
    // `end` still sends what has been written. The socket stays in `#connections` until it closes.
    for (const client of this.clients) client.end()
    this.clients.clear()
  }

  /** Takes the socket's file away, too. */
  close(): void {
    this.#server.close()
    for (const socket of this.#connections) socket.destroy()
  }

  #welcome(socket: Socket): void {
    this.#connections.add(socket)
    socket.on('error', () => {}) // it closes
    socket.on('close', () => {
      this.#connections.delete(socket)
      this.clients.delete(socket)
    })
    let isKnown = false
    readLines(socket, (line) => {
      const message = parseRecord(line)
      // One chunk can hold several lines, and the rest are still handed over after the socket was
      // destroyed at an earlier one.
      if (!message || socket.destroyed) return
      if (isKnown) return this.#handlers.onMessage(socket, message)
      const { bearerToken, runnerId, version } = this.#runner
      isKnown = message.type === 'auth' && isSecret(textOf(message.bearerToken), bearerToken)
      if (!isKnown) {
        sendMessage(socket, { type: 'auth_error' })
        // Lets `auth_error` go out before the socket is destroyed.
        socket.destroySoon()
        return
      }
      this.clients.add(socket)
      // Must come before `onClient`: the other side takes the first message as the verdict, so an
      // event sent ahead of `auth_ok` would count as a refusal.
      sendMessage(socket, { type: 'auth_ok', runnerId, version })
      this.#handlers.onClient?.(socket)
    })
  }
}

interface HttpReply {
  readonly answer: object
  /** Done once the answer has been sent. */
  readonly afterwards?: () => void
}
/** By method and path: "POST /v1/shutdown". */
export type RunnerRoutes = Readonly<Record<string, (body: JsonRecord) => Promise<HttpReply>>>

/** For short questions without a connection. */
export async function serveRunnerHttp({ bearerToken }: Runner, routes: RunnerRoutes) {
  const reply = async (request: IncomingMessage): Promise<HttpReply & { readonly status: number }> => {
    const refuse = (status: number, error: string) => ({ status, answer: { ok: false, error } })
    if (!isSecret(request.headers.authorization, `Bearer ${bearerToken}`)) return refuse(401, 'Unauthorized')
    // The URL includes its query, so "/v1/health?x=1" doesn't match a route for "/v1/health".
    const route = routes[`${request.method} ${request.url}`]
    if (!route) return refuse(404, 'Not found')
    return { status: 200, ...(await route(parseRecord(await text(request)) ?? {})) }
  }
  const http = createHttpServer(async (request, response) => {
    const failed = (error: unknown) => ({ status: 500, answer: { ok: false, error: messageOf(error) } })
    const { status, answer, afterwards }: Awaited<ReturnType<typeof reply>> = await reply(request).catch(failed)
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(answer), afterwards)
  })
  // Port 0 lets the system choose a free one, which is read back below.
  http.listen(0, '127.0.0.1')
  await once(http, 'listening')
  const address = http.address()
  return { http, httpPort: typeof address === 'object' && address ? address.port : 0 }
}

function isSecret(said: string | undefined, secret: string): boolean {
  const [given, expected] = [Buffer.from(said ?? ''), Buffer.from(secret)]
  // `timingSafeEqual` throws for buffers of different length, so the lengths are compared first.
  return given.length === expected.length && timingSafeEqual(given, expected)
}
