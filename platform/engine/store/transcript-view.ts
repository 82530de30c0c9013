/*
 * Turns stored messages into the form that sessions show to readers. Only assistant messages
 * change: a tool call that has ended is followed by a separate result part, and the text parts
 * appear a second time under `parts`. The stored messages are left as they are.
 */
import type { AssistantPart, EngineSessionMessage, ResultPart, ToolState } from '../contract/records.ts'
import type { StoredMessage, StoredPart } from '../parts.ts'

/** Adds the copies that readers of `sessions.context` look for. */
export function transcriptView(messages: readonly StoredMessage[]): readonly EngineSessionMessage[] {
  return messages.map((message) => {
    if (message.type !== 'assistant') return message
    // Taken out by name so that the count stays out of `answer`, and with it out of the view.
    const { contextTokens: _, content, ...answer } = message
    return {
      ...answer,
      content: content.flatMap(viewsOfPart),
      parts: content.filter((part) => part.type === 'text'),
    }
  })
}

function viewsOfPart(part: StoredPart): AssistantPart[] {
  if (part.type !== 'tool') return [part]
  const { id, name, state } = part
  if (state.status === 'streaming') return [part]
  const call: AssistantPart = { ...part, input: state.input }
  const result = resultOf(state)
  // A call that still runs has no result yet and stays alone.
  return result ? [call, { type: 'tool-result', id, name, result }] : [call]
}

function resultOf(state: ToolState) {
  if (state.status === 'completed') return { type: 'text' as const, value: textOf(state.content) }
  if (state.status === 'error') return { type: 'error' as const, value: state.error.message }
  return undefined
}

/**
 * A part without text is shown by its name: a text "Done" and a file "a.png" give "Done", then
 * "[a.png]" on the next line.
 */
const textOf = (content: readonly ResultPart[]) =>
  content.map((part) => (part.type === 'text' ? part.text : `[${part.name}]`)).join('\n')
