/*
 * Sorts an agent's updates in `hear` and turns them into events, while keeping the reply,
 * thoughts, usage and config for whoever reads them. Between `beginTurn` and `endTurn` text adds
 * to `reply`; outside a turn it gathers in a continuation, which settles after a quiet spell once
 * no tool is left that may outlive its turn. Tool calls and plans pass through `AgentTools`, whose
 * callbacks feed the same `emit`.
 */
import { listOf, numberOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { Update } from '../../../acp/translate.ts'
import { modeState, parseAcpConfigOptions } from '../protocol/session-config.ts'
import { collectAcpToolDiffs } from '../protocol/tool-output.ts'
import type { AcpAgentRunnerEvent, AcpTurnUsage, ParsedAcpConfig } from '../runner-events.ts'
import { AgentTools, type AgentToolsOptions } from './agent-tools.ts'

export interface AgentWorkOptions extends Pick<AgentToolsOptions, 'files' | 'home'> {
  readonly emit: (event: AcpAgentRunnerEvent) => void
}

/** After so long without a word an agent that works on by itself has come to rest. */
const quietMs = 400

/** Makes of an agent's updates what people see: its words, its tools, its plan. */
export class AgentWork {
  /** Of this turn. */
  reply = ''
  thought = ''
  /** Else the agent works on by itself. */
  inTurn = false
  config: ParsedAcpConfig | undefined
  /**
   * Carried across turns: `beginTurn` doesn't reset it, and newly told counts replace old ones
   * instead of adding up.
   */
  usage: AcpTurnUsage = {
    inputTokens: 0,
    outputTokens: 0,
    thoughtTokens: 0,
    cachedReadTokens: 0,
    cachedWriteTokens: 0,
    contextUsedTokens: 0,
    contextWindowSize: 0,
  }
  readonly tools: AgentTools
  readonly #emit: AgentWorkOptions['emit']
  /**
   * Marks the tools begun in a turn, so that `endTurn` closes those and leaves the ones marked
   * null.
   */
  #turn = 0
  /** What follows a message in between begins a new paragraph, once the agent has turned to it. */
  #paragraph: 'goes on' | 'ends with the work' | 'has ended' = 'goes on'
  /** Of the agent's that was heard last, if it tells them apart. */
  #messageId: string | undefined
  /** What the agent has said since its turn; undefined while it rests. */
  #continuation: string | undefined
  #quiet: NodeJS.Timeout | undefined

  constructor({ emit, ...options }: AgentWorkOptions) {
    this.#emit = emit
    this.tools = new AgentTools({
      ...options,
      // `inTurn` is read when the event fires, so a helper's task begun in a turn but finished
      // after it reports its end as continuation.
      onTool: (tool) => emit({ kind: 'tool', tool, continuation: !this.inTurn }),
      onPlan: (plan) => emit({ kind: 'plan', plan }),
    })
  }

  /** Whether the agent works on after its turn. */
  get goesOn(): boolean {
    // A continuation of only thoughts or tools is an empty string and still counts, hence the test
    // against undefined.
    return this.#continuation !== undefined || this.tools.goOn
  }

  beginTurn(): void {
    // Also stops the quiet timer, which would otherwise settle the old continuation in the middle
    // of the new turn. No `continuation_settled` is emitted for it.
    this.#endContinuation()
    this.inTurn = true
    this.#turn++
    this.reply = ''
    this.thought = ''
    this.#paragraph = 'goes on'
  }

  /** A message has come in between. */
  interject(): void {
    // With no reply yet there is nothing to set apart. Otherwise the break waits for the next tool
    // call or usage update, since text until then still belongs to the old paragraph.
    if (this.reply) this.#paragraph = 'ends with the work'
  }

  /** Closes the tools that the agent has left open in its turn. */
  endTurn(status: 'failed' | 'cancelled'): void {
    // Comes before `inTurn` changes, so these closing events still count as part of the turn.
    this.tools.settle(status, { turn: this.#turn })
    this.inTurn = false
  }

  /** The agent won't go on. */
  settle(status: 'failed' | 'cancelled', reason?: string): void {
    this.#endContinuation()
    this.tools.settle(status, { reason })
  }

  setConfig(config: ParsedAcpConfig): void {
    this.config = config
    this.#emit({ kind: 'config_synced', config })
  }

  addUsage(value: unknown): void {
    const told = recordOf(value) ?? {}
    // A copy, because the former object has already gone out with a `usage` event.
    const usage = { ...this.usage }
    for (const [field, names] of usageNames) {
      // The first name that is present wins. A count of 0 or a missing one keeps the former value:
      // `{ input_tokens: 120, output_tokens: 0 }` sets `inputTokens` to 120 and leaves
      // `outputTokens` as it was.
      const count = numberOf(names.map((name) => told[name]).find((count) => count !== undefined))
      if (count) usage[field] = count
    }
    this.usage = usage
  }

  hear(update: Update): void {
    const continuation = !this.inTurn
    const text = textIn(update)
    switch (update.sessionUpdate) {
      case 'agent_thought_chunk':
      case 'agent_thought':
        if (!text) break
        // A thought starts or prolongs the continuation but adds nothing to its reply.
        if (continuation) this.#goOn()
        else this.thought += text
        this.#emit({ kind: 'thought_delta', text, continuation })
        break
      case 'agent_message_chunk':
      case 'agent_message':
        if (!text) break
        if (continuation) this.#goOn(text)
        else this.reply += this.#beginParagraph(text, trimmedTextOf(update.messageId)) + text
        this.#emit({ kind: 'text_delta', text, continuation })
        break
      case 'tool_call':
        this.#endParagraph()
        if (continuation) this.#goOn()
        // Null keeps a tool begun outside a turn from being closed by a later `endTurn`.
        this.tools.start(update, continuation ? null : this.#turn)
        break
      case 'tool_call_update':
      case 'tool_call_content_chunk':
      case 'terminal_output_chunk':
        if (continuation) this.#goOn()
        this.tools.update(update)
        break
      case 'subagent_completed':
      case 'subagent_update':
        this.tools.updateHelper(update)
        break
      case 'plan':
        this.tools.showPlan(update)
        break
      case 'config_option_update':
        this.setConfig(parseAcpConfigOptions(update.configOptions, modeState(this.config)))
        break
      case 'available_commands_update':
        this.#emit({ kind: 'available_commands', commands: listOf(update.availableCommands, recordOf) })
        break
      case 'session_info_update': {
        const title = trimmedTextOf(update.title)
        if (title) this.#emit({ kind: 'session_title', title })
        break
      }
      case 'usage':
      case 'usage_update':
        this.#endParagraph()
        this.addUsage(update.usage ?? update)
        this.#emit({ kind: 'usage', usage: this.usage, continuation })
    }
    // Any update outside a turn restarts the quiet spell, and one that closes the last lasting
    // tool lets it begin.
    if (continuation) this.#watchRest()
  }

  #endParagraph(): void {
    if (this.#paragraph === 'ends with the work') this.#paragraph = 'has ended'
  }

  /**
   * Gives the break to put before `next`, and emits it too, so that the deltas add up to `reply`.
   * The very first message has a new id but gets no break, as `reply` is empty; nor is one added
   * where whitespace already stands at the seam.
   */
  #beginParagraph(next: string, messageId?: string): string {
    const isOther = messageId !== undefined && messageId !== this.#messageId
    this.#messageId = messageId
    if (this.#paragraph !== 'has ended' && !isOther) return ''
    this.#paragraph = 'goes on'
    if (!/\S$/.test(this.reply) || !/^\S/.test(next)) return ''
    this.#emit({ kind: 'text_delta', text: '\n\n', continuation: false })
    return '\n\n'
  }

  #goOn(text = ''): void {
    if (this.#continuation === undefined) this.#emit({ kind: 'continuation_started' })
    this.#continuation = (this.#continuation ?? '') + text
  }

  #watchRest(): void {
    clearTimeout(this.#quiet)
    // While a lasting tool is open no timer runs, however long the agent is silent.
    if (this.#continuation === undefined || this.tools.goOn) return
    this.#quiet = setTimeout(() => {
      // Taken before `#endContinuation` clears it.
      const reply = this.#continuation?.trim() ?? ''
      this.#endContinuation()
      this.#emit({ kind: 'continuation_settled', reply })
    }, quietMs).unref()
  }

  #endContinuation(): void {
    clearTimeout(this.#quiet)
    this.#continuation = undefined
  }
}

const textIn = ({ content, text }: Update) => collectAcpToolDiffs(content ?? text).raw

/** The names that agents give to each count. */
const usageNames = [
  ['inputTokens', ['inputTokens', 'input_tokens']],
  ['outputTokens', ['outputTokens', 'output_tokens']],
  ['thoughtTokens', ['thoughtTokens', 'reasoning_tokens']],
  ['cachedReadTokens', ['cachedReadTokens', 'cache_read_tokens']],
  ['cachedWriteTokens', ['cachedWriteTokens', 'cache_write_tokens']],
  ['contextUsedTokens', ['used', 'totalTokens']],
  ['contextWindowSize', ['size', 'contextWindow']],
] as const
