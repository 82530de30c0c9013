import { hash } from 'node:crypto'
import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { openOrReplaceDamaged } from '#platform/engine/store/damaged-database.ts'
import type { ListedInCloud, LocalConversation } from '#shared/ipc/calls/conversations.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { Place } from '../host-stores.ts'
import { inTransaction, isPassing, openPrivateDatabase } from '../private-database.ts'
import { ConversationNotes } from './conversation-notes.ts'
import { type ConversationSearch, type ConversationSearchResult, searchConversations } from './conversation-search.ts'
import {
  findLocalConversations,
  type LocalConversationPage,
  type LocalListing,
  listLocalConversations,
} from './local-conversations.ts'
import {
  isSubagentConversation,
  lacksOlder,
  noteOlderAreThere,
  prepareSearchSchema,
  saveChoices,
} from './search-schema.ts'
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

/** What a conversation has gone on with. */
export interface ConversationTail {
  readonly body: string
  /** How many rows of its mirror stand before it. */
  readonly row: number
  /** Now, if not given. */
  readonly updatedAt?: number
}

/** What a person has set about a conversation. Later turns don't change it. */
export interface ConversationChoices {
  readonly title?: string
  readonly pinned?: boolean
  readonly archived?: boolean
}

interface OpeningOptions {
  /** A write waits for others that long, or as long as for any private database. */
  readonly patienceMs?: number
  /** What work has met in the file. Damage puts it aside for a new one, with anything else the opening fails, too. */
  readonly met?: unknown
}

/**
 * Past conversations, for full-text search and for people's lists. It holds sanitised text only. `withSearchIndex` opens it
 * for one operation.
 */
export class ConversationSearchIndex {
  readonly dbPath: string
  readonly notes: ConversationNotes
  readonly #database: DatabaseSync
  readonly #patienceMs: number | undefined
  readonly #inode: number | undefined

