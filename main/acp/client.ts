import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import type { AgentLaunch } from './agent-process.ts'
import { AcpConnection, type RequestHandler, type RequestOptions } from './connection.ts'
import { AcpAgentExitedBeforeInitError, AcpProtocolError, AcpTransportError, errorCodes } from './errors.ts'
import { type AgentTraits, initializeParams, readTraits } from './initialize.ts'
import type { AgentMethod, AgentParams } from './schema/agent-methods.ts'
import type { ContentBlock } from './schema/v1.ts'
import { translatePermission, type Update, UpdateTranslator } from './translate.ts'

export interface AcpClientOptions {
  /** How long the agent may take for an answer, unless the operation says it. */
  readonly timeoutMs?: number
  readonly onUpdate?: (update: SessionUpdate) => void
  /** The agent has ended without being asked. */
  readonly onLost?: (reason: AcpTransportError) => void
  /** What the agent may ask for, by method. */
  readonly handlers?: Readonly<Record<string, RequestHandler>>
  /** Ends an agent that isn't ready yet. */
  readonly signal?: AbortSignal
}

/** What happens in a session, in the words of generation 1. */
export interface SessionUpdate {
  readonly sessionId: string
  readonly update: Update
}

export interface SessionSetup {
  readonly cwd: string
  readonly mcpServers?: readonly AcpServer[]
  readonly additionalDirectories?: readonly string[]
  readonly _meta?: JsonRecord
}

/** A tool server for the agent's session. */
export type AcpServer =
  | {
      readonly type: 'http'
      readonly name: string
      readonly url: string
      readonly headers?: readonly NamedValue[]
    }
  | {
      readonly type: 'stdio'
      readonly name: string
      readonly command: string
      readonly args?: readonly string[]
      readonly env?: Readonly<Record<string, string>>
    }

interface NamedValue {
  readonly name: string
  readonly value: string
}

/** An open session as the agent describes it. */
export interface OpenSession {
  readonly sessionId: string
  readonly configOptions: unknown
  readonly modes: unknown
  readonly availableCommands: unknown
  /** The whole answer. */
  readonly answer: JsonRecord
}

export interface PromptEnd {
  readonly stopReason?: string
  readonly usage?: unknown
  readonly error?: unknown
  /** The whole answer. */
  readonly answer: JsonRecord
}

/**
 * An outside agent that speaks the Agent Client Protocol. It may do so in the first or the second generation; those who
 * use it see only the first.
 */
export class AcpClient {
  readonly #options: AcpClientOptions
  readonly #connection: AcpConnection
  readonly #translator = new UpdateTranslator()
  readonly #watchers = new Set<(update: SessionUpdate) => void>()
  #agent: AgentTraits | undefined

