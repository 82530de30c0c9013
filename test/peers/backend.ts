/*
 * Answers the contract's functions from memory, over HTTP and WebSockets on one loopback port.
 * HTTP calls, followed queries and `mutate` all go through `run`, which notes a call that doesn't
 * fit the contract but still answers it. After a mutation each open `Listener` runs its queries
 * again and sends the results. The noted faults come out only in `close`, so a test has to await
 * it. Conversations and device keys belong to one peer, while the count behind document ids is
 * shared by the whole module.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Schema } from 'effect'
import { type WebSocket, WebSocketServer } from 'ws'
import { CloudBackendSpec } from '../../renderer/cloud/contract/cloud-backend.ts'
import type { BackendFunction } from '../../renderer/cloud/contract/define.ts'
import { LocalE2eeRegistry } from '../../renderer/e2ee/devices/local-registry.ts'

/**
 * The realtime backend with one account's conversations. Pages call its functions over HTTP, and hear over WebSockets
 * what their queries give after each change. The cloud hands out its tokens: let "POST /api/auth/sync-token" answer with
 * `grant()`.
 */
export interface BackendPeerOptions {
  /** More functions, by "group:name". */
  readonly functions?: Functions
  /** Sees each call over HTTP first. What it gives is answered in the backend's place. */
  readonly intercept?: (path: string, args: Json) => { readonly status: number; readonly body: string } | undefined
}

// biome-ignore lint/suspicious/noExplicitAny: each function has arguments and records of its own
type Json = any
/**
 * Over HTTP a function may return a promise, because `outcomeOf` awaits it. A query that is
 * followed over a WebSocket must return a plain value, because `tell` puts the result straight
 * into JSON.
 */
type Functions = Record<string, (args: Json) => unknown>

export type BackendPeer = Awaited<ReturnType<typeof startBackendPeer>>

export async function startBackendPeer({ functions = {}, intercept }: BackendPeerOptions = {}) {
  const calls: { path: string; args: Json }[] = []
  const faults: string[] = []
  // Later entries win, so a test's own functions replace the built-in ones of the same name.
  const known: Functions = { ...nothingElse, ...conversationFunctions(), ...keyFunctions(), ...functions }
  let isReachable = true

  // A function that a test adds must be in the contract too, or `faultOf` reports it. A fault
  // doesn't stop the call: the function still gets the arguments. A missing result becomes null,
  // since JSON would drop an undefined `value`.
  const run = (path: string, args: Json) => {
    const fault = known[path] ? faultOf(path, args) : 'not known here'
    if (fault) faults.push(`${path}: ${fault}`)
    return known[path]?.(args) ?? null
  }

  const server = createServer(async (request, response) => {
    // Dropping the connection gives the client a network error instead of an HTTP status.
    if (!isReachable) return request.destroy()
    // In CORS the wildcard doesn't cover `authorization`, so it has to be named.
    response.setHeader('access-control-allow-origin', '*').setHeader('access-control-allow-headers', '*, authorization')
    // A preflight has no body, and parsing an empty one as JSON would throw.
    if (request.method === 'OPTIONS') return response.end()
    const { path, args } = JSON.parse(Buffer.concat(await request.toArray()).toString())
    const other = intercept?.(path, args)
    if (other) return response.writeHead(other.status).end(other.body)
    const isGood = isToken(request.headers.authorization)
    calls.push({ path, args })
    // A function that throws still leads to status 200, with the error in the body. Only a bad
    // token gives 401, and then the function isn't run, though the call is in `calls`.
    const answer = isGood ? await outcomeOf(() => run(path, args)) : { status: 'error', errorMessage: 'Log in.' }
    response.writeHead(isGood ? 200 : 401, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
    // This also follows a mutation that failed; listeners then hear their current values under a
    // new timestamp.
    if (request.url === '/api/mutation') tellAll()
  })
  const listeners = new Map<WebSocket, Listener>()
  const tellAll = () => {
    for (const listener of listeners.values()) listener.tell()
  }
  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket) => {
    if (!isReachable) return socket.terminate()
    // Followed queries are checked like any call, and a wrong one adds a fault each time it is run
    // again.
    listeners.set(socket, new Listener(socket, run))
    socket.on('close', () => listeners.delete(socket))
  })
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const convexUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    calls: calls as readonly { path: string; args: Json }[],
    grant: () => ({ token: makeToken(), accountId: ACCOUNT, expiresAtMs: Date.now() + LIFETIME_MS, convexUrl }),
    /** What another device of the account does. */
    mutate(path: string, args: Json) {
      // Needs no token and isn't added to `calls`. If the function throws, the error reaches the
      // test and listeners aren't told.
      run(path, args)
      tellAll()
    },
    /** False ends every connection and takes no new one. */
    setReachable(value: boolean) {
      // Set before the sockets end, so that a client which reconnects at once is already turned
      // away.
      isReachable = value
      if (!value) for (const socket of listeners.keys()) socket.terminate()
    },
    /** Fails when a function was called that the backend doesn't have, or with other arguments than it takes. */
    async close() {
      // `closeAllConnections` leaves out connections upgraded to WebSockets, and `server.close`
      // would wait for them.
      for (const socket of listeners.keys()) socket.terminate()
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
      // Thrown last, so that the port is free even when the test fails.
      if (faults.length > 0) throw new Error(`The backend was called wrongly:\n${faults.join('\n')}`)
    },
  }
}

