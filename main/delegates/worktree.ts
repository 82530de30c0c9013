import { withoutLargeFiles } from '../base/git/git.ts'
import { type CreatedWorktree, createGitWorktree } from '../exec/workspace/git-worktrees.ts'

/**
 * Makes a branch with a folder of its own beside the project, in which an outside agent works. It stays there, and
 * files with filters are as the repository holds them. `wanted` may name the branch; any other gets a new name that begins
 * with `prefix`.
 */
export function createDelegateWorktree(
  folder: string,
  wanted: boolean | string | undefined,
  prefix: string,
): Promise<CreatedWorktree> {
  const named = typeof wanted === 'string' ? wanted.trim() : ''
  const branch = named || `${prefix}${nextMoment().toString(36)}`
  return createGitWorktree(folder, branch, { isTrusted: false, settings: withoutLargeFiles })
}

let latest = 0
/** Several agents may begin in the same one. */
function nextMoment(): number {
  latest = Math.max(Date.now(), latest + 1)
  return latest
}
