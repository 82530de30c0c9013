import { homedir } from 'node:os'
import path from 'node:path'
import { type JsonRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { antigravityChats } from './antigravity-chats.ts'
import { claudeChats } from './claude-chats.ts'
import { coderChats } from './coder-chats.ts'
import { type ChatSource, type ChatSourceName, type LocalChat, type LocalChatMessage, shorten } from './local-chat.ts'

/** Where to look, if not in the usual folders. */
export interface ChatHistoryDirs {
  readonly antigravityDir?: string
  readonly vantrelDir?: string
  /** Not looked for by itself when one of the others is given. */
  readonly claudeDir?: string
  /** How many chats of each program are searched. */
  readonly maxScanFiles?: number
}

export interface LocalChatSummary
  extends Pick<LocalChat, 'chatId' | 'source' | 'title' | 'preview' | 'updatedAtMs' | 'sessionName' | 'cwd'> {
  readonly messageCount: number
  readonly artifactCount?: number
}

export interface LocalChatHit extends LocalChatSummary {
  readonly matchSnippet: string
  readonly matchCount: number
}

export interface ReadChat extends Omit<LocalChat, 'preview'> {
  readonly totalMessages: number
  readonly returnedMessages: number
  readonly truncated: boolean
}

type Wanted = ChatSourceName | 'all'

export type LocalChatsAnswer =
  | { readonly ok: true; readonly action: 'list'; readonly source: Wanted; readonly chats: readonly LocalChatSummary[] }
  | {
      readonly ok: true
      readonly action: 'search'
      readonly source: Wanted
      readonly query: string
      readonly hits: readonly LocalChatHit[]
    }
  | { readonly ok: true; readonly action: 'read'; readonly chat: ReadChat }
  | {
      readonly ok: false
      readonly code: 'invalid_request' | 'invalid_chat_id' | 'not_found'
      readonly error: string
    }

const scannedUsually = 150
const scannedAtMost = 500
const readWhole = 8 * 1024 * 1024
const readOfMany = 1.5 * 1024 * 1024
const longestQuery = 200
const snippetAround = { before: 80, after: 140 }
/** What a message costs beside its text. */
const messageCost = 24

/**
 * Lists, searches or reads the chats that coding agents have left on this computer. It only ever reads. For a thread: a
 * search opens hundreds of files.
 */
export function readLocalChats(given: unknown, dirs: ChatHistoryDirs = {}): LocalChatsAnswer {
  const request = recordOf(given)
  if (!request) return invalid('Desktop chats request must be an object.')
  const sources = sourcesOf(dirs)
  const known = sources.filter(({ name }) => name === request.source)
  const wanted = { source: known[0]?.name ?? 'all', sources: known.length > 0 ? known : sources } as const
  const limit = numberWithin(request.limit, 15, 1, 30)
  switch (request.action) {
    case 'list': {
      const chats = wanted.sources.flatMap((source) =>
        Iterator.from(source.newest(Math.max(3 * limit, 40)))
          .map((file) => file.load(readOfMany))
          .filter((chat) => chat !== undefined)
          .take(limit)
          .map(summaryOf)
          .toArray(),
      )
      return { ok: true, action: 'list', source: wanted.source, chats: newestFirst(chats).slice(0, limit) }
    }
    case 'search': {
      const query = (textOf(request.query) ?? '').trim().slice(0, longestQuery)
      if (!query) return invalid('Search query must be non-empty.')
      const hits = wanted.sources.flatMap((source) =>
        source.newest(scanLimit(dirs)).flatMap((file) => {
          const chat = file.load(readOfMany)
          return (chat && search(chat, query)) ?? []
        }),
      )
      return { ok: true, action: 'search', source: wanted.source, query, hits: newestFirst(hits).slice(0, limit) }
    }
    case 'read':
      return read(request, wanted.sources)
    default:
      return invalid('Unsupported desktop chats request action.')
  }
}

const invalid = (error: string): LocalChatsAnswer => ({ ok: false, code: 'invalid_request', error })

const scanLimit = ({ maxScanFiles }: ChatHistoryDirs) => numberWithin(maxScanFiles, scannedUsually, 1, scannedAtMost)

/** In the order in which a chat without a source is looked for. */
function sourcesOf(dirs: ChatHistoryDirs): readonly ChatSource[] {
  const home = homedir()
  const { antigravityDir, vantrelDir } = dirs
  const isGiven = antigravityDir !== undefined || vantrelDir !== undefined
  const claudeDir = dirs.claudeDir ?? (isGiven ? '' : path.join(home, '.claude', 'projects'))
  return [
    antigravityChats(antigravityDir ?? path.join(home, '.gemini', 'antigravity', 'brain')),
    coderChats(vantrelDir ?? path.join(home, '.vantrel', 'coder', 'sessions')),
    claudeChats(claudeDir, scanLimit(dirs)),
  ]
}

function summaryOf({ artifacts, messages, ...chat }: LocalChat): LocalChatSummary {
  const artifactCount = artifacts.length
  return { ...chat, messageCount: messages.length, ...(artifactCount > 0 && { artifactCount }) }
}

const newestFirst = <Chat extends { readonly updatedAtMs: number }>(chats: readonly Chat[]) =>
  chats.toSorted((a, b) => b.updatedAtMs - a.updatedAtMs)

function search(chat: LocalChat, query: string): LocalChatHit | undefined {
  const { artifacts, messages, sessionName = '', title } = chat
  const ofArtifacts = artifacts.flatMap((artifact) => [artifact.title, artifact.excerpt])
  const sought = query.toLowerCase()
  const found = [title, sessionName, ...ofArtifacts, ...messages.map(({ text }) => text)]
    .map((text) => ({ text, count: text.toLowerCase().split(sought).length - 1 }))
    .filter(({ count }) => count > 0)
  const [first] = found
  const matchCount = found.reduce((sum, { count }) => sum + count, 0)
  return first && { ...summaryOf(chat), matchSnippet: snippetOf(first.text, sought), matchCount }
}

function snippetOf(text: string, sought: string): string {
  const index = text.toLowerCase().indexOf(sought)
  const start = Math.max(0, index - snippetAround.before)
  const end = Math.min(text.length, index + sought.length + snippetAround.after)
  const snippet = text.slice(start, end).replace(/\s+/g, ' ').trim()
  return `${start > 0 ? '…' : ''}${snippet}${end < text.length ? '…' : ''}`
}

function read(request: JsonRecord, sources: readonly ChatSource[]): LocalChatsAnswer {
  const id = trimmedTextOf(request.chatId) ?? ''
  const fitting = sources.filter((source) => source.isId(id))
  if (fitting.length === 0) {
    const error = `Invalid chat ID "${id}": illegal characters or path traversal rejected.`
    return { ok: false, code: 'invalid_chat_id', error }
  }
  const chat = Iterator.from(fitting)
    .map((source) => source.find(id)?.load(readWhole))
    .find((found) => found !== undefined)
  if (!chat) return { ok: false, code: 'not_found', error: `Local chat "${id}" was not found.` }
  const { preview: _, ...whole } = chat
  const tail = chat.messages.slice(-numberWithin(request.tail, 24, 1, 100))
  const messages = lastWithin(tail, numberWithin(request.maxChars, 12_000, 256, 32_000))
  const isCut = messages.length < chat.messages.length || messages[0]?.text !== tail.at(-messages.length)?.text
  const counts = { totalMessages: chat.messages.length, returnedMessages: messages.length, truncated: isCut }
  return { ok: true, action: 'read', chat: { ...whole, ...counts, messages } }
}

/** As many of the last messages as there is room for. Of the very last there's always something. */
function lastWithin(messages: readonly LocalChatMessage[], maxChars: number): readonly LocalChatMessage[] {
  const kept: LocalChatMessage[] = []
  let cost = 0
  for (const message of messages.toReversed()) {
    cost += message.text.length + messageCost
    if (cost > maxChars) {
      if (kept.length === 0) kept.push({ ...message, text: shorten(message.text, maxChars - messageCost) })
      break
    }
    kept.unshift(message)
  }
  return kept
}

/** Texts that are numbers count, too. */
function numberWithin(given: unknown, usual: number, least: number, most: number): number {
  const number = Number(given)
  return Number.isFinite(number) && number > 0 ? Math.min(Math.max(Math.floor(number), least), most) : usual
}