  constructor(dbPath?: string, { patienceMs, met }: OpeningOptions = {}) {
    this.dbPath = resolveSearchDbPath(dbPath)
    // What work has met counts as the failure of a first opening.
    const failures = met === undefined ? [] : [met]
    const open = (file: string) => {
      if (failures.length > 0) throw failures.pop()
      return openPrivateDatabase(file, prepareSearchSchema)
    }
    this.#database = openOrReplaceDamaged(this.dbPath, open, saveChoices)
    this.notes = new ConversationNotes(this.#database)
    this.#inode = inodeOf(this.dbPath)
    this.#patienceMs = patienceMs
    if (patienceMs !== undefined) this.#database.exec(`PRAGMA busy_timeout = ${patienceMs}`)
  }

  /** False when somebody has put the file aside: what is written here is lost. */
  get isInPlace(): boolean {
    return inodeOf(this.dbPath) === this.#inode
  }

  /** Opens it anew for work that has failed here. Fails with the same, unless the file was damaged. */
  reopen(error: unknown): ConversationSearchIndex {
    const met = this.isInPlace ? error : undefined
    this.close()
    return new ConversationSearchIndex(this.dbPath, { patienceMs: this.#patienceMs, met })
  }

  close(): void {
    if (this.#database.isOpen) this.#database.close()
  }

  [Symbol.dispose](): void {
    this.close()
  }

  search(search: ConversationSearch): ConversationSearchResult {
    this.#indexTails()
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

  /** Without those that this computer has itself. */
  withoutOwn<Conversation extends { readonly id: string }>(conversations: readonly Conversation[]): Conversation[] {
    const own = this.#database.prepare("SELECT 1 FROM conversations WHERE id = ? AND source = 'local'")
    return conversations.filter(({ id }) => !own.get(id))
  }

  /** Of these such as other devices have, and whose text isn't known as it is there now. */
  withoutText(ids: readonly string[]): string[] {
    return this.#database
      .prepare(withoutText)
      .all(JSON.stringify(ids))
      .map(({ id }) => String(id))
  }

  /** Whether it knows any of other devices that their account has no longer. */
  hasCloudBeside({ ids, since }: ListedInCloud): boolean {
    const gone = this.#database.prepare(`SELECT 1 FROM conversations ${isGone} LIMIT 1`)
    return gone.get({ ids: JSON.stringify(ids), since }) !== undefined
  }

  /** Those of other devices, but for the ones that their account still lists. */
  forgetCloudConversations({ ids, since }: ListedInCloud = { ids: [], since: 0 }): void {
    inTransaction(this.#database, () => {
      const forget = this.#database.prepare(`DELETE FROM conversations ${isGone} RETURNING fts_rowid`)
      const gone = forget.all({ ids: JSON.stringify(ids), since })
      const forgetText = this.#database.prepare('DELETE FROM conversation_fts WHERE rowid = ?')
      for (const row of gone) forgetText.run(row.fts_rowid!)
    })
  }

  /**
   * Notes what a known conversation has gone on with. Its text can only be written as a whole, so that waits until there is
   * a good deal more of it, or until somebody searches. `unknown` when the conversation isn't here.
   */
  continueConversation(
    id: string,
    { body, row, updatedAt = Date.now() }: ConversationTail,
  ): 'noted' | 'due' | 'unknown' {
    return inTransaction(this.#database, () => {
      const goOn = "UPDATE conversations SET updated_at = ? WHERE id = ? AND source = 'local'"
      const known = this.#database.prepare(goOn).run(updatedAt, id)
      if (known.changes === 0) return 'unknown'
      const note = 'INSERT OR REPLACE INTO conversation_tails (id, row, body) VALUES (?, ?, ?)'
      this.#database.prepare(note).run(id, row, sanitizeTranscriptText(body))
      const first = this.#database.prepare('SELECT min(row) AS row FROM conversation_tails WHERE id = ?').get(id)
      const written = Number(first?.row ?? row)
      return row - written > written * waitingShare ? 'due' : 'noted'
    })
  }

  isListed(id: string): boolean {
    return this.#database.prepare("SELECT 1 FROM conversations WHERE id = ? AND source = 'local'").get(id) !== undefined
  }

  /** Where a conversation works, if it is known. */
  placeOf(id: string): Place | undefined {
    const row = this.#database.prepare('SELECT workspace_root, source FROM conversations WHERE id = ?').get(id)
    return row && { folder: String(row.workspace_root), isForeign: row.source === 'cloud' }
  }

  /** What people set for it stays, in case it goes on. */
  forgetConversation(id: string): void {
    inTransaction(this.#database, () => {
      const row = this.#database.prepare('DELETE FROM conversations WHERE id = ? RETURNING fts_rowid').get(id)
      if (row) this.#database.prepare('DELETE FROM conversation_fts WHERE rowid = ?').run(row.fts_rowid!)
      for (const table of ['conversation_tails', 'conversation_mirrors'])
        this.#database.prepare(`DELETE FROM ${table} WHERE id = ?`).run(id)
    })
  }

  /** Of a file that is new, or has replaced a damaged one, until `noteOlderAreThere`. */
  get lacksOlder(): boolean {
    return lacksOlder(this.#database)
  }

  noteOlderAreThere(): void {
    noteOlderAreThere(this.#database)
  }

  /** How much has to be written for the texts that wait, in characters. */
  waitingLength(): number {
    return Number(this.#database.prepare(waitingLength).get()?.length ?? 0)
  }

  /** Writes the texts that wait. */
  indexTails(): void {
    const rows = this.#database.prepare('SELECT id, body FROM conversation_tails ORDER BY id, row').all()
    if (rows.length === 0) return
    inTransaction(this.#database, () => {
      for (const [id, tails] of Map.groupBy(rows, (row) => String(row.id))) {
        const said = tails.filter((tail) => tail.body !== '')
        const body = said.map((tail) => `\n${separateSigns(String(tail.body))}`).join('')
        this.#database.prepare(writeTail).run({ id, body })
        // The fingerprint was that of the shorter text.
        const change = `UPDATE conversations SET reindex_count = reindex_count + 1, content_fingerprint = '' WHERE id = ?`
        this.#database.prepare(change).run(id)
      }
      this.#database.exec('DELETE FROM conversation_tails')
    })
  }

  /** With a full disk the rest can still be searched. */
  #indexTails(): void {
    try {
      this.indexTails()
    } catch (error) {
      if (!isPassing(error)) throw error
      logNonFatalError('conversationSearch', error, 'index-tails')
    }
  }

  /** Those of nobody's account, and those of the given one, without subagents. */
  listLocalConversations(accountId?: string, listing?: LocalListing): LocalConversationPage {
    return listLocalConversations(this.#database, accountId, listing)
  }

  /** The same by their texts but for those that wait, archived ones too. The best first. */
  findLocalConversations(query: string, accountId?: string): LocalConversation[] {
    return findLocalConversations(this.#database, query, accountId)
  }

  isArchived(id: string): boolean {
    return this.#database.prepare('SELECT archived FROM conversation_choices WHERE id = ?').get(id)?.archived === 1
  }

  /** Another device may have taken them out of the archive. */
  bringBack(ids: readonly string[]): void {
    const change = 'UPDATE conversation_choices SET archived = 0 WHERE archived = 1 AND id IN'
    this.#database.prepare(`${change} (SELECT value FROM json_each(?))`).run(JSON.stringify(ids))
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
    // They are part of the text now, or were taken back.
    this.#database.prepare('DELETE FROM conversation_tails WHERE id = ?').run(row.id)
    // No part of the content: it may have moved since.
    if (known && known.workspace_root !== row.workspace) {
      this.#database.prepare('UPDATE conversations SET workspace_root = ? WHERE id = ?').run(row.workspace, row.id)
    }
    // What another device has told is its title only, and what it has told before is more.
    if (known?.source === 'cloud' && row.source === 'cloud' && !body) {
      const isRenamed = known.title !== row.title
      if (isRenamed) this.#retitle(row.id, row.title)
      // Earlier versions have given texts that they didn't know the same fingerprint as empty ones.
      if (row.updatedAt > Number(known.updated_at) || known.content_fingerprint === contentFingerprint)
        this.#database.prepare(goOnElsewhere).run(row.updatedAt, row.id)
      return { reindexed: isRenamed, contentFingerprint, reindexCount: Number(known.reindex_count) }
    }
    if (known?.content_fingerprint === contentFingerprint) {
      return { reindexed: false, contentFingerprint, reindexCount: Number(known.reindex_count) }
    }
    if (known?.source !== 'local' && conversation.accountId) this.notes.keepAccount(row.id, conversation.accountId)
    const isWhole = row.source === 'local' || (body !== '' && row.updatedAt >= Number(known?.updated_at ?? 0))
    const fingerprint = isWhole ? contentFingerprint : ''
    const chosen = this.#database.prepare('SELECT title FROM conversation_choices WHERE id = ?').get(row.id)
    const title = String(chosen?.title ?? row.title)
    const written = this.#database.prepare(writeConversation).get({ ...row, title, fingerprint })!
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

const inodeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.ino

/** Of the rows that are written, so many more may wait. Then a conversation that grows is written a few times only. */
const waitingShare = 1 / 4

const isGone = "WHERE source = 'cloud' AND updated_at >= :since AND id NOT IN (SELECT value FROM json_each(:ids))"

const withoutText = `
  SELECT id FROM conversations
  WHERE source = 'cloud' AND content_fingerprint = '' AND id IN (SELECT value FROM json_each(?))
  ORDER BY updated_at DESC`

const waitingLength = `
  SELECT sum(length(body)) AS length FROM conversation_fts
  WHERE rowid IN (SELECT fts_rowid FROM conversations WHERE id IN (SELECT id FROM conversation_tails))`

const writeTail = `
  UPDATE conversation_fts SET body = body || :body
  WHERE rowid = (SELECT fts_rowid FROM conversations WHERE id = :id)`

const keepChoices = `
  INSERT INTO conversation_choices (id, title, pinned, archived)
  VALUES (:id, :title, ifnull(:pinned, 0), ifnull(:archived, 0))
  ON CONFLICT (id) DO UPDATE SET
    title = ifnull(:title, title), pinned = ifnull(:pinned, pinned), archived = ifnull(:archived, archived)`

const goOnElsewhere = "UPDATE conversations SET updated_at = ?, content_fingerprint = '' WHERE id = ?"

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
    // Other devices have none, or a path of another system.
    workspace: conversation.workspaceRoot,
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
