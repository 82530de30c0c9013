import { hash } from 'node:crypto'
import { homedir } from 'node:os'
import path from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { openOrReplaceDamaged } from '#platform/engine/store/damaged-database.ts'
import { inTransaction, openPrivateDatabase } from '../private-database.ts'
import { type ConversationSearch, type ConversationSearchResult, searchConversations } from './conversation-search.ts'
import { isSubagentConversation, prepareSearchSchema } from './search-schema.ts'
import { sanitizeTranscriptText } from './transcript-text.ts'
import { separateSigns } from './unspaced-scripts.ts'

export interface IndexedConversation {
  readonly id: string
  readonly source: 'local' | 'cloud'
  readonly workspaceRoot: string
  readonly title: string
  readonly body: string
  readonly branch?: string
  /** Where the whole conversation can be read. */
  readonly transcriptPath?: string
  /** Now, if not given. */
  readonly updatedAt?: number
  readonly isSubagent?: boolean
  readonly parentConversationId?: string
  /** Whose it is, when it begins in an account. */
  readonly accountId?: string
}

export interface IndexingResult {
  /** False when the content was the same; then nothing is written. */
  readonly reindexed: boolean
  readonly contentFingerprint: string
  readonly reindexCount: number
}

/** A conversation of this computer in a person's list. */
export interface LocalConversation {
  readonly id: string
  readonly title: string
  readonly workspace: string
  readonly updatedMs: number
  readonly pinned?: true
}

/** What a person has set about a conversation. Later turns don't change it. */
export interface ConversationChoices {
  readonly title?: string
  readonly pinned?: boolean
  readonly archived?: boolean
}

const listedConversations = 200

/**
 * Past conversations, for full-text search and for people's lists. It holds sanitised text only. Open it for one
 * operation, then close it.
 */
export class ConversationSearchIndex {
  readonly dbPath: string
  readonly #database: DatabaseSync

  constructor(dbPath?: string) {
    this.dbPath = resolveSearchDbPath(dbPath)
    this.#database = openOrReplaceDamaged(this.dbPath, (file) => openPrivateDatabase(file, prepareSearchSchema))
  }

