import type { GitStatusSnapshot, GitWorktree } from '../../contracts/git.ts'

/** The state after a change. */
interface Changed {
  git: GitStatusSnapshot
  /** What git said. */
  output?: string
}

interface Branches {
  isGitRepo: boolean
  currentBranch: string
  branches: readonly string[]
  worktrees: readonly GitWorktree[]
}

/** The repository of the active folder. */
export interface GitCalls {
  ideGitStatus(): { git: GitStatusSnapshot }
  ideGitDiff(file: { path: string; mode?: 'working' | 'staged' }): { path: string; patch: string; truncated: boolean }
  ideGitStage(file: { path: string }): Changed
  ideGitUnstage(file: { path: string }): Changed
  ideGitStageAll(): Changed
  ideGitUnstageAll(): Changed
  ideGitDiscard(file: { path: string; status?: string }): Changed
  ideGitCommit(said: { message: string }): Changed
  ideGitInit(): Changed
  ideGitWorktrees(): Branches
  ideGitSwitchBranch(said: { branch: string }): Changed & Branches
  ideGitCreateWorktree(said: { branch: string }): Branches & { path?: string }
}
