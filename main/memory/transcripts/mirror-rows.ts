import { Schema } from 'effect'
import type { AssistantPart, EngineSessionMessage } from '#platform/engine/index.ts'
import { withoutRecall } from '#shared/text/prompt-context.ts'
import { sanitizeTranscriptText } from './transcript-text.ts'

/** `argsSummary` is the beginning of the arguments' JSON. */
const MirroredToolCall = Schema.Struct({ name: Schema.String, argsSummary: Schema.String })
interface MirroredToolCall extends Schema.Schema.Type<typeof MirroredToolCall> {}

/**
 * One line of a mirror: something that was said, or what a tool answered. `seq` counts from 1, without gaps; fields that
 * a row doesn't need are left out.
 */
export const ConversationMirrorRow = Schema.Struct({
  seq: Schema.Number,
  role: Schema.Literals(['user', 'assistant', 'tool']),
  text: Schema.String,
  toolCalls: Schema.optional(Schema.Array(MirroredToolCall)),
  toolName: Schema.optional(Schema.String),
  isError: Schema.optional(Schema.Boolean),
  timestampMs: Schema.Number,
})
export interface ConversationMirrorRow extends Schema.Schema.Type<typeof ConversationMirrorRow> {}

const longestSummary = 600

/**
 * A transcript as it is kept for searching: what was said and done, without secrets and media. `before` rows are there
 * already.
 */
export function toMirrorRows(transcript: readonly EngineSessionMessage[], before = 0): ConversationMirrorRow[] {
  return transcript
    .flatMap(entriesOf)
    .filter(({ text, toolCalls }) => text || toolCalls)
    .map((entry, index) => ({ seq: before + index + 1, ...entry }))
}

function entriesOf(message: EngineSessionMessage): Omit<ConversationMirrorRow, 'seq'>[] {
  const timestampMs = message.time.created
  if (message.type === 'user')
    return [{ role: 'user', text: sanitizeTranscriptText(withoutRecall(message.text)), timestampMs }]
  if (message.type !== 'assistant') return []

  const texts = message.content.flatMap((part) => (part.type === 'text' ? [part.text] : []))
  const toolCalls = message.content.flatMap((part) => (part.type === 'tool' ? [toolCallOf(part)] : []))
  const results = message.content.flatMap((part) => (part.type === 'tool-result' ? [part] : []))
  return [
    {
      role: 'assistant',
      text: sanitizeTranscriptText(texts.join('\n')),
      ...(toolCalls.length > 0 && { toolCalls }),
      timestampMs,
    },
    ...results.map(({ name, result }) => ({
      role: 'tool' as const,
      text: sanitizeTranscriptText(result.value),
      toolName: name,
      isError: result.type === 'error',
      timestampMs,
    })),
  ]
}

function toolCallOf({ name, input = {} }: Extract<AssistantPart, { type: 'tool' }>): MirroredToolCall {
  return { name, argsSummary: sanitizeTranscriptText(JSON.stringify(input)).slice(0, longestSummary) }
}

/** The rows as one text for a full-text search. */
export function mirrorBodyText(rows: readonly ConversationMirrorRow[]): string {
  return rows
    .map(({ text, toolCalls = [] }) => {
      const calls = toolCalls.map(({ name, argsSummary }) => `${name} ${argsSummary}`)
      return [text, ...calls].filter(Boolean).join(' ')
    })
    .join('\n')
}
