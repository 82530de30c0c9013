import { access, mkdir, mkdtemp, rm } from 'node:fs/promises'
import path from 'node:path'
import type { GitBusyState } from '#shared/ipc/calls/git.ts'
import { type GitResult, runGit } from '../../base/git/git.ts'
import { withoutHooks } from '../../base/git/harmless-git.ts'
import { copyIndex } from './index-copy.ts'

/** What checkpoints need of git, and why they can't have it. */

/** The code tells callers what kind of failure it is; see `GitBusyState`. */
export class CheckpointError extends Error {
  readonly code: number

  constructor(code: number, message: string) {
    super(message)
    this.code = code
  }
}

/** The first look at a huge repository takes long, and files that are written only in part are worse than none. */
const patience = 120_000
const maxOutputBytes = 16 * 1024 * 1024

/** People who never told git their name have checkpoints, too. */
const author = { name: 'Vantrel', email: 'checkpoint@localhost' }
const environment = {
  GIT_AUTHOR_NAME: author.name,
  GIT_AUTHOR_EMAIL: author.email,
  GIT_COMMITTER_NAME: author.name,
  GIT_COMMITTER_EMAIL: author.email,
  GIT_LFS_SKIP_SMUDGE: '1',
}

/**
 * Files go through the project's filters both ways, or an encrypted one would come back encrypted. No hook runs, submodules
 * stay closed, and of large files nothing is downloaded.
 */
export const runCheckpointGit = (
  folder: string,
  args: readonly string[],
  env: Record<string, string> = {},
): Promise<GitResult> =>
  runGit(folder, [...withoutHooks, '-c', 'submodule.recurse=false', ...args], {
    isTrusted: true,
    timeoutMs: patience,
    maxOutputBytes,
    env: { ...environment, ...env },
  })

const operations = [
  ['rebase-merge', 'Interactive rebase in progress'],
  ['rebase-apply', 'Git rebase/am in progress'],
  ['MERGE_HEAD', 'Git merge in progress'],
  ['CHERRY_PICK_HEAD', 'Git cherry-pick in progress'],
  ['REVERT_HEAD', 'Git revert in progress'],
  ['BISECT_LOG', 'Git bisect in progress'],
] as const

/** Whether a repository waits for the person to finish something. */
export async function checkGitBusyState(folder: string): Promise<GitBusyState> {
  const look = (cwd: string, ...args: string[]) => runCheckpointGit(cwd, ['--no-optional-locks', ...args])
  const place = await look(folder, 'rev-parse', '--show-toplevel', '--absolute-git-dir')
  if (!place.ok) return { busy: true, code: 1, reason: place.stderr.trim() || 'Not inside a git working tree.' }
  const [workTreeRoot, gitDir] = place.stdout.split('\n').filter(Boolean)
  if (!workTreeRoot || !gitDir) {
    return { busy: true, code: 1, reason: 'Could not resolve git working tree and git directory.' }
  }

  const busy = (code: number, reason: string) => ({ busy: true, code, reason, gitDir, workTreeRoot })
  const isThere = (name: string) =>
    access(path.join(gitDir, name)).then(
      () => true,
      () => false,
    )
  for (const [name, reason] of operations) if (await isThere(name)) return busy(101, reason)
  const unmerged = await look(workTreeRoot, 'ls-files', '--unmerged')
  if (!unmerged.ok) return busy(1, unmerged.stderr.trim() || 'Failed to inspect git index state.')
  if (!unmerged.stdout.trim()) return { busy: false, code: 0, gitDir, workTreeRoot }
  if (await isThere('SQUASH_MSG')) return busy(101, 'Conflicted squash merge in progress')
  return busy(102, 'Repository has unmerged index conflicts')
}

/** A working tree that can be saved and restored as a whole. */
export interface CheckpointTree {
  readonly root: string
  /** Works with a copy of the index. Gives what git prints; its complaint is a `CheckpointError`, or `failure` without one. */
  readonly git: (args: readonly string[], failure: string) => Promise<string>
}

/**
 * The person's own index stays as it is. A copy knows which files haven't changed; with an empty one git would read or
 * write all of them.
 */
export async function withIndexCopy<Result>(
  folder: string,
  work: (tree: CheckpointTree) => Promise<Result>,
): Promise<Result> {
  const { busy, code, reason = 'Repository is busy.', gitDir, workTreeRoot: root } = await checkGitBusyState(folder)
  if (busy || !gitDir || !root) throw new CheckpointError(code || 1, reason)
  const parent = path.join(gitDir, 'vantrel-checkpoint-tmp')
  await mkdir(parent, { recursive: true, mode: 0o700 })
  const temporary = await mkdtemp(path.join(parent, 'index-'))
  const index = path.join(temporary, 'index')
  try {
    await copyIndex(path.join(gitDir, 'index'), index)
    return await work({
      root,
      async git(args, failure) {
        const { ok, stderr, stdout } = await runCheckpointGit(root, args, { GIT_INDEX_FILE: index })
        if (ok) return stdout
        throw new CheckpointError(1, stderr.trim() || failure)
      },
    })
  } finally {
    await rm(temporary, { recursive: true, force: true }).catch(() => {})
  }
}
