import type { Server } from 'node:http'
import type { Socket } from 'node:net'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type JsonRecord, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { EventOutbox } from './event-outbox.ts'
import {
  type RunnerBootstrap,
  type RunnerCommands,
  type RunnerDescriptor,
  type RunnerEvent,
  type RunnerHealth,
  sendMessage,
} from './protocol.ts'
import { type RunnerRoutes, RunnerSocketServer, serveRunnerHttp } from './runner-server.ts'
import { RunnerSessions } from './runner-sessions.ts'

class DaemonRunnerError extends Error {
  override readonly name = 'DaemonRunnerError'
}

type Handlers = {
  readonly [Name in keyof RunnerCommands]: (
    args: JsonRecord,
  ) => ReturnType<RunnerCommands[Name]> | Promise<ReturnType<RunnerCommands[Name]>>
}

const minute = 60_000
const sweepEveryMs = 1000

/**
 * Runs commands for the program and goes on while the program restarts. It ends when it is told to, when a newer one has
 * replaced it and its sessions are over, or when for a while there's neither a program nor a session.
 */
export class DaemonRunner {
  readonly #bootstrap: RunnerBootstrap
  readonly #startedAtMs = Date.now()
  readonly #outbox: EventOutbox
  readonly #sessions: RunnerSessions
  readonly #commands: RunnerSocketServer
  readonly #events: RunnerSocketServer
  /** Programs that are still hearing what they missed, each with what has happened meanwhile. */
  readonly #catchingUp = new Map<Socket, RunnerEvent[]>()
  readonly #reportError: (error: unknown) => void
  #http: Server | undefined
  #supersededAtMs: number | null = null
  #stoppingAtMs: number | null = null
  #undrivenSinceMs: number | null = null

