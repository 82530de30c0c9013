import path from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { normalizeFtsQuery } from './search-query.ts'
import { joinSigns } from './unspaced-scripts.ts'

export interface ConversationSearch {
  readonly query: string
  /** `workspace` looks only at the conversations of `workspaceRoot`. */
  readonly scope?: 'workspace' | 'all'
  readonly workspaceRoot?: string
  readonly source?: 'local' | 'cloud' | 'all'
  readonly includeSubagents?: boolean
  /** Who searches. What began in another account isn't found. */
  readonly accountId?: string
  /** 10 if not given, at most 25. */
  readonly limit?: number
}

export interface ConversationSearchResult {
  readonly query: string
  /** What the database was asked for; empty when nothing could be looked for, and the newest are listed. */
  readonly normalizedFtsQuery: string
  readonly elapsedMs: number
  readonly count: number
  readonly results: readonly FoundConversation[]
}

export interface FoundConversation {
  readonly conversationId: string
  readonly source: string
  readonly workspaceRoot: string
  readonly title: string
  readonly branch: string
  readonly transcriptPath: string
  readonly updatedAt: number
  /** Where the terms stand, in brackets. */
  readonly snippet: string
  /** The smaller, the better. */
  readonly rank: number
  readonly isSubagent?: true
  readonly parentConversationId?: string
}

const usualLimit = 10
const highestLimit = 25

const filters = `
  (:subagents OR is_subagent = 0)
  AND (:workspace IS NULL OR workspace_root = :workspace)
  AND (:source IS NULL OR source = :source)
  AND NOT EXISTS (SELECT 1 FROM conversation_accounts WHERE id = conversations.id AND account_id <> :accountId)`
const newest = `SELECT * FROM conversations WHERE ${filters} ORDER BY updated_at DESC LIMIT :limit`
/**
 * A term counts most in the title and more in the name of the branch than in the text. The index itself sorts by that, so
 * that only of what is given a whole conversation is read for its excerpt.
 */
const best = `
  SELECT conversations.*, rank, snippet(conversation_fts, 1, '[', ']', ' … ', 24) AS snippet
  FROM conversation_fts JOIN conversations ON fts_rowid = conversation_fts.rowid
  WHERE conversation_fts MATCH :query AND rank MATCH 'bm25(5.0, 1.0, 2.0)' AND ${filters}
  ORDER BY rank LIMIT :limit`

export function searchConversations(database: DatabaseSync, search: ConversationSearch): ConversationSearchResult {
  const start = performance.now()
  const { query, scope, workspaceRoot, source = 'all', includeSubagents, accountId = '', limit = usualLimit } = search
  const terms = normalizeFtsQuery(query)
  const filter = {
    subagents: includeSubagents ? 1 : 0,
    workspace: scope === 'workspace' && workspaceRoot ? path.resolve(workspaceRoot) : null,
    source: source === 'all' ? null : source,
    accountId,
    limit: Math.min(Math.max(Math.trunc(limit), 1), highestLimit),
  }
  const rows = terms ? database.prepare(best).all({ query: terms, ...filter }) : database.prepare(newest).all(filter)
  const results = rows.map((row, index): FoundConversation => {
    const title = String(row.title)
    return {
      conversationId: String(row.id),
      source: String(row.source),
      workspaceRoot: String(row.workspace_root),
      title,
      branch: String(row.branch),
      transcriptPath: String(row.transcript_path),
      updatedAt: Number(row.updated_at),
      snippet: row.snippet ? joinSigns(String(row.snippet)) : title,
      rank: terms ? rounded(Number(row.rank), 3) : index + 1,
      ...(row.is_subagent && { isSubagent: true }),
      ...(row.parent_conversation_id && { parentConversationId: String(row.parent_conversation_id) }),
    }
  })
  if (terms) results.sort((a, b) => a.rank - b.rank || b.updatedAt - a.updatedAt)
  const elapsedMs = rounded(performance.now() - start, 2)
  return { query, normalizedFtsQuery: terms, elapsedMs, count: results.length, results }
}

const rounded = (value: number, digits: number) => Number(value.toFixed(digits))