const contract: Readonly<Record<string, { readonly functions: Readonly<Record<string, BackendFunction>> }>> =
  CloudBackendSpec

/** What is wrong with a call, in words. */
function faultOf(path: string, args: unknown): string | undefined {
  // "sync:applySync" gives group "sync" and name "applySync". A path without a colon gets an empty
  // name.
  const [group = '', name = ''] = path.split(':')
  const called = contract[group]?.functions[name]
  if (called?.kind !== 'query' && called?.kind !== 'mutation') return 'no public function'
  try {
    // By default Effect ignores unknown properties; as errors they reveal a misspelt argument such
    // as `archive`.
    Schema.decodeUnknownSync(called.args, { onExcessProperty: 'error' })(args)
  } catch (error) {
    return (error as Error).message
  }
}

/** A refusal is a record with a `_tag`. */
async function outcomeOf(call: () => unknown): Promise<object> {
  try {
    return { status: 'success', value: await call() }
  } catch (error) {
    // The rest takes only own enumerable fields, so `stack` stays out. `_tag` is read by name
    // because it may sit on the prototype, where the rest would miss it. An error with `_tag:
    // 'Full'` and `limit: 3` gives `errorData` of `{ limit: 3, _tag: 'Full' }`.
    const { message, _tag, ...fields } = error as Error & { _tag?: string }
    return { status: 'error', errorMessage: message, errorData: { ...fields, _tag } }
  }
}

const LIFETIME_MS = 3_600_000

/** Clients read in it when it ends. */
function makeToken(): string {
  // JWT times are in seconds, so the lifetime of 3,600,000 ms becomes 3600 in `exp`.
  const now = Math.floor(Date.now() / 1000)
  const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')
  return `${part({ alg: 'none' })}.${part({ iat: now, exp: now + LIFETIME_MS / 1000 })}.signed`
}

/**
 * Only the ending is compared, which suits both the header with "Bearer " in front and the bare
 * token from a WebSocket. A missing header counts as an empty string and is refused.
 */
const isToken = (token = '') => token.endsWith('.signed')

/** One WebSocket, and the queries that it follows. */
class Listener {
  readonly #socket: WebSocket
  readonly #run: (path: string, args: Json) => unknown
  readonly #queries = new Map<number, { udfPath: string; args: Json[] }>()
  /**
   * Where the last transition ended. The next one must start there, so only `tell` replaces it.
   */
  #version = { querySet: 0, identity: 0, ts: timestamp(0) }
  #ticks = 0
  #isOpen = false

