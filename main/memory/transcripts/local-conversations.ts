import type { DatabaseSync } from 'node:sqlite'
import type { ChatEnding } from '#shared/contracts/chat-state.ts'
import type { LocalConversation, LocalConversationPlace } from '#shared/ipc/calls/conversations.ts'
import { normalizeFtsQuery } from './search-query.ts'
import { joinSigns } from './unspaced-scripts.ts'

/** The conversations of this computer as a person sees them: a long list, read page by page, and a search. */

export interface LocalListing {
  /** The last one of the page before. */
  readonly after?: LocalConversationPlace
  /** Also what the account has on other devices. */
  readonly withCloud?: boolean
  readonly limit?: number
}

export interface LocalConversationPage {
  readonly conversations: readonly LocalConversation[]
  readonly hasMore: boolean
}

const usualLimit = 200

/** Newest first, without archived ones. However old, pinned ones are all on the first page. */
export function listLocalConversations(
  database: DatabaseSync,
  accountId = '',
  { after, withCloud = false, limit = usualLimit }: LocalListing = {},
): LocalConversationPage {
  const page = { accountId, limit: limit + 1, id: after?.id ?? null, updated: after?.updatedMs ?? null }
  const rows = database.prepare(newest(withCloud ? ownAnywhere : own)).all(page)
  const first = after ? [] : database.prepare(pinned).all({ accountId })
  const conversations = [...first, ...rows.slice(0, limit)].map((row) => conversationOf(row, accountId))
  return { conversations: conversations.sort((a, b) => b.updatedMs - a.updatedMs), hasMore: rows.length > limit }
}

const foundConversations = 50

/** With an account, also what it has on other devices. */
export function findLocalConversations(database: DatabaseSync, query: string, accountId = ''): LocalConversation[] {
  const terms = normalizeFtsQuery(query)
  if (!terms) return []
  const rows = database.prepare(best).all({ accountId, query: terms, limit: foundConversations })
  return rows.map((row) => conversationOf(row, accountId))
}

export const listEndings = (database: DatabaseSync, accountId = ''): Map<string, ChatEnding> =>
  new Map(
    database
      .prepare(endings)
      .all({ accountId, limit: usualLimit })
      .map(({ id, ending }) => [String(id), ending as ChatEnding]),
  )

function conversationOf(row: Record<string, unknown>, accountId: string): LocalConversation {
  const excerpt = row.excerpt ? joinSigns(String(row.excerpt)) : ''
  const owner = row.source === 'cloud' ? accountId : row.account_id
  return {
    id: String(row.id),
    title: String(row.title),
    workspace: String(row.workspace_root),
    updatedMs: Number(row.updated_at),
    ...(row.pinned ? { pinned: true } : {}),
    ...(row.archived ? { archived: true } : {}),
    ...(owner ? { accountId: String(owner) } : {}),
    ...(excerpt && { excerpt }),
  }
}

const columns = 'conversations.id, conversations.title, workspace_root, updated_at, pinned, archived, account_id'
const choices = 'LEFT JOIN conversation_choices USING (id) LEFT JOIN conversation_accounts USING (id)'
const isOwn = 'ifnull(account_id, :accountId) = :accountId'
const own = `source = 'local' AND is_subagent = 0 AND ${isOwn}`
const ownAnywhere = `(source = 'local' OR :accountId <> '') AND is_subagent = 0 AND ${isOwn}`

const pinned = `
  SELECT ${columns} FROM conversation_choices JOIN conversations USING (id) LEFT JOIN conversation_accounts USING (id)
  WHERE pinned = 1 AND archived = 0 AND ${own}`

const newest = (whose: string) => `
  SELECT ${columns}, source FROM conversations ${choices}
  WHERE is_subagent = 0 AND (:id IS NULL OR (updated_at, conversations.id) < (:updated, :id))
    AND ifnull(archived, 0) = 0 AND ifnull(pinned, 0) = 0 AND ${whose}
  ORDER BY updated_at DESC, conversations.id DESC LIMIT :limit`

/** A list that was damaged has its conversations again only after a while. */
const endings = `
  SELECT id, ending FROM conversation_endings LEFT JOIN conversations USING (id) ${choices}
  WHERE ifnull(archived, 0) = 0 AND ${isOwn}
  ORDER BY updated_at DESC LIMIT :limit`

/** A title counts more than what was said. Excerpts are cut of no more conversations than are given. */
const best = `
  SELECT ${columns}, source, snippet(conversation_fts, 1, '[', ']', ' … ', 24) AS excerpt
  FROM conversation_fts JOIN conversations ON fts_rowid = conversation_fts.rowid ${choices}
  WHERE conversation_fts MATCH :query AND rank MATCH 'bm25(5.0, 1.0, 2.0)' AND ${ownAnywhere}
  ORDER BY rank LIMIT :limit`
