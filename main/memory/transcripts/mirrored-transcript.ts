import type { AssistantMessage, AssistantPart, EngineSessionMessage, ToolState } from '#platform/engine/index.ts'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import type { ConversationMirrorRow } from './mirror-rows.ts'

/** The rows of a mirror as the engine would give them, for conversations that it no longer knows. */
export function mirroredTranscript(rows: readonly ConversationMirrorRow[]): EngineSessionMessage[] {
  const messages: { row: ConversationMirrorRow; results: ConversationMirrorRow[] }[] = []
  for (const row of rows) {
    if (row.role === 'tool') messages.at(-1)?.results.push(row)
    else messages.push({ row, results: [] })
  }
  return messages.map(({ row, results }) => {
    const head = { id: `mirror-${row.seq}`, time: { created: row.timestampMs } }
    return row.role === 'user' ? { type: 'user', ...head, text: row.text } : answerOf(head, row, results)
  })
}

/** Results stand behind their answer, in the order of its calls; a call that was cut off has none. */
function answerOf(
  head: Pick<AssistantMessage, 'id' | 'time'>,
  { text, toolCalls = [] }: ConversationMirrorRow,
  results: ConversationMirrorRow[],
): AssistantMessage {
  const said = text ? [{ type: 'text' as const, text }] : []
  const calls = toolCalls.map(({ name, argsSummary }, index): AssistantPart => {
    const result = results[0]?.toolName === name ? results.shift() : undefined
    const state = endOf(readSummary(argsSummary), result)
    return { type: 'tool', id: `${head.id}-${index + 1}`, name, state, time: head.time }
  })
  const unknown = { agent: '', model: { providerID: '', id: '' } }
  return { type: 'assistant', ...head, ...unknown, content: [...said, ...calls], parts: said }
}

function endOf(input: JsonRecord, result: ConversationMirrorRow | undefined): ToolState {
  if (result?.isError) return { status: 'error', input, error: { message: result.text } }
  return { status: 'completed', input, content: result ? [{ type: 'text', text: result.text }] : [] }
}

/** The arguments; of long ones only the beginning was kept, which mostly ends within a text. */
function readSummary(summary: string): JsonRecord {
  for (const end of ['', '"}']) {
    try {
      return recordOf(JSON.parse(summary + end)) ?? {}
    } catch {}
  }
  return {}
}
