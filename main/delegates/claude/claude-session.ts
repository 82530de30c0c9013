import { setTimeout as wait } from 'node:timers/promises'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { DelegateRun, DelegateRuns, RunEnd } from '../runs.ts'
import { ClaudeTurn } from './claude-turn.ts'
import type { ClaudeOptions, ClaudeQuery, ClaudeSdk } from './sdk.ts'
import { callLeadingSkill, mentionsSkill } from './skill-mentions.ts'

/** How long Claude Code may take to end its commands before it is ended itself. */
const interruptLimitMs = 2000
const rememberedReply = 4000

const lostSession =
  /no\s+conversation\s+found\s+with\s+session\s+id|(?:conversation|session(?:\s+id)?)\s+not\s+found|could\s+not\s+find\s+(?:conversation|session)/i

export interface ClaudeWork {
  readonly sdk: ClaudeSdk
  readonly options: Omit<ClaudeOptions, 'abortController' | 'resume'>
}

/** A run's conversation with Claude Code, over all its prompts. Each prompt is a process of its own. */
export class ClaudeSession {
  readonly #runs: DelegateRuns
  readonly run: DelegateRun
  /** What Claude Code calls the conversation; "" before the first answer. */
  id = ''
  /** What was said since the running prompt was sent. */
  #unsent: string[] = []
  #turn: ClaudeTurn | undefined
  #interrupt = () => {}

  constructor(runs: DelegateRuns, run: DelegateRun) {
    this.#runs = runs
    this.run = run
  }

  /** Says something into the running work. Claude Code hears it at once, unless that would cost what it does just now. */
  say(text: string): void {
    this.#unsent.push(text)
    this.#hurry()
  }

  /** Before it is at work it would forget its prompt, and with that the whole conversation. */
  #hurry(): void {
    const { isAtWork, isCompacting, result } = this.#turn ?? {}
    const isFree = isAtWork && !isCompacting && !result
    if (isFree && this.#unsent.some((text) => !mentionsSkill(text))) this.#interrupt()
  }

  /** Until Claude Code has answered the prompt and all that was said meanwhile. */
  async work(first: string, prepared: Promise<ClaudeWork>, signal: AbortSignal): Promise<RunEnd> {
    // At once: while it still ends, the person may already talk to the work that follows.
    const forget = () => {
      this.#unsent = []
    }
    signal.addEventListener('abort', forget, { once: true })
    const { options, sdk } = await prepared
    if (signal.aborted) return { status: 'stopped' }
    let prompt = callLeadingSkill(first)
    let resumed = this.id
    for (;;) {
      const turn = new ClaudeTurn(this.#runs, this.run)
      this.#turn = turn
      const earlierReply = lastWords(this.run)
      const failure = await this.#ask(prompt, turn, { sdk, options, resumed }, signal)
      const error = turn.result ? turn.result.error : (failure ?? turn.lacksResult)
      const isLost = resumed !== '' && error !== undefined && (lostSession.test(error) || !turn.hasBegun)
      // The old one is given up only for one that has begun: Claude Code may just be unable to start for a while.
      if (!isLost) this.id = turn.sessionId || this.id
      if (signal.aborted) return { status: 'stopped' }

      if (isLost) {
        resumed = ''
        this.#runs.change(this.run, { currentAction: 'Starting fresh Claude session…' })
        prompt = remind(earlierReply, prompt)
        continue
      }
      const next = this.#takeUnsent()
      if (next === undefined) {
        if (error === undefined) return { status: 'completed' }
        const early = turn.hasBegun ? '' : 'Claude Code exited before initialization completed: '
        return { status: 'failed', error: `${early}${error}` }
      }
      prompt = next
      resumed = this.id
      if (this.run.record.reply.trim()) this.#runs.step(this.run, { kind: 'reply', text: '\n\n' })
    }
  }

  /** Resolves to the reason when it fails. */
  async #ask(
    prompt: string,
    turn: ClaudeTurn,
    { options, resumed, sdk }: ClaudeWork & { readonly resumed: string },
    signal: AbortSignal,
  ) {
    const abortController = new AbortController()
    let query: ClaudeQuery | undefined
    const interrupt = () => void (query && endGently(query, abortController))
    signal.addEventListener('abort', interrupt, { once: true })
    this.#interrupt = interrupt
    try {
      query = sdk.query({ prompt, options: { ...options, abortController, ...(resumed && { resume: resumed }) } })
      for await (const message of query) {
        const wasAtWork = turn.isAtWork
        await turn.hear(message)
        if (turn.isAtWork && !wasAtWork) this.#hurry()
      }
    } catch (error) {
      return messageOf(error)
    } finally {
      this.#interrupt = () => {}
      signal.removeEventListener('abort', interrupt)
      query?.close()
    }
  }

  /** A call of a skill has to be a prompt of its own; all else goes together. */
  #takeUnsent(): string | undefined {
    const [next] = this.#unsent
    if (next === undefined) return
    const firstSkill = this.#unsent.findIndex(mentionsSkill)
    const count = firstSkill === 0 ? 1 : firstSkill < 0 ? this.#unsent.length : firstSkill
    return callLeadingSkill(this.#unsent.splice(0, count).join('\n\n'))
  }
}

async function endGently(query: ClaudeQuery, process: AbortController): Promise<void> {
  const interrupted = query.interrupt().catch((error) => logNonFatalError('agent/claude-delegate', error, 'interrupt'))
  await Promise.race([interrupted, wait(interruptLimitMs, undefined, { ref: false })])
  process.abort()
}

/** Its own, not what people have told it. */
function lastWords({ record }: DelegateRun): string {
  const said = record.activity.findLast(({ agent, kind }) => kind === 'said' && agent !== 'user')?.text
  return (record.reply.trim() || said) ?? ''
}

/** For a Claude Code that no longer knows what it has said before. */
const remind = (earlierReply: string, prompt: string) =>
  earlierReply
    ? `<prior_session_context>\n${earlierReply.slice(-rememberedReply)}\n</prior_session_context>\n\n${prompt}`
    : prompt
