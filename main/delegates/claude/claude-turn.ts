/*
 * Takes the messages of one query one at a time through `hear` and records what they mean in the
 * run: thoughts, replies, tool calls with their output, the current action, cost and turns. The
 * type of a message picks its handler. On the way the public flags are set, which `ClaudeSession`
 * reads to decide whether it may interrupt and how the prompt ended. Order matters: pieces are
 * matched against the whole answer after them, and a tool's output against the call before it.
 */
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { DelegateRun, DelegateRuns } from '../runs.ts'
import {
  type ClaudeToolDescription,
  claudeResultText,
  describeClaudeToolCall,
  previewClaudeEdit,
} from './tool-calls.ts'

const longestAction = 140
const longestOutput = 8000

/** Turns what Claude Code says while it answers one prompt into steps of the run. What isn't known here is passed over. */
export class ClaudeTurn {
  readonly #runs: DelegateRuns
  readonly #run: DelegateRun
  /**
   * By the id of the call. A tool's output comes with only that id, so the label and preview are
   * kept until then.
   */
  readonly #calls = new Map<string, ClaudeToolDescription & { readonly preview: string }>()
  /** By their index; what has begun and not ended. */
  readonly #openBlocks = new Set<number>()
  /** What has come piece by piece comes once more as a whole. */
  #heard = { thought: false, text: false }
  /**
   * Holds for the whole turn, whereas `#heard` starts over after each answer.
   */
  #hasSpoken = false
  #isCutOff = false

  /** The session in which Claude Code can go on later. */
  sessionId = ''
  /** It has said anything at all. */
  hasBegun = false
  /** It has read its prompt, and remembers it from now on. */
  isAtWork = false
  /** It makes room in its memory, and would lose that work when interrupted. */
  isCompacting = false
  /** How it ended, in its own words. */
  result: { readonly error?: string } | undefined

  constructor(runs: DelegateRuns, run: DelegateRun) {
    this.#runs = runs
    this.#run = run
  }

  /** Why an answer that ended without a result counts for nothing. */
  get lacksResult(): string {
    return this.#isCutOff
      ? 'Claude response stream was truncated before completion.'
      : 'Claude response stream ended incomplete before result frame.'
  }

  /**
   * Has to be awaited before the next message: a call is noted only after its preview is ready,
   * and output that came earlier would find no call.
   */
  async hear(said: unknown): Promise<void> {
    const message = recordOf(said) ?? {}
    this.sessionId = trimmedTextOf(message.session_id) ?? this.sessionId
    this.hasBegun ||= Boolean(message.type)
    // System messages only show that it has begun. The first typed message of another kind, such
    // as a `stream_event`, sets this for good.
    this.isAtWork ||= this.hasBegun && message.type !== 'system'
    switch (message.type) {
      case 'system':
        return this.#hearSystem(message)
      case 'stream_event':
        this.isCompacting = false
        return this.#hearPiece(recordOf(message.event) ?? {})
      case 'tool_progress': {
        const tool = trimmedTextOf(message.tool_name) ?? 'Tool'
        const description = trimmedTextOf(message.description)
        return this.#show(description ? `${tool}: ${description}` : `Running ${tool}…`)
      }
      case 'assistant':
        return this.#hearAnswer(recordOf(message.message) ?? {})
      case 'user':
        for (const block of blocksOf(message.message)) if (block.type === 'tool_result') this.#endCall(block)
        return
      case 'result':
        return this.#hearResult(message)
    }
  }

