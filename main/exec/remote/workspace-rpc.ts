import { randomBytes } from 'node:crypto'
import type { Socket } from 'node:net'
import { Data } from 'effect'
import { type JsonRecord, numberOf, parseRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { asError } from '../../base/as-error.ts'
import { isTailnetIpv4, isTailnetIpv6 } from '../routing/endpoint-class.ts'
import { OwnComputers } from '../routing/own-computers.ts'
import { type Greeting, greet, sendLine } from './line-socket.ts'

/** Why another computer hasn't done what it was asked. */
export class RemoteExecutionWorldError extends Data.TaggedError('RemoteExecutionWorldError')<{
  readonly message: string
  /** The other computer's own name for the reason why it refuses. */
  readonly code?: string
  readonly cause?: unknown
}> {}

export interface WorkspaceRpcOptions {
  /** An address of the tailnet; any other is refused. */
  readonly hostIp: string
  readonly port?: number
  /** The folder of requests that name none. */
  readonly rootCwd: string
  readonly hostLabel?: string
  /** How the host knows this computer; made up when left out. */
  readonly devicePubkey?: string
  readonly deviceLabel?: string
  readonly connectTimeoutMs?: number
  readonly rpcTimeoutMs?: number
  readonly ownComputers?: OwnComputers
}

export interface RpcCall {
  readonly cwd?: string
  readonly timeoutMs?: number
}

interface TailnetGrant {
  readonly hostId: string
  readonly grantId: string
  readonly epoch: number
  readonly expiresSec: number
}

/** On which hosts of the tailnet serve their folders. */
export const workspacePort = 47_109
/** A grant that ends sooner isn't used any more. */
const shortestRestSec = 60
const grantLifeSec = 24 * 60 * 60

/**
 * Asks the workspace service of another computer, over one connection that many requests share. It is opened when it is
 * needed, and again after it was lost; what was asked over the lost one fails.
 */
export class WorkspaceRpc {
  readonly rootCwd: string
  readonly #host: string
  readonly #port: number
  readonly #device: JsonRecord
  readonly #connectTimeoutMs: number
  readonly #rpcTimeoutMs: number
  readonly #ownComputers: OwnComputers
  readonly #waiting = new Map<string, PromiseWithResolvers<JsonRecord>>()
  #hostLabel: string
  #grant: TailnetGrant | undefined
  #socket: Promise<Socket> | undefined
  #closed = false

  constructor(options: WorkspaceRpcOptions) {
    const { connectTimeoutMs = 4000, deviceLabel, devicePubkey, hostIp, port = workspacePort } = options
    const host = hostIp.trim().replace(/^\[|\]$/g, '')
    if (!isTailnetIpv4(host) && !isTailnetIpv6(host)) {
      const allowed = 'only 100.64.0.0/10 or fd7a:115c:a1e0::/48 permitted'
      throw new Error(`RemoteHostTailnetRpcClient refused non-Tailscale address "${hostIp}" (${allowed}).`)
    }
    this.rootCwd = options.rootCwd
    this.#host = host
    this.#port = port
    this.#hostLabel = options.hostLabel?.trim() || host
    this.#device = {
      device: devicePubkey?.trim() || randomBytes(32).toString('hex'),
      label: deviceLabel ?? 'Vantrel Controller',
    }
    this.#connectTimeoutMs = connectTimeoutMs
    this.#rpcTimeoutMs = options.rpcTimeoutMs ?? 15_000
    this.#ownComputers = options.ownComputers ?? new OwnComputers()
  }

  /** As the host calls itself once it has answered. */
  getHostId(): string {
    return this.#grant?.hostId ?? this.#host
  }

  getHostLabel(): string {
    return this.#hostLabel
  }

  get isClosed(): boolean {
    return this.#closed
  }

  /** Gives the fields of the answer. */
  async invoke(op: string, params: JsonRecord, call: RpcCall = {}): Promise<JsonRecord> {
    try {
      return await this.#ask(op, params, call)
    } catch (error) {
      throw asError(RemoteExecutionWorldError, error)
    }
  }

  async #ask(op: string, params: JsonRecord, { cwd, timeoutMs }: RpcCall): Promise<JsonRecord> {
    const requestId = `wt_${randomBytes(8).toString('hex')}`
    const { epoch, grantId, hostId } = await this.#ensureGrant()
    const socket = await this.#connect()
    const waiter = Promise.withResolvers<JsonRecord>()
    this.#waiting.set(requestId, waiter)
    const tooLate = () => waiter.reject(new Error(`Remote workspace RPC ${op} timed out on ${this.#hostLabel}`))
    const timer = setTimeout(tooLate, timeoutMs ?? this.#rpcTimeoutMs)
    const header = { schema: 'vantrel.host.workspace-tool.v1', requestId, hostId, grantId, epoch, op }
    sendLine(socket, { ...header, cwd: cwd?.trim() || this.rootCwd, ...params })
    try {
      const reply = await waiter.promise
      if (reply.ok === true) return reply
      const code = textOf(reply.code) ?? 'rpc_failed'
      const message = `[${this.#hostLabel}] ${op} refused (${code}): ${textOf(reply.error) ?? `${op} failed`}`
      throw new RemoteExecutionWorldError({ message, code })
    } finally {
      clearTimeout(timer)
      this.#waiting.delete(requestId)
    }
  }

  close(): void {
    this.#closed = true
    this.#socket?.then((socket) => socket.destroy()).catch(() => {})
    this.#lose('RemoteHostTailnetRpcClient closed')
  }

  async #ensureGrant(): Promise<TailnetGrant> {
    const nowSec = Math.floor(Date.now() / 1000)
    if (this.#grant && this.#grant.expiresSec > nowSec + shortestRestSec) return this.#grant
    const place = `${this.#host}:${this.#port}`
    const { answer, socket } = await this.#greet({
      hello: { v: 'vantrel.host-tailnet-grant-request.v1', requires: [], ...this.#device },
      tooLate: `Tailnet RPC connect timeout to ${place}`,
      hungUp: `Tailnet RPC socket closed before reply from ${this.#host}`,
    })
    socket.destroy()
    refuseRefusal(answer, `Tailnet direct grant refused by ${this.#host}`)
    const [hostId, grantId, epoch] = [textOf(answer.host), textOf(answer.grant), numberOf(answer.epoch)]
    if (hostId === undefined || grantId === undefined || epoch === undefined) {
      throw new Error(`Malformed tailnet grant response from ${this.#host}`)
    }
    this.#hostLabel = trimmedTextOf(answer.label) ?? this.#hostLabel
    this.#grant = { hostId, grantId, epoch, expiresSec: numberOf(answer.expires) ?? nowSec + grantLifeSec }
    return this.#grant
  }

  /** Whoever comes while it is being opened waits for the same connection. */
  async #connect(): Promise<Socket> {
    if (this.#closed) throw new Error('RemoteHostTailnetRpcClient is closed')
    const opening = this.#socket ?? this.#open()
    this.#socket = opening
    try {
      return await opening
    } catch (error) {
      if (this.#socket === opening) this.#socket = undefined
      throw error
    }
  }

  async #open(): Promise<Socket> {
    const { answer, socket } = await this.#greet({
      hello: { v: 'vantrel.history-observer-direct.v1', requires: [] },
      tooLate: `Tailnet direct handshake timeout to ${this.#host}:${this.#port}`,
      hungUp: `Direct socket closed during handshake with ${this.#host}`,
      onLine: (line) => this.#receive(line),
    })
    try {
      refuseRefusal(answer, `Tailnet direct session refused by ${this.#host}`)
      if (this.#closed) throw new Error('RemoteHostTailnetRpcClient is closed')
    } catch (error) {
      socket.destroy()
      throw error
    }
    socket.once('close', () => this.#lose(`Direct socket closed by ${this.#host}`))
    return socket
  }

  async #greet(greeting: Omit<Greeting, 'host' | 'port' | 'limitMs'>) {
    const host = this.#host
    await this.#ownComputers.admit(`http://${host.includes(':') ? `[${host}]` : host}`)
    return greet({ host, port: this.#port, limitMs: this.#connectTimeoutMs, ...greeting })
  }

  #receive(line: string): void {
    const reply = parseRecord(line)
    if (reply) this.#waiting.get(textOf(reply.requestId) ?? '')?.resolve(reply)
    else logNonFatalError('remoteExecutionWorld', new Error('A reply is no JSON.'), 'parsePostHandshakeLine')
  }

  /** Nobody gets an answer over a connection that is gone. A host that was started anew no longer knows its grants. */
  #lose(reason: string): void {
    this.#socket = undefined
    this.#grant = undefined
    for (const waiter of this.#waiting.values()) waiter.reject(new Error(reason))
    this.#waiting.clear()
  }
}

function refuseRefusal({ refused }: JsonRecord, what: string): void {
  if (textOf(refused)) throw new Error(`${what}: ${refused}`)
}
