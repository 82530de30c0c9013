import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { runGit } from '../../base/git/git.ts'

/**
 * Notes which staged files are the same in the folder. What it gives unstages those that no longer are: what was taken back
 * would come again with the next commit.
 */
export async function noteStaged(folder: string): Promise<() => Promise<void>> {
  const before = await stagedAsTheyAre(folder)
  return async () => {
    if (before.size === 0) return
    const after = await stagedAsTheyAre(folder)
    const others = [...before].filter((name) => !after.has(name))
    if (others.length === 0) return
    const reset = ['reset', '--quiet', '--pathspec-from-file=-', '--pathspec-file-nul']
    const input = others.map((name) => `:(top,literal)${name}`).join('\0')
    await runGit(folder, reset, { input })
  }
}

/** Seen from the root of the repository; none without one. */
async function stagedAsTheyAre(folder: string): Promise<ReadonlySet<string>> {
  const look = ['--no-optional-locks', 'status', '--porcelain', '-z', '--no-renames', '--untracked-files=no']
  const [{ stdout }, root] = await Promise.all([runGit(folder, look), runGit(folder, ['rev-parse', '--show-toplevel'])])
  const files = stdout.split('\0').filter((entry) => /^[AMTD] /.test(entry))
  const same = await Promise.all(
    files.map(async (entry) => {
      const name = entry.slice(3)
      // A file that is deleted for the next commit only, git doesn't compare.
      const isThere = entry.startsWith('D') && (await exists(path.join(root.stdout.trimEnd(), name)))
      return isThere ? [] : name
    }),
  )
  return new Set(same.flat())
}

const exists = (file: string): Promise<boolean> =>
  lstat(file).then(
    () => true,
    () => false,
  )
