import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'

export interface StreamDelta {
  readonly isReasoning: boolean
  readonly isToolCall: boolean
  /** The beginning of what came. */
  readonly piece: string
}

/** What a chunk brings, in either of the two formats that providers speak. Null when it's nothing of the answer. */
export function classifyStreamDelta(event: JsonRecord): StreamDelta | null {
  const typed = classifyTypedEvent(textOf(event.type), textOf(event.delta))
  if (typed) return typed
  const [choice] = listOf(event.choices, recordOf)
  const { reasoning_content, reasoning, tool_calls, content } = recordOf(choice?.delta) ?? {}
  const thought = textOf(reasoning_content) || textOf(reasoning)
  if (thought) return reasoningDelta(thought)
  if (Array.isArray(tool_calls) && tool_calls.length > 0) return toolCallDelta
  const text = textOf(content)
  return text ? textDelta(text) : null
}

function classifyTypedEvent(type: string | undefined, delta: string | undefined): StreamDelta | null {
  switch (type) {
    case 'response.reasoning_summary_text.delta':
    case 'response.reasoning_text.delta':
      return delta ? reasoningDelta(delta) : null
    case 'response.output_text.delta':
      return delta ? textDelta(delta) : null
    case 'response.function_call_arguments.delta':
    case 'response.function_call_arguments.done':
      return toolCallDelta
    default:
      return null
  }
}

const pieceLength = 20
const toolCallDelta: StreamDelta = { isReasoning: false, isToolCall: true, piece: '<tool_call>' }
const textDelta = (text: string) => ({ isReasoning: false, isToolCall: false, piece: text.slice(0, pieceLength) })
const reasoningDelta = (text: string) => ({ ...textDelta(text), isReasoning: true })

/**
 * A chunk that was parsed, without its words. Nearly all chunks of an answer differ in nothing else, and to know them by
 * what stands around the words takes a fraction of the time that parsing them would.
 */
export interface ChunkPattern {
  readonly delta: StreamDelta
  readonly before: string
  readonly after: string
}

/** Undefined when it can't be told where in the line its words are. */
export function patternOf(line: string, delta: StreamDelta): ChunkPattern | undefined {
  const [before, after, ...others] = line.split(JSON.stringify(delta.piece))
  return before && after && others.length === 0 ? { delta, before: `${before}"`, after: `"${after}` } : undefined
}

/** What a line brings that differs from the pattern in its words alone. Undefined for all that has to be parsed. */
export function deltaLike({ delta, before, after }: ChunkPattern, line: string): StreamDelta | undefined {
  if (!line.startsWith(before) || !line.endsWith(after)) return undefined
  const words = line.slice(before.length, line.length - after.length)
  if (!words || /["\\]/.test(words)) return undefined
  return { isReasoning: delta.isReasoning, isToolCall: delta.isToolCall, piece: words.slice(0, pieceLength) }
}
