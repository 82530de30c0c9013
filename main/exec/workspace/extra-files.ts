import { lstat, realpath, rmdir, unlink } from 'node:fs/promises'
import path from 'node:path'
import { CheckpointError, runCheckpointGit } from './checkpoint-git.ts'

/** Deletes the files of a working tree that aren't among the kept ones, but no ignored ones. Gives their number. */
export async function removeExtraFiles(root: string, kept: readonly string[]): Promise<number> {
  const list = ['--no-optional-locks', 'ls-files', '--cached', '--others', '--exclude-standard', '-z']
  const { ok, stderr, stdout } = await runCheckpointGit(root, list)
  if (!ok) throw new CheckpointError(1, stderr.trim() || 'Failed to enumerate the files of the working tree.')
  const realRoot = await realpath(root)
  const keptFiles = new Set(kept)
  const byAnyCase = new Map(kept.map((file) => [file.toLowerCase(), file]))
  let removed = 0
  for (const file of new Set(stdout.split('\0').filter(Boolean))) {
    // With a "/" at its end it is a repository of its own.
    if (file.endsWith('/') || keptFiles.has(file)) continue
    if (await removeFile(realRoot, file, byAnyCase.get(file.toLowerCase()))) removed += 1
  }
  return removed
}

/** Git also lists what only its index knows. In its place there may be nothing by now, a folder, or a link to elsewhere. */
async function removeFile(root: string, name: string, kept: string | undefined): Promise<boolean> {
  const file = path.join(root, name)
  const folder = path.dirname(file)
  const stats = await lstat(file).catch(() => undefined)
  if (!stats || stats.isDirectory() || (await realpath(folder)) !== folder) return false
  // Where case doesn't matter, "A.ts" that is now called "a.ts" is the same file.
  if (kept && (await lstat(path.join(root, kept))).ino === stats.ino) return false
  await unlink(file)
  await removeEmptyFolders(folder, root)
  return true
}

async function removeEmptyFolders(folder: string, root: string): Promise<void> {
  if (folder === root) return
  const isGone = await rmdir(folder).then(
    () => true,
    () => false,
  )
  if (isGone) await removeEmptyFolders(path.dirname(folder), root)
}
