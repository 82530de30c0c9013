import { type JsonRecord, listOf, parseRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { redactChatSecrets } from './redact-chat-secrets.ts'

export type ChatSourceName = 'antigravity' | 'vantrel' | 'claude'

/** A chat that another program has left on this computer. All its texts are cleaned of secrets. */
export interface LocalChat {
  /** Within its source. */
  readonly chatId: string
  readonly source: ChatSourceName
  readonly title: string
  readonly preview: string
  readonly updatedAtMs: number
  readonly sessionName?: string
  readonly cwd?: string
  readonly artifacts: readonly LocalChatArtifact[]
  /** Oldest first. */
  readonly messages: readonly LocalChatMessage[]
}

export interface LocalChatMessage {
  readonly role: 'user' | 'assistant'
  readonly text: string
  readonly timestampMs?: number
}

/** A document that came of it. */
export interface LocalChatArtifact {
  readonly filename: string
  readonly title: string
  readonly excerpt: string
  readonly updatedAtMs: number
}

/** Where the chats of one program lie. */
export interface ChatSource {
  readonly name: ChatSourceName
  readonly isId: (id: string) => boolean
  /** At most so many, the one that was changed last first. */
  readonly newest: (count: number) => readonly ChatFile[]
  readonly find: (id: string) => ChatFile | undefined
}

export interface ChatFile {
  /** Nothing when there is no chat in it. Of a long one only a part is read, `cap` bytes of it. */
  readonly load: (cap: number) => LocalChat | undefined
}

const longestMessage = 4000
const longestTitle = 120
const longestPreview = 240

/** Ends in "…" when something is missing. */
export function shorten(given: string, length: number): string {
  const text = given.trim()
  return text.length > length ? `${text.slice(0, Math.max(1, length - 1))}${length > 1 ? '…' : ''}` : text
}

/** On one line, and without secrets. */
export const summaryOf = (text: string, length: number) => shorten(redactChatSecrets(text).replace(/\s+/g, ' '), length)
export const titleOf = (text: string) => summaryOf(text, longestTitle)
export const previewOf = (text: string) => summaryOf(text, longestPreview)

/** Nothing for a message without text. */
export function messageOf(role: LocalChatMessage['role'], given: string, time?: unknown): LocalChatMessage | undefined {
  const text = shorten(redactChatSecrets(given), longestMessage)
  const timestampMs = timeOf(time)
  return text ? { role, text, ...(timestampMs !== undefined && { timestampMs }) } : undefined
}

/** Milliseconds. Some programs write seconds, and some write a date. */
export function timeOf(value: unknown): number | undefined {
  const time = typeof value === 'string' ? Date.parse(value) : Number(value ?? Number.NaN)
  if (!Number.isFinite(time) || time <= 0) return undefined
  return Math.floor(typeof value === 'number' && time < 1e12 ? time * 1000 : time)
}

/** The text of the first of these fields that has one: a text itself, or pieces of it. */
export function textIn(record: JsonRecord | undefined, ...fields: readonly string[]): string {
  for (const field of fields) {
    const value = record?.[field]
    const text = trimmedTextOf(value) ?? listOf(value, pieceOf).join('\n')
    if (text) return text
  }
  return ''
}

const pieceOf = (piece: unknown) =>
  trimmedTextOf(piece) ?? trimmedTextOf(recordOf(piece)?.text) ?? trimmedTextOf(recordOf(piece)?.content)

/** What isn't a record on a line of its own is passed over, also a line that was cut off. */
export const recordsIn = (text: string): readonly JsonRecord[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .map((line) => (line.startsWith('{') ? parseRecord(line) : undefined))
    .filter((record) => record !== undefined)

export const firstOf = (role: LocalChatMessage['role'], messages: readonly LocalChatMessage[]) =>
  messages.find((message) => message.role === role)?.text

export const latest = (...times: readonly (number | undefined)[]) => Math.max(0, ...times.map((time) => time ?? 0))
