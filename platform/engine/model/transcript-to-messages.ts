/*
 * Turns a stored transcript into the messages for one provider, without changing the transcript.
 * Each stored message gives none, one or two messages, and the order is kept. An answer is split
 * into what the assistant said and the results of its calls.
 */
import type { ModelMessage, ModelPart, ModelResult, PromptFile, ToolState, WireExtras } from '../contract/records.ts'
import type { StoredAnswer, StoredMessage, TranscriptToMessages } from '../parts.ts'
import { lastRefusal, withoutFiles } from './refused-files.ts'

/** What a model is told of a transcript; the same transcript always gives the same messages. */
export const transcriptToMessages: TranscriptToMessages = (transcript, providerID) => {
  // Only messages before this index lose their files; those from it onwards keep theirs.
  const refusal = lastRefusal(transcript)
  return transcript.flatMap((message, index) =>
    messagesOf(index < refusal ? withoutFiles(message) : message, providerID),
  )
}

function messagesOf(message: StoredMessage, providerID: string): ModelMessage[] {
  switch (message.type) {
    case 'user':
      return [{ id: message.id, role: 'user', content: promptContent(message.text, message.files) }]
    case 'synthetic':
      // Without a text it's a note of the host for itself.
      return message.text ? [{ id: message.id, role: 'user', content: message.text }] : []
    case 'assistant':
      // Only the provider's id is compared, so another model of the same provider still gets the
      // reasoning.
      return message.superseded ? [] : answerMessages(message, message.model.providerID === providerID)
    default:
      return []
  }
}

function promptContent(text: string, files: readonly PromptFile[] = []): string | ModelPart[] {
  if (files.length === 0) return text
  const parts = files.map(
    ({ uri, name, inText }): ModelPart => ({ type: 'file', uri, mime: mimeOf(uri), name, inText }),
  )
  // Files without a text give no empty text part.
  return text ? [{ type: 'text', text }, ...parts] : parts
}

/** Reasoning and unknown fields are only for the provider that wrote them. A call that hasn't ended isn't told. */
function answerMessages(answer: StoredAnswer, sameProvider: boolean): ModelMessage[] {
  const extrasOf = (of: { providerMetadata?: WireExtras }) =>
    sameProvider && of.providerMetadata ? { providerMetadata: of.providerMetadata } : {}
  const said: ModelPart[] = []
  const results: ModelPart[] = []
  for (const part of answer.content) {
    if (part.type === 'text') said.push({ type: 'text', text: part.text })
    else if (part.type === 'reasoning') sameProvider && said.push({ type: 'reasoning', text: part.text })
    else if (part.state.status === 'completed' || part.state.status === 'error') {
      const { id, name, state } = part
      // Call and result are added together, so no call is told without its result, and both lists
      // have the same order.
      said.push({ type: 'tool-call', id, name, input: state.input, ...extrasOf(part) })
      results.push({ type: 'tool-result', id, name, result: resultOf(state) })
    }
  }
  // This also holds for an empty list, as when the answer has only unfinished calls. No results
  // are lost, since each comes with a call in `said`.
  if (said.every((part) => part.type === 'reasoning')) return []
  const { id } = answer
  const message: ModelMessage = { id, role: 'assistant', content: said, ...extrasOf(answer) }
  // The tool message follows directly and shares the answer's id.
  return results.length > 0 ? [message, { id, role: 'tool', content: results }] : [message]
}

/**
 * A failed call gives only text, even if its content has files. Otherwise one part that isn't text
 * makes the whole content go out as a list, and no content at all gives an empty text.
 */
function resultOf(state: Extract<ToolState, { status: 'completed' | 'error' }>): ModelResult {
  const { content = [] } = state
  const text = content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')
  // What was stopped may have said something.
  if (state.status === 'error') return { type: 'error', value: [state.error.message, text].filter(Boolean).join('\n') }
  if (content.some((part) => part.type !== 'text')) return { type: 'content', value: [...content] }
  return { type: 'text', value: text }
}

/**
 * Gives `image/png` for `data:image/png;base64,…`, and an empty string for what is no data URL.
 */
const mimeOf = (dataURL: string) => /^data:([^;,]*)/.exec(dataURL)?.[1] ?? ''
