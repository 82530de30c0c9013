import { randomUUID } from 'node:crypto'
import { listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { AcpClient, type PromptEnd } from '../../../acp/client.ts'
import { AcpProtocolError, acpErrorFromJsonRpc, errorCodes } from '../../../acp/errors.ts'
import type { UsageLimitFailure } from '../../../inference/usage-limit/failure.ts'
import { classifyUsageLimitFailure } from '../../../inference/usage-limit.ts'
import { ExternalDelegateError } from '../../external-delegate-error.ts'
import type { QuestionAnswer } from '../../runs.ts'
import { describeAntigravityError } from '../cli/describe-error.ts'
import { parseAntigravityTier } from '../cli/tier.ts'
import type { AntigravityLaunch } from '../launch.ts'
import { isTransientSessionNotFound } from '../protocol/lost-session.ts'
import type { PermissionDecision } from '../protocol/permission.ts'
import { buildAcpPromptBlocks } from '../protocol/prompt-blocks.ts'
import { parseAcpConfigOptions } from '../protocol/session-config.ts'
import { WorkspaceFiles } from '../protocol/workspace-files.ts'
import type { AcpAgentRunnerEvent, AcpTurnUsage } from '../runner-events.ts'
import { AgentRequests } from './agent-requests.ts'
import { AgentWork } from './agent-work.ts'
import { openAgentSession, type SessionRequest, takesInstructions } from './open-session.ts'
import {
  type AntigravityConfigOptionsCache,
  applyWishes,
  probeModelEfforts,
  type SessionWishes,
} from './session-settings.ts'

export interface AcpAgentRunnerOptions {
  readonly launch: AntigravityLaunch
  readonly cwd: string
  readonly authMode: SessionRequest['authMode']
  readonly configs: AntigravityConfigOptionsCache
  readonly onEvent: (event: AcpAgentRunnerEvent) => void
  /** Keeps the program's version installed while its process runs, until the function that it gives is called. */
  readonly hold?: (binaryPath: string, pid: number) => Promise<() => Promise<void>>
  /** Without a word from the agent for so long, a turn has failed. */
  readonly idleMs?: number
}

export interface AcpAgentRunnerTurn extends SessionWishes, Omit<SessionRequest, 'cwd' | 'authMode' | 'env'> {
  readonly prompt: string
  readonly files?: readonly string[]
  /** The agent may change no files through us. */
  readonly readOnly?: boolean
}

export interface AcpAgentRunnerTurnResult {
  readonly sessionId: string
  readonly reply: string
  readonly usage: AcpTurnUsage
  /** The turn has ended for want of quota. */
  readonly usageLimit: UsageLimitFailure | null
}

const controlMs = 15_000
const defaultIdleMs = 30 * 60_000
const otherStops = ['max_tokens', 'max_turn_requests', 'refusal', 'cancelled']
/** Of a reply that was lost with its session. */
const keptReply = 4000

/** Runs the agent's program and keeps one of its sessions open, turn after turn. */
export class AcpAgentRunner {
  readonly #options: AcpAgentRunnerOptions
  readonly #files: WorkspaceFiles
  readonly #work: AgentWork
  readonly #requests: AgentRequests
  readonly #interjections = new Set<Promise<unknown>>()
  #client: AcpClient | undefined
  #session: { readonly id: string; readonly setUp: string } | undefined
  #release: (() => Promise<void>) | undefined
  /** An agent that opens a session again may tell all that has ever happened in it. */
  #isOpening = false
  readonly #over = new AbortController()
  #closing: Promise<void> | undefined
  #lastSign = 0

  constructor(options: AcpAgentRunnerOptions) {
    const { cwd, launch, onEvent: emit } = options
    this.#options = options
    this.#files = new WorkspaceFiles(cwd)
    this.#work = new AgentWork({ emit, files: this.#files, home: launch.env.GEMINI_HOME })
    this.#requests = new AgentRequests(emit, (id) => this.#work.tools.findCall(id))
  }

  /** Whether the agent works on after its turn. */
  get goesOn(): boolean {
    return this.#work.goesOn
  }

  /** One at a time. Rejects with a reason for people. */
  async runTurn(turn: AcpAgentRunnerTurn): Promise<AcpAgentRunnerTurnResult> {
    const { additionalDirectories = [], readOnly = false } = turn
    this.#files.limits = { folders: [this.#options.cwd, ...additionalDirectories], readOnly }
    this.#work.beginTurn()
    try {
      const prompt = await this.#open(turn)
      const end = await this.#say(prompt, turn).catch((error) => this.#recover(turn, error))
      while (this.#interjections.size > 0) await Promise.allSettled(this.#interjections)
      this.#work.addUsage(end.usage)
      const { answer: body, stopReason = 'end_turn' } = end
      this.#work.endTurn(stopReason === 'cancelled' ? 'cancelled' : 'failed')
      // An agent that has stopped for another reason may well have written about limits.
      const ending = otherStops.includes(stopReason) ? 'end_turn' : stopReason
      return this.#result({ ending, body: end.error ?? body, text: this.#work.reply })
    } catch (error) {
      const message = describeAntigravityError(error, 'Antigravity ACP')
      this.#requests.withdraw()
      this.#work.settle(this.#isClosed ? 'cancelled' : 'failed', message)
      this.#work.endTurn('failed')
      const body = error instanceof AcpProtocolError ? error.data : undefined
      const result = this.#session && this.#result({ ending: 'error', body, text: message })
      if (result?.usageLimit) return result
      throw new ExternalDelegateError({ delegate: 'antigravity', message, cause: error })
    }
  }

  /** Says something in the middle of a turn. Rejects when the agent hasn't taken it. */
  async steer(text: string): Promise<void> {
    const [client, session] = [this.#client, this.#session]
    if (!client || !session || !this.#work.inTurn || this.#isOpening) {
      throw new Error('Cannot steer when no Antigravity ACP prompt is in flight.')
    }
    this.#work.interject()
    const prompt = client.prompt(session.id, [{ type: 'text', text }], { timeoutMs: this.#idleMs })
    this.#interjections.add(prompt)
    await prompt.finally(() => this.#interjections.delete(prompt))
  }

  replyPermission(requestId: string, decision: PermissionDecision): boolean {
    this.#lastSign = performance.now()
    return this.#requests.replyPermission(requestId, decision)
  }

  /** Without answers the person has declined. */
  replyQuestion(requestId: string, answers: QuestionAnswer | undefined): boolean {
    this.#lastSign = performance.now()
    return this.#requests.replyQuestion(requestId, answers)
  }

  /** Stops the turn and ends the program. */
  close(): Promise<void> {
    this.#closing ??= this.#close()
    return this.#closing
  }

  async #close(): Promise<void> {
    this.#over.abort(new ExternalDelegateError({ delegate: 'antigravity', message: 'AcpAgentRunner is closed.' }))
    this.#requests.withdraw()
    this.#work.settle('cancelled')
    if (this.#work.inTurn && this.#session) this.#client?.notify('session/cancel', { sessionId: this.#session.id })
    await this.#stopAgent()
  }

  get #isClosed(): boolean {
    return this.#over.signal.aborted
  }

  get #idleMs(): number {
    return this.#options.idleMs ?? defaultIdleMs
  }

  #result(end: { readonly ending: string; readonly body: unknown; readonly text: string }): AcpAgentRunnerTurnResult {
    const { reply, usage } = this.#work
    const usageLimit = classifyUsageLimitFailure({ provider: 'google', ...end })
    return { sessionId: this.#session?.id ?? '', reply: reply.trim(), usage, usageLimit }
  }

  /** Makes the agent ready for a turn, in the session that it is to go on with or in a new one. Gives what to say there. */
  async #open(turn: AcpAgentRunnerTurn): Promise<string> {
    const { additionalDirectories, mcpServers, prompt, sessionId, systemPromptAppend } = turn
    const setUp = JSON.stringify([additionalDirectories, mcpServers, systemPromptAppend])
    const open = this.#client && sessionId !== undefined && this.#session?.id === sessionId ? this.#session : undefined
    this.#isOpening = true
    try {
      // An open session can't be given other folders or tools.
      if (open && open.setUp !== setUp) await this.#stopAgent()
      const client = this.#client ?? (await this.#startAgent())
      if (open?.setUp !== setUp) this.#session = { id: await this.#openSession(client, turn), setUp }
      const [id, config] = [this.#session?.id ?? '', this.#work.config]
      const wished = config && (await applyWishes(client, id, config, this.#options.configs, turn))
      if (wished && wished !== config) this.#work.setConfig(wished)
      return systemPromptAppend && !takesInstructions(client) ? `${systemPromptAppend}\n\n${prompt}` : prompt
    } finally {
      this.#isOpening = false
    }
  }

  async #startAgent(): Promise<AcpClient> {
    const { cwd, hold, launch } = this.#options
    const { args, binaryPath: command, env } = launch
    const client = await AcpClient.start(
      { command, args, cwd, env },
      {
        timeoutMs: controlMs,
        signal: this.#over.signal,
        handlers: { ...this.#files.handlers, ...this.#requests.handlers, ...toolServerHandlers },
        onUpdate: ({ sessionId, update }) => {
          this.#lastSign = performance.now()
          if (!this.#isOpening && sessionId === this.#session?.id) this.#work.hear(update)
        },
        onLost: (reason) => {
          this.#requests.withdraw()
          this.#work.settle('failed', reason.message)
          void this.#stopAgent()
        },
      },
    )
    this.#client = client
    this.#release = await hold?.(command, client.pid)
    if (this.#isClosed) await this.#stopAgent()
    return client
  }

  async #stopAgent(): Promise<void> {
    const client = this.#client
    this.#client = undefined
    await client?.close()
    await this.#release?.()
    this.#release = undefined
  }

  /** Gives the session's id. */
  async #openSession(client: AcpClient, turn: AcpAgentRunnerTurn): Promise<string> {
    const { authMode, configs, cwd, launch, onEvent } = this.#options
    const { mode, session } = await openAgentSession(client, { ...turn, authMode, cwd, env: launch.env })
    const { answer, availableCommands, configOptions, modes, sessionId } = session
    const greeting = client.agent.answer
    const tier = parseAntigravityTier(answer._meta ?? answer) ?? parseAntigravityTier(greeting._meta ?? greeting)
    if (tier) onEvent({ kind: 'tier', tier })
    onEvent({ kind: 'session_opened', sessionId, mode })
    const config = configs.remember(parseAcpConfigOptions(configOptions, modes))
    this.#work.setConfig(configs.remember(await probeModelEfforts(client, sessionId, config, configs)))
    const commands = listOf(availableCommands, recordOf)
    if (commands.length > 0) onEvent({ kind: 'available_commands', commands })
    return sessionId
  }

  /** Sends a prompt and waits until the agent has come to rest. */
  async #say(text: string, { files = [] }: Pick<AcpAgentRunnerTurn, 'files'>): Promise<PromptEnd> {
    const [client, session] = [this.#client, this.#session]
    if (!client || !session) throw new Error('The agent has ended.')
    const prompt = await buildAcpPromptBlocks(text, files, client.agent)
    const silence = new AbortController()
    const message = `Antigravity ACP prompt timed out after ${this.#idleMs}ms of inactivity.`
    this.#lastSign = performance.now() // it stands still while the computer sleeps
    const watch = setInterval(
      () => {
        // People take their time.
        if (this.#requests.areOpen) this.#lastSign = performance.now()
        else if (performance.now() - this.#lastSign >= this.#idleMs) silence.abort(new Error(message))
      },
      Math.min(1000, this.#idleMs / 4),
    )
    try {
      const end = await client.prompt(session.id, prompt, { signal: silence.signal, timeoutMs: 4 * this.#idleMs })
      if (end.stopReason === 'error') throw errorOf(end)
      return end
    } finally {
      clearInterval(watch)
      if (silence.signal.aborted) client.notify('session/cancel', { sessionId: session.id })
    }
  }

  /** Agents lose sessions now and then. Whatever is left of this one goes into the next try. */
  async #recover(turn: AcpAgentRunnerTurn, error: unknown): Promise<PromptEnd> {
    const lost = this.#session?.id
    if (this.#isClosed || !lost || !isTransientSessionNotFound(error)) throw error
    await this.#stopAgent()
    const prompt = await this.#open({ ...turn, sessionId: lost })
    const said = this.#work.reply.trim()
    const goOn = 'Continue from where you left off.'
    if (!said) return this.#say(prompt, turn)
    if (this.#session?.id === lost) return this.#say(goOn, turn)
    const context = `<prior_turn_context>\n${said.slice(-keptReply)}\n</prior_turn_context>`
    return this.#say(`${context}\n\n${goOn} Original request: ${prompt}`, turn)
  }
}

/** The agent asks us to carry what it says to tool servers, though it reaches all of them by itself. */
const toolServerHandlers = {
  'mcp/connect': (params: unknown) => ({ connectionId: trimmedTextOf(recordOf(params)?.connectionId) ?? randomUUID() }),
  'mcp/message': () => ({}),
  'mcp/disconnect': () => ({}),
}

function errorOf(end: PromptEnd): Error {
  const error = recordOf(end.error)
  const code = numberOf(error?.code) ?? errorCodes.internalError.code
  const message = textOf(error?.message) ?? 'The agent has stopped because of an error.'
  return acpErrorFromJsonRpc({ code, message, data: error }, 'session/prompt')
}
