import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import path from 'node:path'
import type { GitWorktree } from '#shared/contracts/git.ts'
import type { Branches } from '#shared/ipc/calls/git.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { runGit } from '../../base/git/git.ts'
import { changeRepository, type GitOutcome, type RepositoryChange } from './git-changes.ts'

const listedBranches = 60
const listedWorktrees = 30
const longestSuffix = 48

/** The branches of a folder's repository, and the folders in which some of them are checked out. */
export async function listGitBranchesAndWorktrees(folder: string): Promise<Readonly<Branches>> {
  const git = async (...args: string[]) => {
    const { ok, stdout } = await runGit(folder, args)
    return ok ? stdout.trim() : ''
  }
  if ((await git('rev-parse', '--is-inside-work-tree')) !== 'true') {
    return { isGitRepo: false, currentBranch: '', branches: [], worktrees: [] }
  }
  const [currentBranch, branches, worktrees, current] = await Promise.all([
    git('rev-parse', '--abbrev-ref', 'HEAD'),
    git('for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads'),
    git('worktree', 'list', '--porcelain'),
    realPathOf(folder),
  ])
  return {
    isGitRepo: true,
    currentBranch,
    branches: branches.split('\n').filter(Boolean).slice(0, listedBranches),
    worktrees: await Promise.all(
      worktrees
        .split('\n\n')
        .filter(Boolean)
        .slice(0, listedWorktrees)
        .map((block) => readWorktree(block, current)),
    ),
  }
}

/** Git tells of each worktree in a few lines: `worktree <folder>`, `HEAD <commit>`, `branch <ref>`. */
async function readWorktree(block: string, current: string): Promise<GitWorktree> {
  const lineOf = (name: string) => block.match(new RegExp(`^${name} (.*)$`, 'm'))?.[1]
  const folder = await realPathOf(lineOf('worktree') ?? '')
  return {
    path: folder,
    branch: lineOf('branch')?.replace(/^refs\/heads\//, '') ?? '(detached)',
    head: lineOf('HEAD')?.slice(0, 8) ?? '',
    isCurrent: folder === current,
  }
}

export type CreatedWorktree = GitOutcome & { readonly path?: string; readonly branch?: string }

/** Makes a branch, and a folder beside the working folder in which it's checked out. */
export async function createGitWorktree(
  folder: string,
  branch: string,
  options?: RepositoryChange,
): Promise<CreatedWorktree> {
  const wanted = branch.trim()
  if (!wanted) return { ok: false, error: 'Worktree branch name is required.' }
  const name = wanted.replace(/[^\p{L}\p{N}._/-]/gu, '-')
  if (name.startsWith('-')) return { ok: false, error: "Invalid worktree branch name: cannot start with '-'." }

  const root = await realPathOf(folder)
  const worktree = `${root}-wt-${name.replace(/\/+/g, '-').slice(0, longestSuffix)}`
  if (existsSync(worktree)) return { ok: false, error: `Worktree directory already exists: ${worktree}` }
  const { ok, error } = await changeRepository(root, ['worktree', 'add', '-b', name, '--', worktree], options)
  return ok ? { ok, path: worktree, branch: name } : { ok, error }
}

/** The folder itself when it can't be told, as for a worktree that somebody has deleted. */
async function realPathOf(folder: string): Promise<string> {
  try {
    return await realpath(folder)
  } catch (error) {
    logNonFatalError('desktop/git', error, 'realpath-worktree')
    return path.resolve(folder)
  }
}
