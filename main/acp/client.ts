import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { type AgentLaunch, streamClosed } from './agent-process.ts'
import { AcpConnection, type RequestHandler, type RequestOptions } from './connection.ts'
import { AcpAgentExitedBeforeInitError, AcpTransportError, protocolError } from './errors.ts'
import { type AgentTraits, buildInitializeParams, normalizeInitializeResult } from './initialize.ts'
import { type AgentMethod, type AgentNote, type AgentParams, methodNames } from './schema/agent-methods.ts'
import type { AcpContentBlock } from './schema/v1.ts'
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
      readonly headers: readonly NamedValue[]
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
  readonly #connection: AcpConnection
  readonly #translator = new UpdateTranslator()
  readonly #followers = new Set<(update: SessionUpdate) => void>()
  #agent: AgentTraits | undefined

  /** Starts the agent's program and learns how it speaks. */
  static async start(launch: AgentLaunch, options: AcpClientOptions = {}): Promise<AcpClient> {
    const client = new AcpClient(options)
    await client.#connection.open(launch)
    try {
      client.#agent = normalizeInitializeResult(
        await client.#connection.request('initialize', buildInitializeParams(), { signal: options.signal }),
      )
      return client
    } catch (cause) {
      await client.close()
      const hasGone =
        cause instanceof AcpTransportError && (cause.operation === 'exit' || cause.detail === streamClosed)
      if (!hasGone) throw cause
      const { exitCode, signal, stderr } = cause
      const detail = 'ACP agent exited before initialize completed'
      throw new AcpAgentExitedBeforeInitError({ detail, exitCode, signal, stderr, cause })
    }
  }

  private constructor(options: AcpClientOptions) {
    const { handlers = {}, onUpdate, timeoutMs } = options
    if (onUpdate) this.follow({}, onUpdate)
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
    return this.#agent ?? normalizeInitializeResult(undefined)
  }

  get pid(): number {
    return this.#connection.pid
  }

  /**
   * Asks anything of the protocol. `login`, `logout` and `load` go by the name that the agent's generation has for them.
   * What every answer has to say is there, also when the agent has left it out.
   */
  async ask<Method extends AgentMethod>(
    method: Method,
    params: AgentParams<Method>,
    options?: RequestOptions,
  ): Promise<JsonRecord> {
    const answer = recordOf(await this.#connection.request(this.#nameOf(method), params, options)) ?? {}
    return { ...answer, ...complete[method]?.(answer, recordOf(params) ?? {}) }
  }

  /** An agent that hangs never takes it, so nobody may wait. */
  notify<Note extends AgentNote>(note: Note, params: AgentParams<Note>): void {
    void this.#connection.notify(note, params).catch(() => {}) // it has ended
  }

  /** Hears what happens, in all sessions or one, until the function that it gives is called. */
  follow(
    { kind, sessionId }: { readonly sessionId?: string; readonly kind?: string },
    hear: (update: SessionUpdate) => void,
  ): () => void {
    const follower = (told: SessionUpdate) => {
      const isOfKind = kind === undefined || kind === told.update.sessionUpdate
      if (isOfKind && (sessionId === undefined || sessionId === told.sessionId)) hear(told)
    }
    this.#followers.add(follower)
    return () => this.#followers.delete(follower)
  }

  async newSession(setup: SessionSetup): Promise<OpenSession> {
    const answer = await this.ask('session/new', this.#setUp(setup))
    const sessionId = textOf(answer.sessionId)
    if (sessionId) return openSession(sessionId, answer)
    const message = 'session/new response missing non-empty sessionId'
    throw protocolError('internalError', { message, data: answer })
  }

  /** Opens an earlier session as it was, and hears nothing of what has happened in it. */
  async resumeSession(sessionId: string, setup: SessionSetup): Promise<OpenSession> {
    return openSession(sessionId, await this.ask('session/resume', { sessionId, ...this.#setUp(setup) }))
  }

  /** Opens an earlier session. Agents of the first generation tell all that has happened in it. */
  async loadSession(sessionId: string, setup: SessionSetup): Promise<OpenSession> {
    return openSession(sessionId, await this.ask('load', { sessionId, ...this.#setUp(setup) }))
  }

  /** Gives the settings as they are then, if the agent tells them. */
  async setConfigOption(sessionId: string, configId: string, value: string | boolean): Promise<unknown> {
    const option = { sessionId, configId }
    const choice = (id: string) =>
      this.#isNew ? { ...option, type: 'id' as const, value: id } : { ...option, value: id }
    const params = typeof value === 'string' ? choice(value) : { ...option, type: 'boolean' as const, value }
    return (await this.ask('session/set_config_option', params)).configOptions
  }

  /** Resolves when the agent has come to rest after it. */
  async prompt(
    sessionId: string,
    prompt: readonly AcpContentBlock[],
    options: RequestOptions = {},
  ): Promise<PromptEnd> {
    if (!this.#isNew) return promptEnd(await this.ask('session/prompt', { sessionId, prompt }, options))
    // The second generation answers at once, and tells later how the work has ended.
    const rest = Promise.withResolvers<JsonRecord>()
    let isWorking = false
    const stop = this.follow({ sessionId, kind: 'state_update' }, ({ update }) => {
      if (update.state !== 'idle') isWorking = true
      else if (isWorking) rest.resolve(update)
    })
    const until = async (answer: unknown) => {
      isWorking = true
      return textOf(recordOf(answer)?.stopReason) ? answer : rest.promise
    }
    try {
      return promptEnd(await this.ask('session/prompt', { sessionId, prompt }, { ...options, until }))
    } finally {
      stop()
    }
  }

  /** Ends the agent. */
  close(): Promise<void> {
    return this.#connection.close()
  }

  get #isNew(): boolean {
    return this.agent.generation === 2
  }

  #nameOf(method: AgentMethod): string {
    const names: Partial<Record<AgentMethod, readonly [string, string]>> = methodNames
    return names[method]?.[this.#isNew ? 1 : 0] ?? method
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
    for (const update of this.#translator.translate(told.update)) {
      for (const hear of this.#followers) {
        // One that fails mustn't keep it from the others.
        try {
          hear({ sessionId: told.sessionId, update })
        } catch (error) {
          logNonFatalError('acp', error, update.sessionUpdate)
        }
      }
    }
  }
}

/** What an answer says that should, when the agent has left it out. */
const complete: Readonly<Partial<Record<AgentMethod, (answer: JsonRecord, asked: JsonRecord) => JsonRecord>>> = {
  'auth/status': ({ state }) => ({ state: textOf(state) ?? 'unknown' }),
  'session/list': ({ sessions }) => ({ sessions: Array.isArray(sessions) ? sessions : [] }),
  'session/set_title': ({ title }, asked) => ({ title: textOf(title) ?? asked.title }),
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
  if (server.type === 'http') return server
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
