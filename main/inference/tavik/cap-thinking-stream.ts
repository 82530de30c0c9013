import { type JsonRecord, listOf, numberOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import {
  EventSplitter,
  eventData,
  filterText,
  isEventStream,
  type TextFilter,
} from '../../local-servers/protocol/response-body.ts'
import { tell } from '../kit/callbacks.ts'
import { estimateThinkingTokens, shortenThought } from './thinking-budget.ts'

/** What was reached when a model had thought for too long. */
export interface ThinkingBudgetHit {
  readonly sessionId?: string
  readonly maxThinkingTokens: number
  readonly estimatedReasoningTokens: number
  /** The thought so far, without its middle when it is long. */
  readonly truncatedDraft: string
  readonly timestampMs: number
}

export interface CapThinkingOptions {
  readonly maxThinkingTokens: number
  readonly sessionId?: string
  /** Of the request. */
  readonly signal: AbortSignal
  /** Asks the model to go on without thinking. Its answer takes the place of what would have come. */
  readonly continueAfterCap: (hit: ThinkingBudgetHit) => Promise<Response>
  readonly onBudgetHit: (hit: ThinkingBudgetHit) => void
  /** The model has answered within its budget. */
  readonly onCleanFinish: () => void
}

const budgetNotice = '\n[Agent Tavik thinking budget reached; proceeding directly to concrete action.]'

/** Watches a stream while it is nothing but thoughts, and cuts it when they reach the budget. */
export function capThinkingStream(response: Response, options: CapThinkingOptions): Response {
  const isWatched = options.maxThinkingTokens > 0 && response.ok && isEventStream(response)
  return isWatched ? filterText(response, new ThinkingCap(options)) : response
}

class ThinkingCap implements TextFilter {
  readonly #options: CapThinkingOptions
  readonly #events = new EventSplitter()
  #thought = ''
  /** The model has begun to answer. */
  #hasAnswered = false
  continueWith?: () => Promise<Response>

  constructor(options: CapThinkingOptions) {
    this.#options = options
  }

  take(text: string): string {
    if (this.#hasAnswered) return text
    for (const event of this.#events.take(text)) if (!this.#hasAnswered) this.#takeEvent(event)
    const tokens = this.#hasAnswered ? 0 : estimateThinkingTokens(this.#thought)
    if (tokens >= this.#options.maxThinkingTokens) this.continueWith = () => this.#act(tokens)
    return text
  }

  end(): string {
    tell(this.#options.onCleanFinish)
    return ''
  }

  #takeEvent(event: string) {
    const [choice] = listOf(parseRecord(eventData(event) ?? '')?.choices, recordOf)
    const { reasoning_content, content, tool_calls } = recordOf(choice?.delta) ?? {}
    this.#thought += textOf(reasoning_content) ?? ''
    const said = textOf(content) ?? ''
    // Some models write their thoughts between tags into the text.
    if (said.includes('<think>') && !said.includes('</think>')) this.#thought += said
    else this.#hasAnswered = said !== '' || (Array.isArray(tool_calls) && tool_calls.length > 0)
  }

  async #act(tokens: number): Promise<Response> {
    const { continueAfterCap, maxThinkingTokens, onBudgetHit, sessionId, signal } = this.#options
    const hit = {
      ...(sessionId && { sessionId }),
      maxThinkingTokens,
      estimatedReasoningTokens: tokens,
      truncatedDraft: shortenThought(this.#thought),
      timestampMs: Date.now(),
    }
    tell(() => onBudgetHit(hit))
    const next = await continueAfterCap(hit).catch(() => null)
    signal.throwIfAborted()
    if (!next?.ok || !next.body) return new Response(closingEvents)
    return filterText(next, { take: (events) => rewriteSseChunks(events, tokens) })
  }
}

/** Ends the answer. It has no usage: a prompt of no tokens would keep the conversation from being compacted. */
const closingEvents = `data: ${JSON.stringify({
  id: 'chatcmpl-tavik-cap',
  object: 'chat.completion.chunk',
  choices: [{ index: 0, delta: { content: budgetNotice }, finish_reason: 'stop' }],
})}\n\ndata: [DONE]\n\n`

/** Adds the thought that was cut off to what events tell of used tokens. */
function rewriteSseChunks(events: string, cutTokens: number): string {
  if (!events.includes('"usage"')) return events
  return events
    .split('\n\n')
    .map((event) => addToUsage(event, cutTokens))
    .join('\n\n')
}

function addToUsage(event: string, cutTokens: number): string {
  const chunk = parseRecord(eventData(event) ?? '')
  const usage = recordOf(chunk?.usage)
  if (!usage) return event
  const details = recordOf(usage.completion_tokens_details)
  const more = (counts: JsonRecord | undefined, name: string) => ({
    [name]: (numberOf(counts?.[name]) ?? 0) + cutTokens,
  })
  const added = {
    ...usage,
    ...more(usage, 'completion_tokens'),
    ...more(usage, 'total_tokens'),
    completion_tokens_details: { ...details, ...more(details, 'reasoning_tokens') },
  }
  return `data: ${JSON.stringify({ ...chunk, usage: added })}`
}
