import type { EngineConfig } from '../contract/engine.ts'
import { fitResults } from '../model/fit-results.ts'
import { transcriptToMessages } from '../model/transcript-to-messages.ts'
import { estimateTokens } from '../model/usage.ts'
import { withoutMiddle } from '../model/without-middle.ts'
import type { StoredAnswer, StoredMessage } from '../parts.ts'
import type { ContextMessages } from '../store/messages.ts'

const defaultBuffer = '10%'
const defaultKeptTokens = 2048

/**
 * The newest answer since the last compaction, or the refusal of a request that was too long. Without one there is
 * nothing new to compact.
 */
export function lastAnswer({ compaction, messages }: ContextMessages): StoredAnswer | undefined {
  const answer = messages.findLast(
    (message) => message.type === 'assistant' && (message.contextTokens !== undefined || isTooLong(message.error)),
  )
  // Messages that a compaction kept are older than it. Ids sort by time.
  return answer?.type === 'assistant' && answer.id > (compaction?.id ?? '') ? answer : undefined
}

/** Whether a compaction would leave out anything: there is a complete answer since the last one. */
export const canBeShortened = ({ compaction, messages }: ContextMessages): boolean =>
  messages.some(
    (message) =>
      message.type === 'assistant' && message.contextTokens !== undefined && message.id > (compaction?.id ?? ''),
  )

/**
 * Whether the next request would leave too little room in the window. It goes by the size of the last request as it
 * was sent: the context hooks may have shortened the messages already.
 */
export function windowIsFull(context: ContextMessages, window: number, config: EngineConfig['compaction']): boolean {
  const answer = lastAnswer(context)
  if (!answer) return false
  if (isTooLong(answer.error)) return true
  const later = context.messages.slice(context.messages.indexOf(answer) + 1)
  const results = answer.content.filter((part) => part.type === 'tool')
  const added = results.length > 0 || later.length > 0 ? sizeOf([{ ...answer, content: results }, ...later], window) : 0
  return (answer.contextTokens ?? 0) + added > window - bufferOf(window, config?.buffer)
}

/** Each provider says in its own words that a request doesn't fit into the model's window. */
const ofContext = /context (length|size|window|limit)|`inputs` tokens \+/i
const ofLength = /too long|tokens?\b.*(exceed|limit|maximum)|(exceed|limit|maximum)\b.*token/i
/** How much may be answered. Who refuses that says nothing of the conversation. */
const answerLimit = /max_(?:completion_|output_)?tokens/g

export function isTooLong(error: { readonly message: string; readonly status?: number } | undefined): boolean {
  if (!error) return false
  const { message, status } = error
  // Some say it when the answer has begun, and then there is no status.
  if (status === undefined) return ofContext.test(message)
  return (
    [400, 413, 422].includes(status) && (ofContext.test(message) || ofLength.test(message.replace(answerLimit, '')))
  )
}

/** The first message that stays as it is: the newest that fit, and at least what nobody has answered yet. */
export function startOfTail({ messages }: ContextMessages, config: EngineConfig['compaction']): string | undefined {
  const room = config?.keep?.tokens ?? defaultKeptTokens
  let keepID: string | undefined
  let size = 0
  let answered = false
  for (const message of messages.toReversed()) {
    if (message.type === 'assistant' && !message.superseded) answered = true
    size += sizeOf([message])
    if (size > room && answered) break
    keepID = message.id
  }
  return keepID
}

/** What the agent is at work on, word for word as far as there is room. Undefined at rest, or when the tail tells it. */
export function openRequest(
  { compaction, messages }: ContextMessages,
  keepID: string | undefined,
  config: EngineConfig['compaction'],
): string | undefined {
  const begun = messages.findLastIndex(({ type }) => type === 'idle') + 1
  const kept = messages.findIndex(({ id }) => id === keepID)
  const replaced = messages.slice(begun, kept < 0 ? undefined : Math.max(begun, kept))
  const texts = replaced.flatMap((message) =>
    message.type === 'user' || message.type === 'synthetic' ? [message.text] : [],
  )
  if (begun === 0 && compaction?.request) texts.unshift(compaction.request)
  const room = config?.keep?.tokens ?? defaultKeptTokens
  return withoutMiddle(texts.join('\n\n'), room) || undefined
}

const sizeOf = (messages: readonly StoredMessage[], window = Infinity) => {
  const told = fitResults(transcriptToMessages(messages, ''), window)
  return told.length === 0 ? 0 : estimateTokens(told)
}

function bufferOf(window: number, buffer: string | number = defaultBuffer): number {
  if (typeof buffer === 'number') return buffer
  const amount = Number.parseFloat(buffer)
  return buffer.trim().endsWith('%') ? (window * amount) / 100 : amount
}
