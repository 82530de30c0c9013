/*
 * Plays a scripted Claude session behind the SDK's `query`, and writes a small executable that
 * only prints a version. Each query yields an init message, then what the script yields, then a
 * result, all under one session id. The session ids are kept, so that a later query can resume
 * one. An interruption reaches the script as a signal and changes how the query ends. `close`
 * removes the folder with the executable.
 */
import { randomUUID } from 'node:crypto'
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { ClaudeOptions, ClaudeSdk } from '#main/delegates/claude/sdk.ts'

/** How Claude Code answers a prompt: with the messages that it yields. */
export type ClaudeScript = (claude: ScriptedClaude) => AsyncIterable<object>

export interface ScriptedClaude {
  readonly prompt: string
  readonly options: ClaudeOptions
  /** Comes when the program interrupts it. */
  readonly interrupted: AbortSignal
  think(text: string): Iterable<object>
  say(text: string): Iterable<object>
  /** Asks whether it may, and then tells what came of it. */
  use(tool: string, input: object, result?: string, context?: object): AsyncIterable<object>
}

/** Plays the Claude Agent SDK and the program that it drives, whose sessions it remembers. */
export async function startClaudePeer(script: ClaudeScript) {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-claude-'))
  const program = path.join(folder, 'claude')
  await writeFile(program, '#!/bin/sh\necho "2.1.400 (Claude Code)"\n')
  // A newly written file isn't executable by default, so it couldn't be started.
  await chmod(program, 0o755)
  const sessions = new Set<string>()
  const asked: Parameters<ClaudeSdk['query']>[0][] = []
  let fault = ''

  // The request is recorded at once, but the generator runs only when somebody reads from it. A
  // breakdown set in between therefore still counts.
  const query: ClaudeSdk['query'] = (request) => {
    asked.push(request)
    const { options, prompt } = request
    const interrupting = new AbortController()
    const { signal } = options.abortController
    // The script has one signal to watch, whether the caller aborts or interrupts.
    signal.addEventListener('abort', () => interrupting.abort())
    const answer = async function* () {
      if (fault) throw new Error(fault)
      const session_id = options.resume ?? randomUUID()
      // An unknown session ends in an error result instead of an exception, and the script isn't
      // run.
      if (options.resume && !sessions.has(options.resume)) {
        const errors = [`No conversation found with session ID: ${options.resume}`]
        yield { type: 'result', subtype: 'error_during_execution', is_error: true, errors, session_id }
        return
      }
      // Added before the script runs, so an interrupted session can be resumed as well.
      sessions.add(session_id)
      yield { type: 'system', subtype: 'init', session_id }
      const { signal: interrupted } = interrupting
      const claude = { prompt, options, interrupted, think, say, use: useWith(options, interrupted) }
      for await (const message of script(claude)) {
        // Looked at only when a message arrives, and that message is dropped. A script that waits
        // for something must watch `interrupted` itself, or the query hangs.
        if (interrupted.aborted) break
        yield { ...message, session_id }
      }
      // Aborting the caller's controller makes the query throw. `interrupt` and `close` leave that
      // signal alone, so they end in an "aborted_streaming" result.
      if (signal.aborted) throw new Error('Claude Code process aborted by user')
      const end = interrupted.aborted
        ? { subtype: 'error_during_execution', terminal_reason: 'aborted_streaming', is_error: true }
        : { subtype: 'success', is_error: false }
      yield { type: 'result', ...end, total_cost_usd: 0.25, num_turns: 1, session_id }
    }
    return Object.assign(answer(), { interrupt: async () => interrupting.abort(), close: () => interrupting.abort() })
  }
  return {
    program,
    asked,
    sdk: { query, startup: async () => ({ close: () => {} }) } satisfies ClaudeSdk,
    forgetSessions: () => sessions.clear(),
    /** It can't start for this reason, until there is none any more. */
    breakDown: (reason: string) => {
      fault = reason
    },
    // Fails when the folder is already gone, so call it once.
    close: () => rm(folder, { recursive: true }),
  }
}

const think = (thinking: string) => streamed('thinking', { type: 'thinking_delta', thinking }, { thinking })
const say = (text: string) => streamed('text', { type: 'text_delta', text }, { text })

/** Everything comes twice: in pieces, and then as a whole. */
function streamed(type: string, delta: object, whole: object): object[] {
  // `say('Hi')` gives a block start, one delta with all of "Hi", a block stop and the whole
  // assistant message.
  const piece = (event: object) => ({ type: 'stream_event', event: { index: 0, ...event } })
  return [
    piece({ type: 'content_block_start', content_block: { type } }),
    piece({ type: 'content_block_delta', delta }),
    piece({ type: 'content_block_stop' }),
    { type: 'assistant', message: { content: [{ type, ...whole }] } },
  ]
}

const useWith = ({ canUseTool }: ClaudeOptions, signal: AbortSignal): ScriptedClaude['use'] =>
  async function* (name, input, result = '', context = {}) {
    // Links the result to its call.
    const id = `toolu_${randomUUID()}`
    yield { type: 'assistant', message: { content: [{ type: 'tool_use', id, name, input }] } }
    // Asked only when the reader comes back for more, so the call has been seen by then. The copy
    // keeps a callback that sets fields on its input from changing the message already sent.
    const decision = await canUseTool(name, { ...input }, { signal, ...context })
    // A decision that allows the tool must bring `updatedInput`, since taking `answers` from
    // undefined would throw.
    const isRefused = decision.behavior === 'deny'
    // Who asks people finds their answers in the arguments.
    const { answers } = isRefused ? {} : decision.updatedInput
    // No tool runs. A refusal gives its message, answers are given as JSON, and otherwise the
    // script's `result` is used.
    const text = isRefused ? decision.message : answers ? JSON.stringify(answers) : result
    const told = { is_error: isRefused, content: [{ type: 'text', text }] }
    yield { type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: id, ...told }] } }
  }
