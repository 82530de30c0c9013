import { type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { parseJsonRecord } from '../../local-servers/protocol/parse-json.ts'
import { eventData, isEventStream, withBody } from '../../local-servers/protocol/response-body.ts'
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

/**
 * Watches a stream while it is nothing but thoughts, and cuts it when they reach the budget. Every piece that arrives has
 * to consist of whole events, as the rewriting of tool calls leaves them.
 */
export function capThinkingStream(response: Response, options: CapThinkingOptions): Response {
  const { maxThinkingTokens, sessionId, signal } = options
  if (maxThinkingTokens <= 0 || !response.ok || !response.body || !isEventStream(response)) return response
  const decoder = new TextDecoder()
  const encoder = new TextEncoder()
  let reader = response.body.getReader()

  async function* answer() {
    const thought = new ThoughtWatcher()
    for await (const piece of piecesOf(reader)) {
      yield piece
      if (!thought.hasEnded) thought.take(decoder.decode(piece))
      if (thought.tokens >= maxThinkingTokens) return yield* recovery(thought)
    }
    tell(options.onCleanFinish)
  }

  async function* recovery({ text, tokens }: ThoughtWatcher): AsyncGenerator<Uint8Array> {
    const hit = {
      ...(sessionId && { sessionId }),
      maxThinkingTokens,
      estimatedReasoningTokens: tokens,
      truncatedDraft: shortenThought(text),
      timestampMs: Date.now(),
    }
    tell(() => options.onBudgetHit(hit))
    // A server with a single slot takes the next request only when this one has ended.
    reader.cancel().catch(() => {})
    const next = await options.continueAfterCap(hit).catch(() => null)
    signal.throwIfAborted()
    if (!next?.ok || !next.body) {
      yield encoder.encode(closingEvents)
      return
    }
    reader = next.body.getReader()
    for await (const piece of piecesOf(reader)) yield encoder.encode(rewriteSseChunks(decoder.decode(piece), tokens))
  }

  const pieces = answer()
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(out) {
        const { done, value } = await pieces.next()
        if (done) out.close()
        else out.enqueue(value)
      },
      cancel: (reason) => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  )
  return withBody(response, body)
}

async function* piecesOf(reader: ReadableStreamDefaultReader<Uint8Array>) {
  for (let next = await reader.read(); !next.done; next = await reader.read()) yield next.value
}

/** Collects what a model thinks before it says anything. */
class ThoughtWatcher {
  text = ''
  /** The model has begun to answer. */
  hasEnded = false

  get tokens(): number {
    return this.hasEnded ? 0 : estimateThinkingTokens(this.text)
  }

  take(events: string): void {
    for (const event of events.split('\n\n')) if (!this.hasEnded) this.#takeEvent(event)
  }

  #takeEvent(event: string) {
    const [choice] = listOf(parseJsonRecord(eventData(event) ?? '')?.choices, recordOf)
    const { reasoning_content, content, tool_calls } = recordOf(choice?.delta) ?? {}
    this.text += textOf(reasoning_content) ?? ''
    const said = textOf(content) ?? ''
    // Some models write their thoughts between tags into the text.
    if (said.includes('<think>') && !said.includes('</think>')) this.text += said
    else this.hasEnded = said !== '' || (Array.isArray(tool_calls) && tool_calls.length > 0)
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
  const chunk = parseJsonRecord(eventData(event) ?? '')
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
