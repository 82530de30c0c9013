import type { EngineSessionMessage, ModelMessage, ModelPart, ModelResult } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { jsonLength } from './tool-results.ts'

/** A message of a model request, reduced to what was said and done. */
export type PlainMessage =
  | { readonly role: 'user'; readonly text: string }
  | { readonly role: 'assistant'; readonly text: string; readonly toolCalls: readonly PlainToolCall[] }
  | { readonly role: 'tool'; readonly text: ''; readonly toolResults: readonly PlainToolResult[] }

export interface PlainToolCall {
  readonly name: string
  /** As JSON. */
  readonly args: string
}

export interface PlainToolResult {
  readonly name: string
  readonly text: string
  readonly isError: boolean
}

export function toPlainConversationMessages(messages: readonly ModelMessage[]): PlainMessage[] {
  return messages.map((message): PlainMessage => {
    const { role } = message
    const parts = partsOf(message)
    const text = messageText(message)
    if (role === 'user') return backgroundResult(text) ?? { role, text }
    if (role === 'assistant') {
      const calls = parts.filter((part) => part.type === 'tool-call')
      const toolCalls = calls.map(({ name, input }) => ({ name: name || 'tool', args: textOf(input) ?? jsonOf(input) }))
      return { role, text, toolCalls }
    }
    const results = parts.filter((part) => part.type === 'tool-result')
    const toolResults = results.map(({ name, result }) => ({ name: name || 'tool', ...extractToolResultText(result) }))
    return { role, text: '', toolResults }
  })
}

/** What a subagent or command has to say in the end comes like words of the person, but is the result of a tool. */
function backgroundResult(text: string): PlainMessage | undefined {
  const [, name, status, task, said] = backgroundReport.exec(text) ?? []
  return name
    ? { role: 'tool', text: '', toolResults: [{ name, text: `${task}: ${said}`, isError: status === 'failed' }] }
    : undefined
}

const backgroundReport =
  /^<background-result kind="(\w+)" .*?status="(\w+)" description="(.*?)">\n([\s\S]*?)\n<\/background-result>/

/** A picture or document takes as much of the window as so many bytes of text, unless it is a very large one. */
const smallestFile = 6000
const largeFileShare = 0.01

/** How many bytes a message takes in a request, more or less. Long texts aren't copied for it. */
export function messageLength({ content, role }: ModelMessage): number {
  const parts: readonly ModelPart[] = typeof content === 'string' ? [{ type: 'text', text: content }] : content
  const around = `{"role":"${role}","content":[]}`.length
  return parts.reduce((sum, part) => sum + partLength(part), around)
}

function partLength(part: ModelPart): number {
  if (part.type === 'text') return Buffer.byteLength(part.text) + 30
  let files = 0
  const withoutFiles = jsonLength(part, (_, value) => {
    if (typeof value !== 'string' || !/^data:[^\s,]*,/.test(value)) return value
    files += Math.max(smallestFile, value.length * largeFileShare)
    return ''
  })
  return withoutFiles + files
}

/** The text parts of a message, one below the other. */
export function messageText(message: ModelMessage): string {
  if (typeof message.content === 'string') return message.content
  return textsOf(message.content)
}

/** What a result inside a message says. */
export function extractToolResultText(result: ModelResult | undefined): {
  readonly text: string
  readonly isError: boolean
} {
  if (result === undefined || typeof result === 'string') return { text: result ?? '', isError: false }
  if (result.type === 'content') return { text: textsOf(result.value), isError: false }
  return { text: textOf(result.value) ?? jsonOf(result.value), isError: result.type === 'error' }
}

/**
 * The message with a note at its end, behind the last result when it holds results. The same message and note always give
 * the same.
 */
export function appendToolResultNote(message: ModelMessage, note: string): ModelMessage {
  if (!note.trim()) return message
  if (message.role === 'tool') {
    const last = message.content.findLastIndex((part) => part.type === 'tool-result')
    const part = message.content[last]
    if (part?.type === 'tool-result') {
      return { ...message, content: message.content.with(last, { ...part, result: withNote(part.result, note) }) }
    }
    return { ...message, content: [...message.content, noteBelow(note)] }
  }
  const { content } = message
  if (typeof content === 'string') return { ...message, content: below(content, note) }
  return { ...message, content: [...content, noteBelow(note)] }
}

function withNote(result: ModelResult | undefined, note: string): ModelResult {
  if (typeof result === 'string') return below(result, note)
  if (result?.type === 'text') return { type: 'text', value: below(result.value, note) }
  if (result?.type === 'content') return { type: 'content', value: [...result.value, noteBelow(note)] }
  return { type: 'text', value: below(extractToolResultText(result).text, note) }
}

const noteBelow = (note: string) => ({ type: 'text' as const, text: `\n\n${note}` })
const below = (text: string, note: string) => (text ? `${text}\n\n${note}` : note)

/** Where notes for the next answer go: the last message of the person or of a tool. -1 for an empty list. */
export function lastUserOrToolIndex(messages: readonly ModelMessage[]): number {
  const index = messages.findLastIndex(({ role }) => role !== 'assistant')
  return index < 0 ? messages.length - 1 : index
}

/** The agent's last words in a transcript; "" when it has said nothing yet. */
export function lastAssistantText(transcript: readonly EngineSessionMessage[]): string {
  for (const message of transcript.toReversed()) {
    const said = message.type === 'assistant' ? textsOf(message.content).trim() : ''
    if (said) return said
  }
  return ''
}

const partsOf = ({ content }: ModelMessage): readonly ModelPart[] => (typeof content === 'string' ? [] : content)

const textsOf = (parts: readonly { readonly type: string }[]): string =>
  parts.flatMap((part) => (part.type === 'text' && 'text' in part ? [textOf(part.text) ?? ''] : [])).join('\n')

function jsonOf(value: unknown): string {
  try {
    return JSON.stringify(value) ?? ''
  } catch {
    return ''
  }
}
