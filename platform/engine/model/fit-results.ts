import type { ModelMessage, ModelPart, ModelResult } from '../contract/records.ts'
import { withoutMiddle } from './without-middle.ts'

/**
 * Cuts results of tools that would take up more than a quarter of the model's window, given in tokens. Otherwise a model
 * with a small one could never get past a long file: it would forget and read it again and again.
 */
export function fitResults(messages: readonly ModelMessage[], window: number): readonly ModelMessage[] {
  const fitPart = (part: ModelPart): ModelPart =>
    part.type === 'tool-result' ? { ...part, result: fitResult(part.result, (text) => fitText(text, window)) } : part
  return messages.map((message) =>
    message.role === 'tool' ? { ...message, content: message.content.map(fitPart) } : message,
  )
}

/** A text of a result as a model with this window sees it. */
export const fitText = (text: string, window: number): string => withoutMiddle(text, window / 4)

function fitResult(result: ModelResult, cut: (text: string) => string): ModelResult {
  if (typeof result === 'string') return cut(result)
  if (result.type === 'json') return { type: 'text', value: cut(JSON.stringify(result.value)) }
  if (result.type !== 'content') return { ...result, value: cut(result.value) }
  const value = result.value.map((part) => (part.type === 'text' ? { ...part, text: cut(part.text) } : part))
  return { ...result, value }
}