  close(): void {
    if (this.#database.isOpen) this.#database.close()
  }

  [Symbol.dispose](): void {
    this.close()
  }

  search(search: ConversationSearch): ConversationSearchResult {
    return searchConversations(this.#database, search)
  }

  /** Takes in a conversation, or its new content. */
  upsertConversation(conversation: IndexedConversation): IndexingResult {
    return inTransaction(this.#database, () => this.#upsert(conversation))
  }

  /** All of them, or none when one fails. */
  upsertBatch(conversations: readonly IndexedConversation[]): { total: number; reindexedCount: number } {
    const results = inTransaction(this.#database, () => conversations.map((conversation) => this.#upsert(conversation)))
    return { total: results.length, reindexedCount: results.filter(({ reindexed }) => reindexed).length }
  }

  /**
   * Those of nobody's account, and those of the given one. Newest first, without archived ones and subagents. However old,
   * pinned ones are among them.
   */
  listLocalConversations(accountId = ''): LocalConversation[] {
    const rows = this.#database.prepare(localConversations).all({ accountId, limit: listedConversations })
    return rows.map(({ id, title, workspace_root, updated_at, pinned }) => ({
      id: String(id),
      title: String(title),
      workspace: String(workspace_root),
      updatedMs: Number(updated_at),
      ...(pinned && { pinned: true }),
    }))
  }

  /** Where a conversation's mirror lies; empty when there is none. */
  transcriptPathOf(id: string): string {
    const row = this.#database.prepare('SELECT transcript_path FROM conversations WHERE id = ?').get(id)
    return String(row?.transcript_path ?? '')
  }

  /** Also for a conversation that isn't in the index yet. What isn't given stays, and so does the title for a blank one. */
  choose(id: string, { title = '', pinned, archived }: ConversationChoices): void {
    const chosenTitle = sanitizeTranscriptText(title.trim()) || null
    const flag = (value: boolean | undefined) => (value === undefined ? null : Number(value))
    inTransaction(this.#database, () => {
      const choices = { id, title: chosenTitle, pinned: flag(pinned), archived: flag(archived) }
      this.#database.prepare(keepChoices).run(choices)
      if (chosenTitle) this.#retitle(id, chosenTitle)
    })
  }

  #retitle(id: string, title: string): void {
    const row = this.#database
      .prepare('UPDATE conversations SET title = ? WHERE id = ? RETURNING fts_rowid')
      .get(title, id)
    if (!row) return
    const writeTitle = 'UPDATE conversation_fts SET title = ? WHERE rowid = ?'
    this.#database.prepare(writeTitle).run(separateSigns(title), row.fts_rowid!)
  }

  #upsert(conversation: IndexedConversation): IndexingResult {
    const { body, ...row } = contentOf(conversation)
    const contentFingerprint = row.fingerprint
    const known = this.#database.prepare('SELECT * FROM conversations WHERE id = ?').get(row.id)
    if (known?.content_fingerprint === contentFingerprint) {
      return { reindexed: false, contentFingerprint, reindexCount: Number(known.reindex_count) }
    }
    if (!known && conversation.accountId) {
      const keepAccount = 'INSERT OR IGNORE INTO conversation_accounts (id, account_id) VALUES (?, ?)'
      this.#database.prepare(keepAccount).run(row.id, conversation.accountId)
    }
    const chosen = this.#database.prepare('SELECT title FROM conversation_choices WHERE id = ?').get(row.id)
    const title = String(chosen?.title ?? row.title)
    const written = this.#database.prepare(writeConversation).get({ ...row, title })!
    const writeText = 'INSERT OR REPLACE INTO conversation_fts (rowid, title, body, branch) VALUES (?, ?, ?, ?)'
    this.#database.prepare(writeText).run(written.fts_rowid!, separateSigns(title), separateSigns(body), row.branch)
    return { reindexed: true, contentFingerprint, reindexCount: Number(written.reindex_count) }
  }
}

/** The given file, or that of `VX_SEARCH_DB_PATH`, or the usual one. */
export function resolveSearchDbPath(given = '', env: NodeJS.ProcessEnv = process.env): string {
  const chosen = given.trim() || env.VX_SEARCH_DB_PATH?.trim()
  if (chosen === ':memory:') return chosen
  return chosen ? path.resolve(chosen) : path.join(homedir(), '.vantrel', 'search', 'conversations.db')
}

const localConversations = `
  SELECT * FROM (
    SELECT conversations.*, ifnull(pinned, 0) AS pinned
    FROM conversations LEFT JOIN conversation_choices USING (id) LEFT JOIN conversation_accounts USING (id)
    WHERE source = 'local' AND is_subagent = 0 AND ifnull(archived, 0) = 0 AND ifnull(account_id, :accountId) = :accountId
    ORDER BY pinned DESC, updated_at DESC LIMIT :limit
  ) ORDER BY updated_at DESC`

const keepChoices = `
  INSERT INTO conversation_choices (id, title, pinned, archived)
  VALUES (:id, :title, ifnull(:pinned, 0), ifnull(:archived, 0))
  ON CONFLICT (id) DO UPDATE SET
    title = ifnull(:title, title), pinned = ifnull(:pinned, pinned), archived = ifnull(:archived, archived)`

const writeConversation = `
  INSERT INTO conversations (
    id, source, workspace_root, title, branch, transcript_path, updated_at, content_fingerprint, is_subagent,
    parent_conversation_id
  ) VALUES (:id, :source, :workspace, :title, :branch, :transcriptPath, :updatedAt, :fingerprint, :isSubagent, :parent)
  ON CONFLICT (id) DO UPDATE SET
    source = :source, workspace_root = :workspace, title = :title, branch = :branch, transcript_path = :transcriptPath,
    updated_at = :updatedAt, content_fingerprint = :fingerprint, reindex_count = reindex_count + 1,
    is_subagent = :isSubagent, parent_conversation_id = :parent
  RETURNING fts_rowid, reindex_count`

function contentOf(conversation: IndexedConversation) {
  const title = sanitizeTranscriptText(conversation.title.trim() || 'Untitled conversation')
  const branch = conversation.branch?.trim() ?? ''
  const transcriptPath = conversation.transcriptPath?.trim() ?? ''
  const parent = conversation.parentConversationId?.trim() ?? ''
  const body = sanitizeTranscriptText(conversation.body)
  const isSubagent = Number(
    conversation.isSubagent ||
      isSubagentConversation({ id: conversation.id, transcriptPath, parentConversationId: parent }),
  )
  return {
    id: conversation.id,
    source: conversation.source,
    workspace: path.resolve(conversation.workspaceRoot),
    title,
    branch,
    transcriptPath,
    updatedAt: conversation.updatedAt ?? Date.now(),
    fingerprint: hash('sha256', [title, branch, transcriptPath, isSubagent, parent, body].join('\0')),
    isSubagent,
    parent,
    body,
  }
}
