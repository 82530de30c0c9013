import type { EngineSessionMessage, ModelMessage } from '#platform/engine/index.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { callInput, writeToolOf } from '../core/tool-calls.ts'

/** A call that writes and never reached its tool, because the model's answer broke off in the middle of it. */
export interface CutWrite {
  /** Names this one failure. */
  readonly failureKey: string
  readonly toolName: string
  readonly errorText: string
}

const brokenStream = [
  'ended without finish_reason',
  'incomplete-stream',
  'stream_interrupted',
  'stream interrupted before completion',
  'tool.input-incomplete',
  'tool call arguments were not completed',
]

const describedKeys = ['message', 'type', 'code', 'classification', 'value', 'body', 'response', 'error']
const deepest = 4

/** Whether an error says that a model's answer broke off. Errors of providers lie inside each other. */
export function isIncompleteStreamError(error: unknown): boolean {
  const said = describeProviderError(error).toLowerCase()
  return brokenStream.some((words) => said.includes(words))
}

/** All that an error says, one piece a line. */
export function describeProviderError(error: unknown, depth = 0): string {
  if (depth > deepest) return ''
  if (typeof error === 'number' || typeof error === 'boolean') return String(error)
  const record = recordOf(error)
  if (!record) return textOf(error) ?? ''
  const pieces = describedKeys.map((key) => {
    const value = record[key]
    return textOf(value) ?? (recordOf(value) ? describeProviderError(value, depth + 1) : '')
  })
  return pieces.filter(Boolean).join('\n')
}

/**
 * The latest call that writes, if it was cut off and no later one has succeeded. Takes the messages of a request or those
 * of the transcript; what lies before a compaction doesn't count.
 */
export function findRetryableStreamFailure(
  messages: readonly (EngineSessionMessage | ModelMessage)[],
): CutWrite | undefined {
  for (const [index, message] of [...messages.entries()].reverse()) {
    if ('type' in message && message.type === 'compaction') return
    for (const { id, name, input, error } of writesOf(message).reverse()) {
      const toolName = writeToolOf(name, input)
      if (!toolName) continue
      if (error === undefined) return
      if (!isIncompleteStreamError(error)) continue
      const failureKey = `${message.id || `idx_${index}`}:${id || toolName}`
      return { failureKey, toolName, errorText: describeProviderError(error) }
    }
    // The agent has ended its turn since.
    if ('type' in message && message.type === 'assistant' && message.finish === 'stop' && !message.error) return
  }
}

interface EndedCall {
  readonly id: string
  readonly name: string
  readonly input: ReturnType<typeof callInput>
  /** Undefined when the call has succeeded. */
  readonly error?: unknown
}

function writesOf(message: EngineSessionMessage | ModelMessage): EndedCall[] {
  if ('role' in message) {
    if (message.role !== 'tool') return []
    return message.content.flatMap((part) => {
      if (part.type !== 'tool-result') return []
      const { id, name, result } = part
      const isError = typeof result !== 'string' && result.type === 'error'
      return [{ id, name, input: {}, ...(isError && { error: result.value }) }]
    })
  }
  if (message.type !== 'assistant') return []
  return message.content.flatMap((part): EndedCall[] => {
    if (part.type !== 'tool') return []
    const { id, name, state } = part
    const input = 'input' in state ? callInput(state.input) : {}
    if (state.status === 'completed') return [{ id, name, input }]
    const error = state.status === 'error' ? state.error : message.error
    return error ? [{ id, name, input, error }] : []
  })
}