  constructor(bootstrap: RunnerBootstrap, reportError: (error: unknown) => void) {
    this.#bootstrap = bootstrap
    this.#reportError = reportError
    const { maxWarmProcesses = 2, runnerId, stateRootDir, version, warmIdleTimeoutMs = 30 * minute } = bootstrap
    const onEvent = (event: RunnerEvent) => this.#tell(event)
    this.#outbox = new EventOutbox({ stateRootDir, runnerId, version, onEvent, onError: reportError })
    this.#sessions = new RunnerSessions(this.#outbox, stateRootDir, { maxWarmProcesses, warmIdleTimeoutMs })
    this.#commands = new RunnerSocketServer(bootstrap, this.#socketPath('vxr'), {
      onMessage: (socket, message) => void this.#answer(socket, message),
    })
    this.#events = new RunnerSocketServer(bootstrap, this.#socketPath('vxf'), {
      onClient: (socket) => void this.#catchUp(socket).catch(reportError),
      onMessage: (_, { type, seq }) => {
        if (type === 'ack') void this.#outbox.acknowledge(numberOf(seq) ?? 0)
      },
    })
  }

  async start(): Promise<RunnerDescriptor> {
    await this.#outbox.open()
    await this.#commands.listen()
    await this.#events.listen()
    const { http, httpPort } = await serveRunnerHttp(this.#bootstrap, this.#routes)
    this.#http = http
    void this.#sweep()
    const { runnerId, stateRootDir, version } = this.#bootstrap
    return {
      runnerId,
      pid: process.pid,
      version,
      httpPort,
      stateRootDir,
      startedAtMs: this.#startedAtMs,
      runnerSocketPath: this.#socketPath('vxr'),
      frontendSocketPath: this.#socketPath('vxf'),
    }
  }

  /** Ends all sessions, and then the process. */
  async close(): Promise<void> {
    if (this.#stoppingAtMs !== null) return
    this.#stoppingAtMs = Date.now()
    await this.#sessions.close()
    this.#events.close()
    this.#commands.close()
    this.#http?.close()
    await this.#outbox.close()
    process.exit(0)
  }

  /** The program alone can open the folder. */
  #socketPath(kind: 'vxr' | 'vxf'): string {
    const { runnerId, stateRootDir } = this.#bootstrap
    const name = `${kind}-${runnerId.replace(/[^a-z\d]/gi, '').slice(-12)}-${process.pid}`
    return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : path.join(stateRootDir, `${name}.sock`)
  }

  #tell(event: RunnerEvent): void {
    for (const client of this.#events.clients) {
      const held = this.#catchingUp.get(client)
      if (held) held.push(event)
      else sendMessage(client, { type: 'event', event })
    }
  }

  /** In their order, since who acknowledges an event acknowledges all before it. */
  async #catchUp(client: Socket): Promise<void> {
    const held: RunnerEvent[] = []
    this.#catchingUp.set(client, held)
    const missed = await this.#outbox.unacknowledged()
    const last = missed.at(-1)?.seq ?? 0
    for (const event of [...missed, ...held.filter(({ seq }) => seq > last)]) {
      sendMessage(client, { type: 'event', event })
    }
    this.#catchingUp.delete(client)
  }

  async #answer(client: Socket, message: JsonRecord): Promise<void> {
    if (message.type !== 'invoke') return
    const id = numberOf(message.id) ?? 0
    const cmd = textOf(message.cmd) ?? ''
    try {
      const handlers: Readonly<Record<string, (args: JsonRecord) => unknown>> = this.#handlers
      const handler = Object.hasOwn(handlers, cmd) && handlers[cmd]
      if (!handler) throw new DaemonRunnerError(`Unknown runner command: ${cmd}`)
      sendMessage(client, { type: 'reply', id, ok: true, result: await handler(recordOf(message.args) ?? {}) })
    } catch (error) {
      sendMessage(client, { type: 'reply', id, ok: false, error: messageOf(error) })
    }
  }

  readonly #handlers: Handlers = {
    health: () => this.#health(),
    getSessionLiveStates: async () => ({ sessions: await this.#sessions.states() }),
    spawnSession: (args) => {
      if (this.#supersededAtMs === null && this.#stoppingAtMs === null) return this.#sessions.spawn(args)
      throw new DaemonRunnerError('Runner is superseded or shutting down and does not accept new sessions.')
    },
    sendSessionInput: (args) => this.#sessions.input(args),
    registerPendingRequest: (args) => this.#sessions.ask(args),
    resolvePendingRequest: (args) => this.#sessions.answer(args),
    cancelSession: ({ sessionId }) => this.#sessions.cancel(textOf(sessionId) ?? ''),
    getUnackedEvents: async ({ sessionId }) => ({ events: await this.#outbox.unacknowledged(textOf(sessionId)) }),
    ackEvents: async ({ seq }) => {
      await this.#outbox.acknowledge(numberOf(seq) ?? 0)
      return { ok: true, ackedSeq: this.#outbox.ackedSeq }
    },
    mergeAdoptedOutboxes: async () => {
      const mergedCount = await this.#adopt()
      return { mergedCount, events: await this.#outbox.unacknowledged() }
    },
  }

  readonly #routes: RunnerRoutes = {
    'GET /v1/health': async () => ({ answer: this.#health() }),
    'POST /v1/supersede': async () => {
      await this.#supersede()
      const answer = { ok: true, supersededAtMs: this.#supersededAtMs, activeSessions: this.#sessions.active.length }
      return { answer, afterwards: () => this.#endIfDrained() }
    },
    'POST /v1/shutdown': async ({ scope }) => {
      if (scope !== 'restart') {
        return { answer: { ok: true, scope: 'quit', detached: false }, afterwards: () => void this.close() }
      }
      this.#events.release()
      this.#commands.release()
      return { answer: { ok: true, scope, detached: true, activeSessions: this.#sessions.active.length } }
    },
  }

  #health(): RunnerHealth {
    const { runnerId, version } = this.#bootstrap
    const { active, total, warm } = this.#sessions
    return {
      ok: true,
      runnerId,
      pid: process.pid,
      version,
      activeSessions: active.length,
      totalSessions: total,
      warmProcesses: warm.length,
      supersededAtMs: this.#supersededAtMs,
      stoppingAtMs: this.#stoppingAtMs,
    }
  }

  /** A newer runner takes over. Sessions at work go on; what waits for an answer would wait for ever. */
  async #supersede(): Promise<void> {
    if (this.#supersededAtMs !== null) return
    this.#supersededAtMs = Date.now()
    this.#events.close()
    await this.#sessions.denyRequests()
  }

  #endIfDrained(): void {
    if (this.#supersededAtMs !== null && this.#sessions.active.length === 0) void this.close()
  }

  #adopt(): Promise<number> {
    return this.#supersededAtMs === null ? this.#outbox.adoptOthers() : Promise.resolve(0)
  }

  async #sweep(): Promise<void> {
    while (this.#stoppingAtMs === null) {
      await wait(sweepEveryMs)
      await this.#adopt().catch(this.#reportError)
      this.#sessions.endOldWarmOnes()
      this.#endIfDrained()
      this.#endIfUndriven()
    }
  }

  #endIfUndriven(): void {
    const isDriven = this.#events.clients.size + this.#commands.clients.size + this.#sessions.active.length > 0
    if (isDriven) this.#undrivenSinceMs = null
    else this.#undrivenSinceMs ??= Date.now()
    const { undrivenIdleTimeoutMs = 10 * minute } = this.#bootstrap
    if (this.#undrivenSinceMs !== null && Date.now() - this.#undrivenSinceMs >= undrivenIdleTimeoutMs) void this.close()
  }
}
