/*
 * Keeps review comments in one SQLite table and hands them out as camelCase records. A new comment
 * is cleaned into a row, sealed on its way to the table and returned from the unsealed row. A
 * listing filters in SQL first and opens the sealed columns afterwards, so whatever the query
 * compares or sorts by must stay out of the sealed list. The connection belongs to the caller and
 * is not closed here.
 */
import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { workingFolder } from '../../../base/files/resolve-directory.ts'
import { sealedColumns } from '../../../memory/sealed-columns.ts'
import type { CommentFilter, DiffCommentRecord, DiffComments, NewDiffComment } from '../../host/review-comments.ts'
import { storeFileName, upsertRow } from './store-tables.ts'

interface CommentRow {
  readonly id: string
  readonly repo_root: string
  readonly workspace_id: string
  readonly file_path: string
  readonly line: number
  readonly side: string
  readonly body: string
  readonly author: string
  readonly author_name: string
  /**
   * 0 or 1, as SQLite has no boolean type.
   */
  readonly resolved: number
  readonly pr_number: number | null
  readonly created_at_ms: number
}

const table = 'diff_comments'

/** What people and agents say about lines of changed files. Where and what they say is sealed. */
export class DiffCommentTable implements DiffComments {
  readonly #database: DatabaseSync
  readonly #sealed

  /**
   * The key is optional, but rows that were sealed with one can't be listed without it.
   */
  constructor(database: DatabaseSync, key?: Uint8Array) {
    this.#database = database
    this.#sealed = sealedColumns({ key, file: storeFileName, table, columns: ['file_path', 'body', 'author_name'] })
  }

  addDiffComment(
    comment: NewDiffComment & { readonly repoRoot: string; readonly prNumber?: number },
  ): DiffCommentRecord {
    const { author = 'agent', line } = comment
    // Resolved here and again in the listing, so that a link to a folder and the folder itself
    // find the same comments.
    const repoRoot = workingFolder(comment.repoRoot)
    // Line numbers start at 1 and are whole: 2.7 becomes 2, while 0, -3 and NaN become 1. Any side
    // but LEFT counts as RIGHT.
    const row: CommentRow = {
      id: `dcmt_${randomUUID().slice(0, 12)}`,
      repo_root: repoRoot,
      workspace_id: (comment.workspaceId ?? repoRoot).trim(),
      file_path: comment.filePath.trim(),
      line: Math.max(1, Math.floor(line) || 1),
      side: comment.side === 'LEFT' ? 'LEFT' : 'RIGHT',
      body: comment.body.trim(),
      author,
      author_name: (comment.authorName ?? (author === 'user' ? 'You' : 'Agent')).trim(),
      resolved: 0,
      pr_number: comment.prNumber ?? null,
      created_at_ms: Date.now(),
    }
    this.#write(row)
    return commentOf(row)
  }

  /** Oldest first; only the open ones, if not said otherwise. */
  listDiffComments({ repoRoot, workspaceId, includeResolved }: CommentFilter = {}): readonly DiffCommentRecord[] {
    // A null parameter switches its condition off in the query, so a listing without a filter
    // covers all repositories.
    const root = repoRoot === undefined ? null : workingFolder(repoRoot)
    const rows = this.#database
      .prepare(
        `SELECT * FROM ${table}
         WHERE (:root IS NULL OR repo_root = :root) AND (:workspace IS NULL OR workspace_id = :workspace)
           AND (:all OR resolved = 0)
         ORDER BY created_at_ms, rowid`,
      )
      .all({ root, workspace: workspaceId?.trim() ?? null, all: includeResolved ? 1 : 0 })
    return rows.map((stored) => {
      const { row, isOpen } = this.#sealed.open(String(stored.id), stored as unknown as CommentRow)
      // Rows written before there was a key get sealed the first time they are read.
      if (isOpen) this.#write(row)
      return commentOf(row)
    })
  }

  /** Tells whether there is such a comment. */
  resolveDiffComment(id: string, resolved = true): boolean {
    // This column is never sealed, so it can change without opening the row. A comment that is
    // already resolved still counts as found.
    const update = this.#database.prepare(`UPDATE ${table} SET resolved = ? WHERE id = ?`)
    return update.run(resolved ? 1 : 0, id.trim()).changes > 0
  }

  #write(row: CommentRow): void {
    upsertRow(this.#database, table, ['id'], { ...this.#sealed.seal(row.id, row) })
  }
}

/**
 * An author other than user or github is given out as agent, and a null pull request number is
 * left out.
 */
const commentOf = (row: CommentRow): DiffCommentRecord => ({
  id: row.id,
  repoRoot: row.repo_root,
  workspaceId: row.workspace_id,
  filePath: row.file_path,
  line: row.line,
  side: row.side === 'LEFT' ? 'LEFT' : 'RIGHT',
  body: row.body,
  author: row.author === 'user' || row.author === 'github' ? row.author : 'agent',
  authorName: row.author_name,
  resolved: row.resolved !== 0,
  ...(row.pr_number !== null && { prNumber: row.pr_number }),
  createdAtMs: row.created_at_ms,
})
