import { readFileSync } from 'node:fs'
import { parseRecord } from '#shared/json/fields.ts'
import { isLocalEnvelope } from '../keys/local-envelope.ts'
import { readConversationMirror } from './conversation-mirror.ts'

/**
 * The lines of a conversation's mirror in the clear, sealed or not; undefined for any other file. Fails when it is sealed
 * with another key, or when there is none.
 */
export function openMirrorText(file: string, key?: Uint8Array): string | undefined {
  if (!file.endsWith('.jsonl')) return
  const stored = readFileSync(file, 'utf8')
  const first = parseRecord(stored.slice(0, stored.indexOf('\n')))
  if (first?.seq !== 1 || typeof first.text !== 'string') return
  if (!isLocalEnvelope(first.text)) return stored
  if (!key) throw new Error("This conversation is sealed, and the system's keyring isn't available.")
  return readConversationMirror(file, key)
    .map((row) => `${JSON.stringify(row)}\n`)
    .join('')
}
