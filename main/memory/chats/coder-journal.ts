import { listOf, parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { type LocalChatMessage, messageOf, textIn } from './local-chat.ts'

/** What a session file holds, in whichever of its two forms. */
export interface CoderSession {
  readonly sessionName: string
  readonly cwd: string
  readonly title?: string
  readonly messages: readonly LocalChatMessage[]
}

/**
 * A journal is a row of records: "AJR1", 8 bytes, the turn's number (8), the kind (1), the payload's length (4), 32 bytes,
 * the payload, 32 bytes. Numbers begin with their lowest byte.
 */
const magic = Buffer.from('AJR1')
const at = { turn: 12, kind: 20, length: 21, payload: 57 }
const trailer = 32
const smallestRecord = at.payload + trailer

const kinds = { header: 0, request: 1, reply: 3 }
const longestRequest = 524_288
/** Each request repeats what was said before. Who begins alike said the same. */
const comparedChars = 300

export const isJournal = (bytes: Buffer) =>
  bytes.length >= smallestRecord && bytes.subarray(0, magic.length).equals(magic)

export function readJournal(bytes: Buffer): CoderSession {
  let sessionName = ''
  let cwd = ''
  const messages: LocalChatMessage[] = []
  const said = new Set<string>()
  for (const { kind, payload } of groupsOf(bytes)) {
    const record = parseRecord(payload)
    if (kind === kinds.header) {
      sessionName = trimmedTextOf(record?.session) ?? sessionName
      cwd = trimmedTextOf(record?.cwd) ?? cwd
    } else if (kind === kinds.request && payload.length <= longestRequest) {
      for (const text of userTexts(record)) {
        const message = messageOf('user', text)
        const start = message?.text.slice(0, comparedChars)
        if (!message || !start || said.has(start)) continue
        said.add(start)
        messages.push(message)
      }
    } else if (kind === kinds.reply) {
      const message = messageOf('assistant', replyText(payload, record))
      if (message) messages.push(message)
    }
  }
  return { sessionName, cwd, messages }
}

const userTexts = (request: ReturnType<typeof parseRecord>): readonly string[] =>
  listOf(request?.contents ?? request?.messages, (entry) => {
    const item = recordOf(entry)
    return textOf(item?.role)?.toLowerCase() === 'user' ? textIn(item, 'parts', 'content') : undefined
  })

/** "" for a record that tells what was done, not what was said. */
function replyText(payload: string, record: ReturnType<typeof parseRecord>): string {
  const texts = new Set([trimmedTextOf(record?.reply), trimmedTextOf(record?.ask)].filter((text) => text !== undefined))
  if (texts.size > 0) return [...texts].join('\n\n')
  return record && ['commands', 'edits', 'rationale', 'view'].some((field) => field in record) ? '' : payload
}

/** A long payload is written in several records, one after the other. What was cut off is left out. */
function groupsOf(bytes: Buffer): readonly { readonly kind: number; readonly payload: string }[] {
  const groups: { turn: bigint; kind: number; parts: Buffer[] }[] = []
  for (let start = 0; start + at.payload <= bytes.length; ) {
    const record = bytes.subarray(start)
    const payloadEnd = at.payload + record.readUInt32LE(at.length)
    if (!record.subarray(0, magic.length).equals(magic) || payloadEnd + trailer > record.length) break
    start += payloadEnd + trailer
    const kind = record.readUInt8(at.kind)
    if (!Object.values(kinds).includes(kind)) continue
    const turn = record.readBigUInt64LE(at.turn)
    const payload = record.subarray(at.payload, payloadEnd)
    const group = groups.at(-1)
    if (group?.turn === turn && group.kind === kind) group.parts.push(payload)
    else groups.push({ turn, kind, parts: [payload] })
  }
  return groups.map(({ kind, parts }) => ({ kind, payload: Buffer.concat(parts).toString() }))
}
