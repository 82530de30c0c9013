import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'

/**
 * The realtime backend with one account's conversations. Pages call its functions over HTTP, and hear over WebSockets
 * what their queries give after each change. Its tokens are handed out by the cloud: let "POST /api/auth/sync-token"
 * answer with `grant()`.
 */
export interface BackendPeerOptions {
  /** More functions, by "group:name". */
  readonly functions?: Functions
  /** Sees each call first; true drops its connection. */
  readonly isLost?: () => boolean
}

// biome-ignore lint/suspicious/noExplicitAny: each function has its own
type Args = any
type Functions = Record<string, (args: Args) => unknown>

export type BackendPeer = Awaited<ReturnType<typeof startBackendPeer>>

export async function startBackendPeer({ functions = {}, isLost = () => false }: BackendPeerOptions = {}) {
  const calls: { path: string; args: Args }[] = []
  const faults: string[] = []
  const listeners = new Set<Listener>()
  const all: Functions = { ...Object.fromEntries(emptyQueries.map((path) => [path, () => null])) }
  Object.assign(all, conversationFunctions(), functions)

  const run = (path: string, args: Args) => {
    if (!all[path]) faults.push(path)
    return all[path]?.(args) ?? null
  }

  const server = createServer(async (request, response) => {
    if (isLost()) return request.destroy()
    response.setHeader('access-control-allow-origin', '*').setHeader('access-control-allow-headers', '*, authorization')
    if (request.method === 'OPTIONS') return response.end()
    const { path, args } = JSON.parse(Buffer.concat(await request.toArray()).toString())
    const isGood = isToken(request.headers.authorization?.replace('Bearer ', ''))
    calls.push({ path, args })
    const answer = isGood ? { status: 'success', value: run(path, args) } : { status: 'error', errorMessage: 'Log in.' }
    response.writeHead(isGood ? 200 : 401, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
    if (request.url === '/api/mutation') for (const listener of listeners) listener.tell()
  })
  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket) => {
    if (isLost()) return socket.terminate()
    const listener = new Listener(socket, run)
    listeners.add(listener)
    socket.on('close', () => listeners.delete(listener))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    origin,
    calls: calls as readonly { path: string; args: Args }[],
    /** What another device of the account does. */
    mutate(path: string, args: Args) {
      run(path, args)
      for (const listener of listeners) listener.tell()
    },
    /** Ends every connection, as a lost network does. */
    hangUp() {
      for (const socket of sockets.clients) socket.terminate()
    },
    grant: () => ({
      token: makeToken(),
      accountId: 'acct_ada',
      expiresAtMs: Date.now() + LIFETIME_MS,
      convexUrl: origin,
    }),
    /** Fails when a function was called that the backend doesn't have. */
    async close() {
      for (const socket of sockets.clients) socket.terminate()
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
      if (faults.length > 0) throw new Error(`The backend doesn't know:\n${faults.join('\n')}`)
    },
  }
}

/** What the account has nothing of, unless a test says so. */
const emptyQueries = [
  ...['accounts:getCreditStatus', 'accounts:me', 'desktop:listHosts', 'environments:list'],
  ...['github:getStatus', 'projects:list', 'teams:get', 'teams:list'],
]

const LIFETIME_MS = 3_600_000

/** Clients read from it when it ends. */
function makeToken(): string {
  const now = Math.floor(Date.now() / 1000)
  const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')
  return `${part({ alg: 'none' })}.${part({ iat: now, exp: now + LIFETIME_MS / 1000 })}.signed`
}

const isToken = (token = '') => token.endsWith('.signed')

/** One WebSocket, and the queries that it follows. */
class Listener {
  readonly #socket: WebSocket
  readonly #run: (path: string, args: Args) => unknown
  readonly #queries = new Map<number, { udfPath: string; args: Args[] }>()
  #version = { querySet: 0, identity: 0, ts: timestamp(0) }
  #ticks = 0

  constructor(socket: WebSocket, run: (path: string, args: Args) => unknown) {
    this.#socket = socket
    this.#run = run
    socket.on('message', (data) => this.#hear(JSON.parse(data.toString())))
  }

  #hear(message: Args) {
    if (message.type === 'Authenticate') {
      if (message.tokenType === 'User' && !isToken(message.value)) return this.#socket.terminate()
      this.tell({ identity: message.baseVersion + 1 })
    }
    if (message.type !== 'ModifyQuerySet') return
    for (const { type, queryId, ...query } of message.modifications) {
      if (type === 'Add') this.#queries.set(queryId, query)
      else this.#queries.delete(queryId)
    }
    this.tell({ querySet: message.newVersion })
  }

  tell(change: Partial<{ querySet: number; identity: number }> = {}) {
    const startVersion = this.#version
    this.#version = { ...startVersion, ...change, ts: timestamp(++this.#ticks) }
    const modifications = [...this.#queries].map(([queryId, { udfPath, args }]) => {
      const value = this.#run(udfPath, args[0])
      return { type: 'QueryUpdated', queryId, value, logLines: [], journal: null }
    })
    this.#socket.send(JSON.stringify({ type: 'Transition', startVersion, endVersion: this.#version, modifications }))
  }
}

/** Eight bytes, the lowest first. */
function timestamp(tick: number): string {
  const bytes = Buffer.alloc(8)
  bytes.writeUInt32LE(tick)
  return bytes.toString('base64')
}

/** The functions with which conversations are written and read. */
function conversationFunctions(): Functions {
  const threads = new Map<string, { conversation: Args; events: Args[]; streamDeltas: Args[]; latestTurn: Args }>()
  const done = new Set<string>()
  const threadOf = (externalId: string) => {
    const thread = threads.get(externalId) ?? {
      conversation: { externalId, title: '', lastEventSeq: 0, updatedMs: 0 },
      ...{ events: [], streamDeltas: [], latestTurn: null },
    }
    threads.set(externalId, thread)
    return thread
  }
  return {
    'conversations:list': () => [...threads.values()].map(({ conversation }) => conversation),
    'snapshots:getSessionSnapshot': ({ conversationId }) => threads.get(conversationId) ?? null,
    'events:listEvents': ({ conversationId, afterSeq = 0 }) => threadOf(conversationId).events.slice(afterSeq),
    'events:appendStreamDelta': ({ conversationId, ...delta }) =>
      threadOf(conversationId).streamDeltas.push({ ...delta, createdMs: Date.now() }),
    'sync:applySync'({ operation, conversation: id, turn: turnId, title, workspace, userText, events }) {
      const thread = threadOf(id)
      const replayed = done.has(operation)
      if (!replayed)
        for (const event of events) thread.events.push({ ...event, turnId, sequence: thread.events.length + 1 })
      done.add(operation)
      const [lastEventSeq, updatedMs] = [thread.events.length, Date.now()]
      Object.assign(thread.conversation, { lastEventSeq, updatedMs, workspace, ...(title && { title }) })
      thread.latestTurn = { turnId, state: userText ? 1 : 3, createdMs: updatedMs, updatedMs }
      thread.streamDeltas = []
      return { conversation: id, lastEventSeq, replayed }
    },
  }
}
