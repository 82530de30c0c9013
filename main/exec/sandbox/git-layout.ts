import { stat } from 'node:fs/promises'
import path from 'node:path'
import { readFoundFile } from '../workspace/found-file.ts'
import { realPathOf } from '../workspace/paths.ts'

/** Where git keeps what belongs to a folder. All paths are real ones. */
export type GitLayout =
  | { readonly kind: 'non_git'; readonly canonicalCwd: string }
  | {
      /** The repository's own folder, one of its worktrees, or a folder within either. */
      readonly kind: 'git_repo' | 'git_worktree' | 'git_subdir'
      readonly canonicalCwd: string
      readonly repoRoot: string
      /** Of this worktree. */
      readonly gitDir: string
      /** Shared by all worktrees. */
      readonly commonGitDir: string
    }

/** Looks at files alone: git would obey the configuration that it finds there. */
export async function detectGitLayout(folder: string): Promise<GitLayout> {
  const canonicalCwd = await realPathOf(folder)
  for (let root = canonicalCwd; ; root = path.dirname(root)) {
    const found = await readDotGit(root)
    if (found) return { ...found, canonicalCwd, kind: root === canonicalCwd ? found.kind : 'git_subdir' }
    if (root === path.dirname(root)) return { kind: 'non_git', canonicalCwd }
  }
}

async function readDotGit(repoRoot: string) {
  const dotGit = path.join(repoRoot, '.git')
  const stats = await stat(dotGit).catch(() => undefined)
  if (stats?.isDirectory()) {
    const gitDir = await realPathOf(dotGit)
    return { kind: 'git_repo', repoRoot, gitDir, commonGitDir: gitDir } as const
  }
  const [, named] = (stats?.isFile() && (await textIn(dotGit)).match(/^gitdir:(.+)$/im)) || []
  if (!named?.trim()) return
  const gitDir = await realPathOf(path.resolve(repoRoot, named.trim()))
  const common = await textIn(path.join(gitDir, 'commondir'))
  const commonGitDir = common ? await realPathOf(path.resolve(gitDir, common)) : gitDir
  return { kind: 'git_worktree', repoRoot, gitDir, commonGitDir } as const
}

/** What git keeps may lie anywhere. */
const textIn = async (file: string) => (await readFoundFile(file, { inside: undefined }))?.toString().trim() ?? ''
