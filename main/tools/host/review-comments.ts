/** Comments on lines of changed files, from people and agents. Kept by the store of connected tools. */
export interface DiffComments {
  addDiffComment(comment: NewDiffComment & { readonly repoRoot: string }): Answer<DiffComment>
  listDiffComments(filter: CommentFilter & { readonly repoRoot: string }): Answer<readonly DiffComment[]>
}

type Answer<Value> = Value | Promise<Value>

export interface DiffComment {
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

export interface NewDiffComment extends Pick<DiffComment, 'filePath' | 'line' | 'body'>, Partial<CommentPlace> {
  readonly side?: DiffComment['side']
  readonly author?: DiffComment['author']
  readonly authorName?: string
}
type CommentPlace = Pick<DiffComment, 'repoRoot' | 'workspaceId'>

export interface CommentFilter extends Partial<CommentPlace> {
  readonly includeResolved?: boolean
}

/** Without a repository the open folder is meant. */
export interface ReviewOperations {
  getDiffComments(filter?: CommentFilter): Promise<readonly DiffComment[]>
  addDiffComment(comment: NewDiffComment): Promise<DiffComment>
}

export interface ReviewNeighbours {
  readonly comments: DiffComments
  readonly activeFolder: () => string
  /** Tells the pages which comments are open now. */
  readonly showComments: (repoRoot: string, comments: readonly DiffComment[]) => void
}

export const reviewOperations = ({ comments, activeFolder, showComments }: ReviewNeighbours): ReviewOperations => ({
  getDiffComments: async (filter) =>
    comments.listDiffComments({ ...filter, repoRoot: filter?.repoRoot || activeFolder() }),
  async addDiffComment(comment) {
    const repoRoot = comment.repoRoot || activeFolder()
    const added = await comments.addDiffComment({ ...comment, repoRoot, author: 'agent', authorName: 'Antigravity' })
    showComments(repoRoot, await comments.listDiffComments({ repoRoot }))
    return added
  },
})
