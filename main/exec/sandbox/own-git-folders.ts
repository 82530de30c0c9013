import path from 'node:path'
import { runGit } from '../../base/git/git.ts'
import { readFoundFile } from '../workspace/found-file.ts'
import { realPathOf } from '../workspace/paths.ts'
import type { GitLayout } from './git-layout.ts'

/**
 * Where a project's git has to write: its own folder, and the one that its worktrees share. A script may have written the
 * `.git` that names them, to open keys or another project's history to the next command. So a folder elsewhere counts only if
 * it leads back, which that script can't have written.
 */
export async function ownGitFolders(git: GitLayout): Promise<readonly string[]> {
  if (git.kind === 'non_git') return []
  const { repoRoot, gitDir, commonGitDir } = git
  if (gitDir === path.join(repoRoot, '.git')) return [gitDir]
  const isWorktree = path.dirname(gitDir) === path.join(commonGitDir, 'worktrees')
  // Without that place, `commondir` could name any folder.
  if (gitDir !== commonGitDir && !isWorktree) return []
  const place = isWorktree ? await worktreeOf(gitDir) : await submoduleOf(gitDir)
  return place && (await realPathOf(path.resolve(gitDir, place))) === repoRoot ? [gitDir, commonGitDir] : []
}

async function worktreeOf(gitDir: string): Promise<string | undefined> {
  const dotGit = (await readFoundFile(path.join(gitDir, 'gitdir'), { inside: undefined }))?.toString().trimEnd()
  return dotGit && path.dirname(dotGit)
}

/** Git may have moved the setting to another file. */
async function submoduleOf(gitDir: string): Promise<string | undefined> {
  const { stdout } = await runGit(gitDir, ['config', '-z', 'core.worktree'], { env: { GIT_DIR: gitDir } })
  return stdout.split('\0')[0]
}
