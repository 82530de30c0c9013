import { runInThread } from '../../base/thread.ts'
import type { ChatHistoryDirs, LocalChatsAnswer } from './read-local-chats.ts'
import { redactChatSecrets } from './redact-chat-secrets.ts'

export interface ConsultRequest {
  /** Anything but `list` and `search` reads. */
  readonly action: string
  readonly query?: string
  readonly chatId?: string
  readonly source?: string
  readonly limit?: number
  readonly tail?: number
  readonly maxChars?: number
}

export interface ConsultPolicy {
  /** The request can only forbid what this computer's environment allows. */
  readonly allowConsultRead?: boolean
  /** Names of fields whose values are covered wherever a text has them. */
  readonly redactedFields?: readonly string[]
  readonly maxRows?: number
}

export interface ConsultAnswer {
  readonly ok: boolean
  readonly refused: boolean
  readonly refusalCode?: 'chats_read_disabled'
  readonly error?: string
  readonly redactedFieldCount: number
  readonly response?: LocalChatsAnswer
}

const switches = ['VX_ALLOW_CONSULT_READ', 'VX_ALLOW_CHAT_HISTORY']
const usualRows = 10
const mostRows = 30

const thread = runInThread<typeof import('./read-local-chats.ts')>(new URL('./read-local-chats.ts', import.meta.url))

/** What an enrolled computer shares of the chats on it. Without one of the two variables, no file is opened. */
export async function consultReadLocalChats(
  { action: wanted, ...request }: ConsultRequest,
  { allowConsultRead = true, maxRows, redactedFields = [] }: ConsultPolicy = {},
  dirs: ChatHistoryDirs = {},
): Promise<ConsultAnswer> {
  if (!allowConsultRead || !switches.some((name) => process.env[name] === '1')) {
    const error = 'Enrolled Desktop host has consult_read disabled.'
    return { ok: false, refused: true, refusalCode: 'chats_read_disabled', error, redactedFieldCount: 0 }
  }
  const rows = Math.min(Math.max(Math.floor(maxRows ?? request.limit ?? usualRows) || usualRows, 1), mostRows)
  const action = wanted === 'list' || wanted === 'search' ? wanted : 'read'
  const answer = await thread('readLocalChats', [{ ...request, action, limit: rows }, dirs])
  if (!answer.ok) return { ok: false, refused: false, error: answer.error, redactedFieldCount: 0, response: answer }
  const mask = new FieldMask(redactedFields)
  const response = masked(answer, rows, mask)
  return { ok: true, refused: false, redactedFieldCount: mask.count, response }
}

function masked(answer: LocalChatsAnswer & { ok: true }, rows: number, mask: FieldMask): LocalChatsAnswer {
  const cover = (text: string) => mask.cover(text)
  const summary = <Chat extends { readonly title: string; readonly preview: string }>(chat: Chat): Chat => ({
    ...chat,
    title: cover(chat.title),
    preview: cover(chat.preview),
  })
  if (answer.action === 'list') return { ...answer, chats: answer.chats.slice(0, rows).map(summary) }
  if (answer.action === 'search') {
    const hits = answer.hits.slice(0, rows).map((hit) => ({ ...summary(hit), matchSnippet: cover(hit.matchSnippet) }))
    return { ...answer, hits }
  }
  const { chat } = answer
  const messages = chat.messages.slice(-rows).map((message) => ({ ...message, text: cover(message.text) }))
  // The rest says the same once more, and doesn't count.
  const again = (text: string) => mask.cover(text, 0)
  const artifacts = chat.artifacts.map((each) => ({ ...each, title: again(each.title), excerpt: again(each.excerpt) }))
  return {
    ...answer,
    chat: { ...chat, title: again(chat.title), artifacts, messages, returnedMessages: messages.length },
  }
}

/** Up to the closing one, or to the end of a text that was cut off. */
const inQuotes = String.raw`(["'])(?:\\.|(?!\2)[^\\])+`
const bareWord = String.raw`[^"\s,;}\]]+`

/** Covers the values of fields, in JSON and in lines like "name: value" or "name=value". */
class FieldMask {
  count = 0
  readonly #patterns: readonly RegExp[]

  constructor(fields: readonly string[]) {
    this.#patterns = fields
      .map((field) => RegExp.escape(field.trim()))
      .filter(Boolean)
      .map((name) => new RegExp(String.raw`("${name}"\s*:\s*|${name}\s*[:=]\s*)(?:${inQuotes}|${bareWord})`, 'gis'))
  }

  cover(text: string, counts = 1): string {
    return this.#patterns.reduce(
      (left, pattern) =>
        left.replace(pattern, (_, name: string, quote = '') => {
          this.count += counts
          return `${name}${quote}[REDACTED]`
        }),
      redactChatSecrets(text),
    )
  }
}
