import { Schema } from 'effect'
import { flag, maybeFlag, maybeNumber, maybeText, number, text } from '#shared/json/schemas.ts'

/** The folder that a session works in, as the cloud and the host tell of it: its files and its changes. */

export const WorkspaceSource = Schema.Literals(['local', 'cloud_sandbox', 'desktop_host'])
export type WorkspaceSource = typeof WorkspaceSource.Type

/** What the changes are measured against: the start of a turn, the last commit, another branch, the commit before. */
export const DiffSource = Schema.Literals(['turn', 'uncommitted', 'branch', 'commit'])
export type DiffSource = typeof DiffSource.Type

export const WorkspaceDirEntry = Schema.Struct({
  name: text,
  path: text,
  kind: Schema.Literals(['file', 'dir']),
  /** In bytes. */
  size: number,
})
export interface WorkspaceDirEntry extends Schema.Schema.Type<typeof WorkspaceDirEntry> {}

export const WorkspaceDirListing = Schema.Struct({
  /** The root of the workspace. */
  cwd: text,
  /** The folder that is listed. */
  dir: text,
  entries: Schema.Array(WorkspaceDirEntry),
  truncated: maybeFlag,
  /** Folders that are repositories. */
  repos: Schema.optional(Schema.Array(text)),
  source: Schema.optional(WorkspaceSource),
  unavailableReason: maybeText,
})
export interface WorkspaceDirListing extends Schema.Schema.Type<typeof WorkspaceDirListing> {}

export const WorkspaceFileContent = Schema.Struct({
  path: text,
  content: text,
  truncated: flag,
  /** The size of the whole file. */
  bytes: number,
  language: text,
  source: Schema.optional(WorkspaceSource),
})
export interface WorkspaceFileContent extends Schema.Schema.Type<typeof WorkspaceFileContent> {}

export const DiffFile = Schema.Struct({
  path: text,
  status: Schema.Literals(['modified', 'added', 'deleted', 'renamed', 'untracked']),
  additions: number,
  deletions: number,
  /** The unified diff of this file alone. */
  patch: text,
})
export interface DiffFile extends Schema.Schema.Type<typeof DiffFile> {}

export const RepoSummary = Schema.Struct({ dir: text, branch: text, clean: flag, fileCount: number })
export interface RepoSummary extends Schema.Schema.Type<typeof RepoSummary> {}

export const CommitSummary = Schema.Struct({
  sha: text,
  shortSha: text,
  subject: text,
  authorName: text,
  authoredAtMs: number,
})
export interface CommitSummary extends Schema.Schema.Type<typeof CommitSummary> {}

const changeCounts = { fileCount: maybeNumber, additions: maybeNumber, deletions: maybeNumber }

export const TurnCheckpointRepo = Schema.Struct({
  dir: text,
  ref: text,
  baselineRef: maybeText,
  commitSha: text,
  headSha: text,
  branch: text,
  ...changeCounts,
})
export interface TurnCheckpointRepo extends Schema.Schema.Type<typeof TurnCheckpointRepo> {}

/** How the workspace was when a turn ended, kept as a ref of git. */
export const TurnCheckpoint = Schema.Struct({
  turnId: text,
  ordinal: number,
  ref: text,
  /** What the turn's changes are measured against. */
  baselineRef: maybeText,
  status: Schema.Literals(['ready', 'missing', 'stale', 'error']),
  capturedAtMs: number,
  branch: maybeText,
  headSha: maybeText,
  ...changeCounts,
  promptPreview: maybeText,
  /** One for each repository, when the workspace has several. */
  repos: Schema.optional(Schema.Array(TurnCheckpointRepo)),
})
export interface TurnCheckpoint extends Schema.Schema.Type<typeof TurnCheckpoint> {}

export const GitBranchInfo = Schema.Struct({
  name: text,
  current: flag,
  isRemote: flag,
  isDefault: flag,
  upstream: maybeText,
  ahead: maybeNumber,
  behind: maybeNumber,
  worktreePath: maybeText,
})
export interface GitBranchInfo extends Schema.Schema.Type<typeof GitBranchInfo> {}

export const GitStatus = Schema.Struct({
  cwd: text,
  isGitRepo: flag,
  branch: text,
  defaultBranch: text,
  upstream: maybeText,
  ahead: number,
  behind: number,
  aheadOfDefault: number,
  clean: flag,
  hasWorkingTreeChanges: flag,
  hasPrimaryRemote: flag,
  isDefaultBranch: flag,
  isWorktree: flag,
  worktreePath: maybeText,
  openPrUrl: maybeText,
  openPrNumber: maybeNumber,
  openPrState: maybeText,
  branches: Schema.Array(GitBranchInfo),
  repos: Schema.optional(Schema.Array(RepoSummary)),
  source: Schema.optional(WorkspaceSource),
})
export interface GitStatus extends Schema.Schema.Type<typeof GitStatus> {}

export const WorkspaceDiff = Schema.Struct({
  cwd: text,
  isGitRepo: flag,
  branch: text,
  clean: flag,
  files: Schema.Array(DiffFile),
  rawDiff: text,
  truncated: maybeFlag,
  repos: Schema.optional(Schema.Array(RepoSummary)),
  source: Schema.optional(WorkspaceSource),
  unavailableReason: maybeText,
  /** What this diff shows, and below it what else could be chosen. */
  diffSource: Schema.optional(DiffSource),
  baseRef: maybeText,
  availableBaseRefs: Schema.optional(Schema.Array(text)),
  commitSha: maybeText,
  commits: Schema.optional(Schema.Array(CommitSummary)),
  turnId: maybeText,
  turns: Schema.optional(Schema.Array(TurnCheckpoint)),
  ignoreWhitespace: maybeFlag,
  /** The one repository that the diff covers. */
  activeRepoDir: maybeText,
  gitStatus: Schema.optional(GitStatus),
})
export interface WorkspaceDiff extends Schema.Schema.Type<typeof WorkspaceDiff> {}
