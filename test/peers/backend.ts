import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'

/**
 * The realtime backend with one account's conversations. Pages call its functions over HTTP, and hear over WebSockets
 * what their queries give after each change. The cloud hands out its tokens: let "POST /api/auth/sync-token" answer with
 * `grant()`.
 */
export interface BackendPeerOptions {
  /** More functions, by "group:name". */
  readonly functions?: Functions
}

// biome-ignore lint/suspicious/noExplicitAny: each function has arguments and records of its own
type Json = any
type Functions = Record<string, (args: Json) => unknown>

export type BackendPeer = Awaited<ReturnType<typeof startBackendPeer>>

export async function startBackendPeer({ functions = {} }: BackendPeerOptions = {}) {
  const calls: { path: string; args: Json }[] = []
  const faults: string[] = []
  const known: Functions = { ...nothingElse, ...conversationFunctions(), ...functions }
  let isReachable = true

  const run = (path: string, args: Json) => {
    if (!known[path]) faults.push(path)
    return known[path]?.(args) ?? null
  }

  const server = createServer(async (request, response) => {
    if (!isReachable) return request.destroy()
    response.setHeader('access-control-allow-origin', '*').setHeader('access-control-allow-headers', '*, authorization')
    if (request.method === 'OPTIONS') return response.end()
    const { path, args } = JSON.parse(Buffer.concat(await request.toArray()).toString())
    const isGood = isToken(request.headers.authorization)
    calls.push({ path, args })
    const answer = isGood ? { status: 'success', value: run(path, args) } : { status: 'error', errorMessage: 'Log in.' }
    response.writeHead(isGood ? 200 : 401, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
    if (request.url === '/api/mutation') tellAll()
  })
  const listeners = new Map<WebSocket, Listener>()
  const tellAll = () => {
    for (const listener of listeners.values()) listener.tell()
  }
  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket) => {
    if (!isReachable) return socket.terminate()
    listeners.set(socket, new Listener(socket, run))
    socket.on('close', () => listeners.delete(socket))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const convexUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    calls: calls as readonly { path: string; args: Json }[],
    grant: () => ({ token: makeToken(), accountId: 'acct_ada', expiresAtMs: Date.now() + LIFETIME_MS, convexUrl }),
    /** What another device of the account does. */
    mutate(path: string, args: Json) {
      run(path, args)
      tellAll()
    },
    /** False ends every connection and takes no new one. */
    setReachable(value: boolean) {
      isReachable = value
      if (!value) for (const socket of listeners.keys()) socket.terminate()
    },
    /** Fails when a function was called that the backend doesn't have. */
    async close() {
      for (const socket of listeners.keys()) socket.terminate()
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
      if (faults.length > 0) throw new Error(`The backend doesn't know:\n${faults.join('\n')}`)
    },
  }
}

const LIFETIME_MS = 3_600_000

/** Clients read in it when it ends. */
function makeToken(): string {
  const now = Math.floor(Date.now() / 1000)
  const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')
  return `${part({ alg: 'none' })}.${part({ iat: now, exp: now + LIFETIME_MS / 1000 })}.signed`
}

const isToken = (token = '') => token.endsWith('.signed')

/** One WebSocket, and the queries that it follows. */
class Listener {
  readonly #socket: WebSocket
  readonly #run: (path: string, args: Json) => unknown
  readonly #queries = new Map<number, { udfPath: string; args: Json[] }>()
  #version = { querySet: 0, identity: 0, ts: timestamp(0) }
  #ticks = 0
  #isOpen = false

  constructor(socket: WebSocket, run: (path: string, args: Json) => unknown) {
    this.#socket = socket
    this.#run = run
    socket.on('message', (data) => this.#hear(JSON.parse(data.toString())))
  }

  #hear({ type, baseVersion, newVersion, value, modifications = [] }: Json) {
    this.#isOpen = true // everybody begins with "Connect"
    if (type === 'Authenticate') return isToken(value) ? this.tell({ identity: baseVersion + 1 }) : this.#socket.close()
    for (const { type: change, queryId, ...query } of modifications) {
      if (change === 'Add') this.#queries.set(queryId, query)
      else this.#queries.delete(queryId)
    }
    if (type === 'ModifyQuerySet') this.tell({ querySet: newVersion })
  }

  tell(change: { querySet?: number; identity?: number } = {}) {
    if (!this.#isOpen) return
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
const timestamp = (tick: number) => Buffer.from(new BigUint64Array([BigInt(tick)]).buffer).toString('base64')

const nothing = () => null
/** The account has none of these, unless a test says so. */
const nothingElse: Functions = {
  ...{ 'accounts:getCreditStatus': nothing, 'accounts:me': nothing, 'github:getStatus': nothing },
  ...{ 'desktop:listHosts': nothing, 'environments:list': nothing, 'projects:list': nothing, 'teams:list': nothing },
}

function conversationFunctions(): Functions {
  const threads = new Map<string, Json>()
  const operations = new Set<string>()
  return {
    'conversations:list': () => [...threads.values()].map(({ conversation }) => conversation),
    'snapshots:getSessionSnapshot': ({ conversationId }) => threads.get(conversationId),
    'events:listEvents': ({ conversationId, afterSeq = 0 }) => threads.get(conversationId)?.events.slice(afterSeq),
    'events:appendStreamDelta': ({ conversationId, ...delta }) =>
      threads.get(conversationId)?.streamDeltas.push({ ...delta, createdMs: Date.now() }),
    'sync:applySync'({ operation, conversation: externalId, turn: turnId, title = '', userText, events: added }) {
      const { conversation = { externalId, title }, events = [] } = threads.get(externalId) ?? {}
      const isNew = !operations.has(operation)
      if (isNew) for (const event of added) events.push({ ...event, turnId, sequence: events.length + 1 })
      operations.add(operation)
      Object.assign(conversation, { lastEventSeq: events.length, updatedMs: Date.now() })
      const latestTurn = { turnId, state: userText ? 1 : 3, updatedMs: Date.now() }
      threads.set(externalId, { conversation, events, latestTurn, streamDeltas: [] })
      return { lastEventSeq: events.length }
    },
  }
}