  /** Starts the agent's program and learns how it speaks. */
  static async start(launch: AgentLaunch, options: AcpClientOptions = {}): Promise<AcpClient> {
    const client = new AcpClient(options)
    await client.#connection.open(launch)
    try {
      client.#agent = readTraits(
        await client.#connection.request('initialize', initializeParams(), { signal: options.signal }),
      )
      return client
    } catch (cause) {
      await client.close()
      if (!(cause instanceof AcpTransportError) || cause.operation !== 'exit') throw cause
      const { exitCode, signal, stderr } = cause
      const detail = 'ACP agent exited before initialize completed'
      throw new AcpAgentExitedBeforeInitError({ detail, exitCode, signal, stderr, cause })
    }
  }

  private constructor(options: AcpClientOptions) {
    this.#options = options
    const { handlers = {}, timeoutMs } = options
    const ask = handlers['session/request_permission']
    const asked: RequestHandler | undefined = ask && ((params, signal) => ask(translatePermission(params), signal))
    this.#connection = new AcpConnection({
      timeoutMs,
      handlers: { ...handlers, ...(asked && { 'session/request_permission': asked }) },
      onNotification: (method, params) => this.#hear(method, params),
      onLost: (reason) => this.#agent && options.onLost?.(reason),
    })
  }

  get agent(): AgentTraits {
    return this.#agent ?? readTraits(undefined)
  }

  get pid(): number {
    return this.#connection.pid
  }

  async authenticate(methodId: string): Promise<void> {
    await this.#ask(this.#isNew ? 'auth/login' : 'authenticate', { methodId })
  }

  async newSession(setup: SessionSetup): Promise<OpenSession> {
    const answer = await this.#ask('session/new', this.#setUp(setup))
    const sessionId = textOf(answer.sessionId)
    if (sessionId) return openSession(sessionId, answer)
    const errorMessage = 'session/new response missing non-empty sessionId'
    throw new AcpProtocolError({ code: errorCodes.internalError, errorMessage, data: answer })
  }

  /** Opens an earlier session as it was, and hears nothing of what has happened in it. */
  async resumeSession(sessionId: string, setup: SessionSetup): Promise<OpenSession> {
    return openSession(sessionId, await this.#ask('session/resume', { sessionId, ...this.#setUp(setup) }))
  }

  /** Opens an earlier session. Agents of the first generation tell all that has happened in it. */
  async loadSession(sessionId: string, setup: SessionSetup): Promise<OpenSession> {
    const method = this.#isNew ? 'session/resume' : 'session/load'
    return openSession(sessionId, await this.#ask(method, { sessionId, ...this.#setUp(setup) }))
  }

  /** Gives the settings as they are then, if the agent tells them. */
  async setConfigOption(sessionId: string, configId: string, value: string): Promise<unknown> {
    const option = { sessionId, configId, value }
    const params = this.#isNew ? { ...option, type: 'id' as const } : option
    return (await this.#ask('session/set_config_option', params)).configOptions
  }

  async setMode(sessionId: string, modeId: string): Promise<void> {
    await this.#ask('session/set_mode', { sessionId, modeId })
  }

  /** Resolves when the agent has come to rest after it. */
  async prompt(sessionId: string, prompt: readonly ContentBlock[], options: RequestOptions = {}): Promise<PromptEnd> {
    if (!this.#isNew) return promptEnd(await this.#ask('session/prompt', { sessionId, prompt }, options))
    // The second generation answers at once, and tells later how the work has ended.
    const rest = Promise.withResolvers<JsonRecord>()
    let isWorking = false
    const watch = ({ sessionId: id, update }: SessionUpdate) => {
      if (id !== sessionId || update.sessionUpdate !== 'state_update') return
      if (update.state !== 'idle') isWorking = true
      else if (isWorking) rest.resolve(update)
    }
    const until = async (answer: unknown) => {
      isWorking = true
      return textOf(recordOf(answer)?.stopReason) ? answer : rest.promise
    }
    this.#watchers.add(watch)
    try {
      return promptEnd(await this.#ask('session/prompt', { sessionId, prompt }, { ...options, until }))
    } finally {
      this.#watchers.delete(watch)
    }
  }

  /** Asks the agent to stop; its prompt then ends by itself. An agent that hangs never takes it, so nobody may wait. */
  cancel(sessionId: string): void {
    void this.#connection.notify('session/cancel', { sessionId }).catch(() => {}) // it has ended
  }

  /** Ends the agent. */
  close(): Promise<void> {
    return this.#connection.close()
  }

  get #isNew(): boolean {
    return this.agent.generation === 2
  }

  async #ask<Method extends AgentMethod>(
    method: Method,
    params: AgentParams<Method>,
    options?: RequestOptions,
  ): Promise<JsonRecord> {
    return recordOf(await this.#connection.request(method, params, options)) ?? {}
  }

  #setUp({ mcpServers, ...setup }: SessionSetup): AgentParams<'session/new'> {
    const servers = mcpServers?.map(declareServer)
    if (this.#isNew) return { ...setup, ...(servers && { mcpServers: servers }) }
    // There a server without a type is a program.
    const old = servers?.map(({ type, ...server }) => ('url' in server ? { type: 'http' as const, ...server } : server))
    return { ...setup, mcpServers: old ?? [] }
  }

  #hear(method: string, params: unknown): void {
    const told = method === 'session/update' ? readUpdate(params) : undefined
    if (!told) return
    for (const watch of this.#watchers) watch(told)
    for (const update of this.#translator.translate(told.update)) {
      this.#options.onUpdate?.({ sessionId: told.sessionId, update })
    }
  }
}

function readUpdate(params: unknown): SessionUpdate | undefined {
  const told = recordOf(params)
  const update = recordOf(told?.update)
  const [sessionId, sessionUpdate] = [textOf(told?.sessionId), textOf(update?.sessionUpdate)]
  return sessionId === undefined || sessionUpdate === undefined
    ? undefined
    : { sessionId, update: { ...update, sessionUpdate } }
}

function declareServer(server: AcpServer) {
  if (server.type === 'http') return { headers: [], ...server }
  const { args = [], env = {} } = server
  return { ...server, args, env: Object.entries(env).map(([name, value]) => ({ name, value })) }
}

const openSession = (sessionId: string, answer: JsonRecord): OpenSession => ({
  sessionId,
  configOptions: answer.configOptions,
  modes: answer.modes,
  availableCommands: answer.availableCommands,
  answer,
})

const promptEnd = (answer: JsonRecord): PromptEnd => ({
  stopReason: textOf(answer.stopReason),
  usage: answer.usage,
  error: answer.error,
  answer,
})
