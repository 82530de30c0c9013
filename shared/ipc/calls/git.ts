import type { GitStatusSnapshot, GitWorktree } from '../../contracts/git.ts'

/** The state after a change. */
interface Changed {
  git: GitStatusSnapshot
  /** What git said. */
  output?: string
}

export interface Branches {
  isGitRepo: boolean
  currentBranch: string
  branches: readonly string[]
  worktrees: readonly GitWorktree[]
}

/** Whether something keeps the repository from being saved or restored as a whole. */
export interface GitBusyState {
  busy: boolean
  /** 0: not busy; 1: no repository, or git fails; 101: an operation is in progress; 102: unmerged conflicts. */
  code: number
  reason?: string
  gitDir?: string
  workTreeRoot?: string
}

/** `code` is that of the busy state, or 103: no commit, or none that both have in common. */
interface CheckpointOutcome {
  code: number
  checkpointId: string
}

export interface SavedCheckpoint extends CheckpointOutcome {
  refName?: string
  commitSha?: string
  treeSha?: string
  parentHeadSha?: string
}

export interface RestoredCheckpoint extends CheckpointOutcome {
  commitSha?: string
  /** How many files the checkpoint has. */
  restoredFiles?: number
  /** How many were deleted, since it doesn't have them. */
  removedExtraFiles?: number
  /** Large files of which this computer has only the pointers. */
  missingContent?: readonly string[]
}

export interface GitCheckpoint {
  checkpointId: string
  refName: string
  commitSha: string
  /** Empty when git doesn't know. */
  createdAtIso: string
  subject: string
}

/** The repository of the active folder. */
export interface GitCalls {
  /** `fresh` doesn't take the answer of a read that is under way, for who has just seen something change. */
  ideGitStatus(how: { fresh?: boolean }): { git: GitStatusSnapshot }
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
  ideGitBusyCheck(): GitBusyState
  /** Keeps all files that aren't ignored. One of the same id is replaced. */
  ideGitCheckpointSave(said: { checkpointId?: string; message?: string }): SavedCheckpoint
  /** Makes the files what they were. Branch, HEAD and index stay. */
  ideGitCheckpointRestore(said: { checkpointId: string }): RestoredCheckpoint & { git: GitStatusSnapshot }
  /** The newest first. */
  ideGitCheckpointList(): { checkpoints: readonly GitCheckpoint[] }
  ideGitCheckpointDelete(said: { checkpointId: string }): { checkpointId: string }
}
