import { hash } from 'node:crypto'
import type { ModelMessage } from '#platform/engine/index.ts'

/** They differ between two equal requests. */
const volatileKeys: ReadonlySet<string> = new Set([
  'id',
  'messageID',
  'requestId',
  'createdAt',
  'updatedAt',
  'startedAtMs',
  'completedAtMs',
  'timing',
])

/** A longer text is known by its digest: writing it as JSON takes ten times as long. */
const longestWritten = 16_384
/** Of a long data URL only length, beginning and end are read: packed data ends differently when anything in it does. */
const readOfDataUrl = 2048

/** JSON with sorted keys: equal values give equal texts. */
export function stableSerialize(value: unknown, { dropVolatile = false } = {}): string {
  if (value === undefined || value === null) return 'null'
  if (typeof value === 'string') return JSON.stringify(shortened(value))
  if (typeof value === 'number' || typeof value === 'boolean') return String(value)
  if (typeof value === 'function') return '"[fn]"'
  if (typeof value !== 'object') return JSON.stringify(String(value))
  if (Array.isArray(value)) return `[${value.map((item) => stableSerialize(item, { dropVolatile })).join(',')}]`
  const members = Object.entries(value)
    .filter(([key, member]) => member !== undefined && !(dropVolatile && volatileKeys.has(key)))
    .sort(([a], [b]) => (a < b ? -1 : 1))
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${stableSerialize(member, { dropVolatile })}`).join(',')}}`
}

function shortened(text: string): string {
  if (text.length <= longestWritten) return text
  if (!text.startsWith('data:')) return `${text.length}:${hash('sha256', text)}`
  return `${text.length}:${text.slice(0, readOfDataUrl)}…${text.slice(-readOfDataUrl)}`
}

/** 16 hex digits. */
export const shortDigest = (text: string): string => hash('sha256', text).slice(0, 16)

export const messageDigest = (message: ModelMessage): string =>
  shortDigest(stableSerialize(message, { dropVolatile: true }))

/**
 * Names the first messages of a conversation, by default all of them: 24 hex digits. `digestOf` is for callers that know the
 * digests of old messages.
 */
export function computeMessagePrefixDigest(
  messages: readonly ModelMessage[],
  count = messages.length,
  digestOf = messageDigest,
): string {
  const prefix = messages.slice(0, Math.max(0, count))
  return hash('sha256', `${prefix.length}:${prefix.map(digestOf).join(',')}`).slice(0, 24)
}
