/** Comments on lines of changed files, from people and agents. Kept by the store of connected tools. */
export interface DiffComments {
  addDiffComment(comment: NewDiffComment & { readonly repoRoot: string }): Answer<DiffCommentRecord>
  listDiffComments(filter: CommentFilter & { readonly repoRoot: string }): Answer<readonly DiffCommentRecord[]>
}

/**
 * A store may answer at once or later, so its callers have to `await` either way.
 */
type Answer<Value> = Value | Promise<Value>

export interface DiffCommentRecord {
  readonly id: string
  readonly repoRoot: string
  readonly workspaceId: string
  readonly filePath: string
  readonly line: number
  /** Of the old file or the new one. */
  readonly side: 'LEFT' | 'RIGHT'
  readonly body: string
  readonly author: 'user' | 'agent' | 'github'
  readonly authorName: string
  readonly resolved: boolean
  readonly prNumber?: number
  readonly createdAtMs: number
}

/**
 * Only the file, the line and the text must be given. The repository is filled in when the comment
 * is added.
 */
export interface NewDiffComment extends Pick<DiffCommentRecord, 'filePath' | 'line' | 'body'>, Partial<CommentPlace> {
  readonly side?: DiffCommentRecord['side']
  readonly author?: DiffCommentRecord['author']
  readonly authorName?: string
}
type CommentPlace = Pick<DiffCommentRecord, 'repoRoot' | 'workspaceId'>

export interface CommentFilter extends Partial<CommentPlace> {
  readonly includeResolved?: boolean
}

/** Without a repository the open folder is meant. */
export interface ReviewOperations {
  getDiffComments(filter?: CommentFilter): Promise<readonly DiffCommentRecord[]>
  addDiffComment(comment: NewDiffComment): Promise<DiffCommentRecord>
}

export interface ReviewNeighbours {
  readonly comments: DiffComments
  readonly activeFolder: () => string
  /** Tells the pages which comments are open now. */
  readonly showComments: (repoRoot: string, comments: readonly DiffCommentRecord[]) => void
}

export const reviewOperations = ({ comments, activeFolder, showComments }: ReviewNeighbours): ReviewOperations => ({
  // The repository comes after the spread, so a `repoRoot` that is present but undefined in the
  // filter can't undo the fallback.
  getDiffComments: async (filter) =>
    comments.listDiffComments({ ...filter, repoRoot: filter?.repoRoot || activeFolder() }),
  async addDiffComment(comment) {
    const repoRoot = comment.repoRoot || activeFolder()
    // The author comes last on purpose: whatever the caller gave as `author` or `authorName` is
    // overwritten, so a comment added here can't pass for one of the person's.
    const added = await comments.addDiffComment({ ...comment, repoRoot, author: 'agent', authorName: 'Antigravity' })
    // The list is read again after the comment was added, so the pages get the whole current list
    // of this repository and not just the new entry.
    showComments(repoRoot, await comments.listDiffComments({ repoRoot }))
    return added
  },
})