  #hearSystem({ description, status, subtype, summary }: JsonRecord): void {
    const begins = subtype === 'compacting' || status === 'compacting'
    // While compacting, a `status` message ends it unless it says `compacting` again: then both
    // are true, and `begins` wins below. When neither is true, the flag stays as it was.
    const ends =
      ['compact_boundary', 'compaction_complete'].includes(textOf(subtype) ?? '') ||
      (this.isCompacting && subtype === 'status')
    if (begins || ends) this.isCompacting = begins
    const task = subtype === 'task_started' ? description : subtype === 'task_notification' ? summary : undefined
    const action = begins ? 'Compacting conversation…' : ends ? 'Compaction complete' : trimmedTextOf(task)
    if (action) this.#show(action)
  }

  #hearPiece({ delta: told, index, type }: JsonRecord): void {
    const block = numberOf(index) ?? 0
    const delta = recordOf(told) ?? {}
    // A block still open when the result comes makes that result incomplete.
    if (type === 'content_block_start') this.#openBlocks.add(block)
    else if (type === 'content_block_stop') this.#openBlocks.delete(block)
    else if (type === 'message_stop') this.#openBlocks.clear()
    else if (type === 'message_delta') this.#noteStop(delta)
    else if (delta.type === 'thinking_delta' && this.#think(delta.thinking)) this.#heard.thought = true
    else if (delta.type === 'text_delta' && this.#say(delta.text)) this.#heard.text = true
  }

  async #hearAnswer(message: JsonRecord): Promise<void> {
    this.isCompacting = false
    this.#noteStop(message)
    // One after the other, so that the steps keep the order of the blocks though calls are
    // awaited.
    for (const block of blocksOf(message)) {
      if (block.type === 'thinking' && !this.#heard.thought) this.#think(block.thinking)
      else if (block.type === 'text' && !this.#heard.text) this.#say(block.text)
      else if (block.type === 'tool_use') await this.#beginCall(block)
    }
    // Otherwise an answer that comes only as a whole would be dropped after one that came in
    // pieces.
    this.#heard = { thought: false, text: false }
  }

  async #beginCall({ id: told, input: given, name: named }: JsonRecord): Promise<void> {
    const input = recordOf(given) ?? {}
    const name = trimmedTextOf(named) ?? 'Tool'
    // Without an id of its own, the third call of run `r` becomes `r-tool-3`.
    const id = trimmedTextOf(told) ?? `${this.#run.id}-tool-${this.#calls.size + 1}`
    const call = describeClaudeToolCall(name, input)
    const preview = await previewClaudeEdit(name, input, this.#run.record.directory)
    this.#calls.set(id, { ...call, preview })
    const { filePath, isView, label } = call
    if (isView) this.#runs.step(this.#run, { kind: 'view', id, path: filePath, found: true })
    else this.#runs.step(this.#run, { kind: 'ask', id, command: label, filePath })
  }

  #endCall({ content, is_error: isError, tool_use_id: told }: JsonRecord): void {
    const id = trimmedTextOf(told) ?? ''
    const call = this.#calls.get(id)
    // A view was recorded in full when it was called, so its output adds nothing.
    if (!call || call.isView) return
    // Only the tool's output is cut; the preview follows it at full length.
    const output = [claudeResultText(content).slice(0, longestOutput), call.preview].filter(Boolean).join('\n')
    const exit = isError === true ? 1 : 0
    this.#runs.step(this.#run, { kind: 'command', id, command: call.label, exit, timed_out: false, output })
  }

  #hearResult(message: JsonRecord): void {
    // Added to what earlier prompts of the run have used: 3 turns on record and 2 told make 5. A
    // number that isn't told leaves its field alone.
    const { costUsd = 0, turns = 0 } = this.#run.record
    const cost = numberOf(message.total_cost_usd)
    const count = numberOf(message.num_turns)
    this.#runs.change(this.#run, {
      ...(cost !== undefined && { costUsd: costUsd + cost }),
      ...(count !== undefined && { turns: turns + count }),
    })
    const text = trimmedTextOf(message.result)
    // The result repeats the reply, so its text counts only when nothing was said before.
    if (!this.#hasSpoken) this.#say(text)
    const subtype = textOf(message.subtype) ?? ''
    const reason = textOf(message.terminal_reason) ?? ''
    // Any of these outweighs a `success`, as the answer may lack its end.
    const isIncomplete =
      ['aborted_streaming', 'aborted_tools', 'max_tokens'].includes(reason) ||
      subtype === 'error_max_turns' ||
      this.#isCutOff ||
      this.#openBlocks.size > 0
    const hasFailed = isIncomplete || message.is_error === true || !['', 'success'].includes(subtype)
    const errors = listOf(message.errors, trimmedTextOf).join('; ')
    const incomplete = isIncomplete && `Claude stream ended incomplete (${reason || subtype || 'truncated'}).`
    // The most telling reason comes first. With `success`, no errors and the reason `max_tokens`,
    // it reads "Claude stream ended incomplete (max_tokens)." An empty object means success, while
    // `undefined` means that no result came.
    this.result = hasFailed ? { error: errors || incomplete || text || subtype || 'Claude delegate run failed.' } : {}
  }

  /**
   * Pieces and whole answers both report here, and once set it stays set.
   */
  #noteStop(told: JsonRecord): void {
    this.#isCutOff ||= told.stop_reason === 'max_tokens'
  }

  #think(thought: unknown): boolean {
    const text = textOf(thought) ?? ''
    if (text) this.#runs.step(this.#run, { kind: 'thought', text })
    return text !== ''
  }

  /**
   * Tells whether there was any text, so that an empty piece doesn't keep the whole from being
   * recorded.
   */
  #say(said: unknown): boolean {
    const text = textOf(said) ?? ''
    if (text) this.#runs.step(this.#run, { kind: 'reply', text })
    this.#hasSpoken ||= text !== ''
    return text !== ''
  }

  #show(action: string): void {
    this.#runs.change(this.#run, { currentAction: action.slice(0, longestAction) })
  }
}

const blocksOf = (message: unknown): readonly JsonRecord[] => listOf(recordOf(message)?.content, recordOf)