  constructor(socket: WebSocket, run: (path: string, args: Json) => unknown) {
    this.#socket = socket
    this.#run = run
    socket.on('message', (data) => this.#hear(JSON.parse(data.toString())))
  }

  /**
   * `modifications` defaults to an empty list, so "Connect" passes through without a reply.
   */
  #hear({ type, baseVersion, newVersion, value, modifications = [] }: Json) {
    this.#isOpen = true // everybody begins with "Connect"
    // The client's `baseVersion` of 0 is answered with identity 1. The followed queries go out
    // again with it.
    if (type === 'Authenticate') return isToken(value) ? this.tell({ identity: baseVersion + 1 }) : this.#socket.close()
    for (const { type: change, queryId, ...query } of modifications) {
      if (change === 'Add') this.#queries.set(queryId, query)
      else this.#queries.delete(queryId)
    }
    // Sent even when no query is left, because the client waits for its `newVersion` to be
    // confirmed.
    if (type === 'ModifyQuerySet') this.tell({ querySet: newVersion })
  }

  /**
   * Without `change` only the timestamp moves on, as after a mutation. With `{ querySet: 1 }` on a
   * fresh socket, the transition runs from query set 0 at tick 0 to query set 1 at tick 1.
   */
  tell(change: { querySet?: number; identity?: number } = {}) {
    if (!this.#isOpen) return
    const startVersion = this.#version
    this.#version = { ...startVersion, ...change, ts: timestamp(++this.#ticks) }
    // Every followed query runs again, whether or not its data changed. One that throws becomes
    // "QueryFailed" and doesn't keep the others from their updates.
    const modifications = [...this.#queries].map(([queryId, { udfPath, args }]) => {
      const told = { queryId, logLines: [], journal: null }
      try {
        return { type: 'QueryUpdated', ...told, value: this.#run(udfPath, args[0]) }
      } catch (error) {
        return { type: 'QueryFailed', ...told, errorMessage: (error as Error).message }
      }
    })
    this.#socket.send(JSON.stringify({ type: 'Transition', startVersion, endVersion: this.#version, modifications }))
  }
}

/** Eight bytes, the lowest first. */
const timestamp = (tick: number) => Buffer.from(new BigUint64Array([BigInt(tick)]).buffer).toString('base64')

const ACCOUNT = 'acct_ada'
const nothing = () => null
const none = () => []

/** The account has none of these, unless a test says so. */
const nothingElse: Functions = {
  'desktop:heartbeatHost': () => null,
  'accounts:getCreditStatus': () => ({
    accountId: ACCOUNT,
    balanceUsdMicros: 0,
    starterClaimed: false,
    starterGrant: null,
    starterClaimsUsed: 0,
    starterClaimsCap: 50,
    starterCapReached: false,
    nearestExpiryMs: null,
    updatedMs: Date.now(),
  }),
  'accounts:me': () => ({ accountId: ACCOUNT, sid: 'session', trust: 'full', profile: null }),
  'github:getStatus': nothing,
  'desktop:listHosts': none,
  'environments:list': none,
  'projects:list': none,
  'teams:list': () => ({ teams: [], pendingInvitations: [] }),
}

/** The registry of the account's encrypted devices. */
function keyFunctions(): Functions {
  const registry = LocalE2eeRegistry(ACCOUNT)
  // Left out of the table, so a call to it is reported as not known here. The others are called
  // through the table, so `this` isn't the registry in them.
  const { applyEncryptedSync: _, ...calls } = registry
  return Object.fromEntries(Object.entries(calls).map(([name, call]) => [`e2eeDevices:${name}`, call as Functions['']]))
}

function conversationFunctions(): Functions {
  const threads = new Map<string, Json>()
  // Replies by operation, which make a repeated write harmless.
  const taken = new Map<string, Json>()
  return {
    'conversations:list': ({ archived, limit }) =>
      [...threads.values()]
        .flatMap(({ conversation }) => (conversation.archived === archived ? conversation : []))
        .toSorted((a, b) => b.updatedMs - a.updatedMs)
        .slice(0, limit),
    'conversations:updateMeta': ({ externalId, ...change }) =>
      Object.assign(threads.get(externalId).conversation, change),
    'snapshots:getSessionSnapshot': ({ conversationId }) => threads.get(conversationId) ?? noThread,
    'events:listEvents': ({ conversationId, afterSeq = 0 }) =>
      threads.get(conversationId)?.events.slice(afterSeq) ?? [],
    'events:appendStreamDelta'({ conversationId, ...delta }) {
      const { streamDeltas } = threads.get(conversationId) ?? noThread
      // Numbers start at 1, and start again after each sync, which empties `streamDeltas`.
      const stored = makeDoc({ conversationId, deltaSeq: streamDeltas.length + 1, ...delta })
      streamDeltas.push(stored)
      return stored
    },
    'sync:applySync'(write) {
      const { operation, conversation: externalId, turn = '' } = write
      // Comes before any change: a repeated first write with one event still says revision 1 and
      // `lastEventSeq` 1.
      if (taken.has(operation)) return { ...taken.get(operation), replayed: true }
      // Title, device and workspace are taken from the first write only; later ones keep the
      // conversation as it is.
      const thread = threads.get(externalId) ?? { conversation: makeConversation(write), events: [] }
      // The first event gets 1, so a sequence equals the count of events up to it. `listEvents`
      // relies on that: `slice(1)` skips just event 1.
      for (const event of write.events ?? []) thread.events.push(makeEvent(write, event, thread.events.length + 1))
      const { conversation, events } = thread
      conversation.revision++
      Object.assign(conversation, { lastEventSeq: events.length, updatedMs: Date.now() })
      threads.set(externalId, { conversation, events, latestTurn: makeTurn(write), streamDeltas: [] })
      const counts = { revision: conversation.revision, lastEventSeq: events.length }
      const reply = { schema: 'vantrel.sync.v1', conversation: externalId, turn, ...counts, replayed: false }
      taken.set(operation, reply)
      return reply
    },
  }
}

const noThread = { conversation: null, events: [], streamDeltas: [], latestTurn: null }

let documents = 0
/**
 * `fields` come last and can replace the defaults.
 */
const makeDoc = <Fields extends object>(fields: Fields) => ({
  _id: `doc${++documents}`,
  _creationTime: Date.now(),
  accountId: ACCOUNT,
  createdMs: Date.now(),
  ...fields,
})

const makeConversation = ({ conversation: externalId, title = '', sourceDevice = '', workspace = '' }: Json) =>
  makeDoc({
    externalId,
    title,
    sourceDevice,
    workspace,
    pinned: false,
    archived: false,
    revision: 0,
    lastEventSeq: 0,
    updatedMs: Date.now(),
  })

/**
 * The event's own fields come last and win over the defaults and over what the write says for all
 * its events.
 */
const makeEvent = (
  { conversation: conversationId, turn: turnId = '', ...write }: Json,
  event: Json,
  sequence: number,
) =>
  makeDoc({
    conversationId,
    turnId,
    sequence,
    text: '',
    toolId: '',
    toolName: '',
    toolArgs: '',
    diff: '',
    failed: false,
    approvalStatus: '',
    compute: write.compute ?? 'cloud',
    model: write.model ?? '',
    costMsat: 0,
    sourceDevice: write.sourceDevice ?? '',
    workspace: write.workspace ?? '',
    usage: null,
    stopReason: '',
    ...event,
  })

/**
 * Made anew by each sync, with a new `_id`. A write with `userText` gets state 1; one without it,
 * or with an empty one, gets 3.
 */
const makeTurn = ({ conversation: conversationId, turn: turnId = '', userText, ...write }: Json) =>
  makeDoc({
    conversationId,
    turnId,
    ordinal: 1,
    state: userText ? 1 : 3,
    stopRequested: false,
    request: { task: userText ?? '', cwd: '' },
    snapshot: { resumeAttempts: 0 },
    model: write.model ?? '',
    compute: write.compute ?? 'cloud',
    costMsat: 0,
    workspace: write.workspace ?? '',
    updatedMs: Date.now(),
    stopReason: write.stopReason ?? '',
    error: write.error ?? '',
  })
