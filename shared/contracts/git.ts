export type GitFileStatus = 'untracked' | 'renamed' | 'added' | 'deleted' | 'modified'

/** A changed file; the path is relative to the working tree, a folder's ends in "/". */
export interface GitFileChange {
  path: string
  status: GitFileStatus
  staged: boolean
  unstaged: boolean
  additions: number
  deletions: number
  isDirectory?: true
}

/** The state of the working folder. Outside a repository only `cwd` says something. */
export interface GitStatusSnapshot {
  isGitRepo: boolean
  cwd: string
  /** Why git tells nothing of a repository, such as one that belongs to somebody else. */
  refusal?: string
  branch: string
  totalAdditions: number
  totalDeletions: number
  files: readonly GitFileChange[]
}

export interface GitWorktree {
  path: string
  branch: string
  head: string
  isCurrent: boolean
}
