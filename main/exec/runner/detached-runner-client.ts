import { rm } from 'node:fs/promises'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { isProgramRunning, stopLeftover } from '../../base/processes/leftover-process.ts'
import type { Feature } from '../../host/feature.ts'
import { readJson, writeJson } from './event-outbox.ts'
import {
  type RunnerCommand,
  type RunnerCommands,
  type RunnerEvent,
  type RunnerHealth,
  type RunnerSessionState,
  runnerProgram,
} from './protocol.ts'
import {
  type ActiveRunnerRecord,
  connectRunner,
  DetachedRunnerClientError,
  type RunnerConnection,
} from './runner-connection.ts'
import { type RunnerOptions, startRunner } from './start-runner.ts'

export interface DetachedRunnerOptions extends RunnerOptions {
  /** The built daemon. */
  readonly program: () => string
  readonly onEvent: (event: RunnerEvent) => void
  /** Whether the program will be back at once; sessions go on then. */
  readonly quitScope: () => 'quit' | 'restart'
}

type Args<Name extends RunnerCommand> = Parameters<RunnerCommands[Name]>[0]

const questionLimitMs = 2500
const shutdownLimitMs = 3000
/** How long a runner that doesn't answer may take to end its sessions. */
const graceMs = 2000

/**
 * Commands that go on while the program restarts. They run in a process of their own, the runner. The first session starts
 * it; at each start the program looks for one that lives, and hears what it has missed.
 */
export class DetachedRunnerClient implements Feature {
  readonly #options: DetachedRunnerOptions
  readonly #file: string
  #connection: RunnerConnection | undefined
  /** One attempt after the other. */
  #connecting: Promise<unknown> = Promise.resolve()
  #activeSessions = 0

  constructor(options: DetachedRunnerOptions) {
    this.#options = options
    this.#file = path.join(options.stateRootDir, 'active-runner.json')
  }

  async start(): Promise<void> {
    await this.#connect()
  }

  close(): Promise<void> {
    return this.stop(this.#options.quitScope())
  }

  /** Tells what the last look has found, and looks again. */
  isBusy(): boolean {
    this.getHealth()
      .then((health) => {
        this.#activeSessions = health?.activeSessions ?? 0
      })
      .catch(report('health'))
    return this.#activeSessions > 0
  }

  /** Undefined while there is no runner. */
  async getHealth(): Promise<RunnerHealth | undefined> {
    return (await this.#connect())?.invoke('health', {})
  }

  async getSessionLiveStates(): Promise<readonly RunnerSessionState[]> {
    const states = await (await this.#connect())?.invoke('getSessionLiveStates', {})
    return states?.sessions ?? []
  }

  async spawnSession(session: Args<'spawnSession'>) {
    const { invoke } = await this.#inTurn(async () => (await this.#reconnect()) ?? (await this.#startFresh()))
    return invoke('spawnSession', session)
  }

  sendSessionInput(input: Args<'sendSessionInput'>) {
    return this.#ask('sendSessionInput', input)
  }

  registerPendingRequest(request: Args<'registerPendingRequest'>) {
    return this.#ask('registerPendingRequest', request)
  }

  resolvePendingRequest(answer: Args<'resolvePendingRequest'>) {
    return this.#ask('resolvePendingRequest', answer)
  }

  async cancelSession(sessionId: string): Promise<boolean> {
    return (await this.#ask('cancelSession', { sessionId })).cancelled
  }

  /** Also those of earlier runners. */
  async replayUnackedEvents(sessionId?: string): Promise<readonly RunnerEvent[]> {
    await this.#ask('mergeAdoptedOutboxes', {})
    return (await this.#ask('getUnackedEvents', { sessionId })).events
  }

  async ackEvents(seq: number): Promise<void> {
    await this.#ask('ackEvents', { seq })
  }

  /** With `restart` the sessions go on, and the next start finds them. */
  async stop(scope: 'quit' | 'restart'): Promise<void> {
    await this.#connecting
    const runner = this.#connection?.runner ?? (await readJson<ActiveRunnerRecord>(this.#file))
    this.#connection?.close()
    this.#connection = undefined
    if (!runner) return
    try {
      await askRunner(runner, 'POST', '/v1/shutdown', shutdownLimitMs, { scope })
    } catch (error) {
      report('shutdown')(error)
      if (scope === 'quit') await stopLeftover(runner.descriptor.pid, runnerProgram, graceMs)
    }
    if (scope === 'quit') await rm(this.#file, { force: true })
  }

  async #ask<Name extends RunnerCommand>(cmd: Name, args: Args<Name>) {
    const connection = await this.#connect()
    if (!connection) throw new DetachedRunnerClientError('There is no runner.')
    return connection.invoke(cmd, args)
  }

  #connect(): Promise<RunnerConnection | undefined> {
    return this.#inTurn(() => this.#reconnect())
  }

  #inTurn<Result>(attempt: () => Promise<Result>): Promise<Result> {
    const result = this.#connecting.then(attempt)
    this.#connecting = result.catch(() => {})
    return result
  }

  /** To the runner that the last program has left, unless it is another version's. */
  async #reconnect(): Promise<RunnerConnection | undefined> {
    if (this.#connection) return this.#connection
    const runner = await readJson<ActiveRunnerRecord>(this.#file)
    if (!runner) return
    try {
      const health = await askRunner<RunnerHealth>(runner, 'GET', '/v1/health', questionLimitMs)
      if (!health || health.supersededAtMs !== null || health.stoppingAtMs !== null) return
      if (health.version === this.#options.version) return await this.#open(runner)
      await askRunner(runner, 'POST', '/v1/supersede', questionLimitMs, {})
    } catch (error) {
      report('reconnect')(error)
    }
    return
  }

  async #startFresh(): Promise<RunnerConnection> {
    const { program, ...options } = this.#options
    const runner = await startRunner(program(), options)
    const connection = await this.#open(runner)
    await writeJson(this.#file, runner)
    return connection
  }

  async #open(runner: ActiveRunnerRecord): Promise<RunnerConnection> {
    const connection = await connectRunner(runner, {
      onEvent: this.#options.onEvent,
      onClose: () => {
        if (this.#connection === connection) this.#connection = undefined
      },
    })
    this.#connection = connection
    return connection
  }
}

/** Undefined when the runner is gone; fails when it lives and doesn't answer. */
async function askRunner<Answer>(
  { bearerToken, descriptor }: ActiveRunnerRecord,
  method: 'GET' | 'POST',
  route: string,
  limitMs: number,
  body?: object,
): Promise<Answer | undefined> {
  if (!(await isProgramRunning(descriptor.pid, runnerProgram))) return
  const response = await fetch(`http://127.0.0.1:${descriptor.httpPort}${route}`, {
    method,
    headers: { authorization: `Bearer ${bearerToken}`, 'content-type': 'application/json' },
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(limitMs),
  })
  return response.ok ? JSON.parse(await response.text()) : undefined
}

const report = (context: string) => (error: unknown) => logNonFatalError('detachedRunnerClient', error, context)
