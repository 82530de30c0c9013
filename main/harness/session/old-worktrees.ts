import { lstat, readdir, rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { madeAnew } from '../../exec/workspace/made-anew.ts'
import { addNewFiles, plainDiff, repositoriesWithWork, runQuarantineGit } from '../../tavik/core/quarantine.ts'

const dayMs = 24 * 60 * 60 * 1000
const restMs = 7 * dayMs
/** They can hold gigabytes, and programs make them anew. */
const built = ['target', 'build', 'node_modules', 'venv', '.venv']
/** Large copies have hundreds of thousands of files. */
const removalLimitMs = 10 * 60 * 1000
/** What git answers when it hasn't even begun. */
const refused = 128

/** The title of a commit that the program itself makes in a copy: all that isn't committed in the project. */
export const baselineTitle = 'vx-delegate-baseline'

/** Subagents that write side by side leave copies of the project, which would fill the disk. */
export async function packOldWorktrees(root: string, now = Date.now()): Promise<void> {
  for (const session of await namesIn(root)) {
    const folder = path.join(root, session)
    for (const name of await namesIn(folder)) await packWorktree(path.join(folder, name), now)
    await rmdir(folder).catch(() => {}) // it isn't empty
  }
}

const namesIn = (folder: string) => readdir(folder).catch((): string[] => [])

export const patchOf = (copy: string): string => `${copy}.patch`

/**
 * Puts a patch in the place of a copy in which nothing has happened for a week. The copy stays if anything in it would be
 * lost, and if git can't tell: without a repository, or when the project has moved.
 */
export async function packWorktree(copy: string, now = Date.now()): Promise<void> {
  const git = (...args: string[]) => runQuarantineGit(copy, args)
  // Git wrote this file when it made the copy, and never since.
  const mark = await lstat(path.join(copy, '.git')).catch(() => undefined)
  if (!mark?.isFile()) return
  await removeBuilt(copy, now)
  if (now - mark.mtimeMs < restMs) return
  const [status, commits, project] = await Promise.all([
    git('--no-optional-locks', 'status', '--porcelain', '-z', '--no-renames', '--ignored=matching', '-uall'),
    git('log', '--format=%s', 'HEAD', '--not', '--branches', '--remotes', '--tags'),
    git('rev-parse', '--path-format=absolute', '--git-common-dir'),
  ])
  if (!status.ok || !commits.ok || !project.ok) return
  if ((await repositoriesWithWork(copy)).length > 0) return
  if (commits.stdout.split('\n').some((title) => title !== '' && title !== baselineTitle)) return

  const changed: string[] = []
  for (const entry of status.stdout.split('\0').filter(Boolean)) {
    const file = entry.slice(3)
    if (entry.startsWith('!!') && madeAnew.test(file)) continue
    // A folder is a repository of its own.
    if (entry.startsWith('!!') || file.endsWith('/')) return
    if (now - (await lastChange(path.join(copy, file))) < restMs) return
    changed.push(file)
  }
  const patch = changed.length > 0 ? await writePatch(copy) : 'none'
  if (!patch) return
  const remove = ['worktree', 'remove', '--force', copy]
  const { code } = await runQuarantineGit(project.stdout.trim(), remove, { timeoutMs: removalLimitMs })
  // After any other failure the copy may be half gone, and only the patch holds the work.
  if (code === refused && patch !== 'none') await rm(patch)
}

/** What git ignores and nobody has built in for a day. */
async function removeBuilt(copy: string, now: number): Promise<void> {
  const question = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z']
  const { stdout } = await runQuarantineGit(copy, question)
  for (const name of stdout.split('\0').filter((file) => file.endsWith('/') && built.includes(path.basename(file)))) {
    const folder = path.join(copy, name)
    const changes = await Promise.all(
      ['.', ...(await namesIn(folder))].map((each) => lastChange(path.join(folder, each))),
    )
    if (now - Math.max(...changes) <= dayMs) continue
    await rm(folder, { recursive: true, force: true }).catch(() => {}) // some of it may be another account's
  }
}

/** Of a file, or of the folder from which it has gone. */
async function lastChange(file: string): Promise<number> {
  const found = await lstat(file).catch(() => undefined)
  return found ? Math.max(found.mtimeMs, found.ctimeMs) : lastChange(path.dirname(file))
}

/** Nothing when the patch doesn't hold all that has changed. */
async function writePatch(copy: string): Promise<string | undefined> {
  const patch = patchOf(copy)
  if (await lstat(patch).catch(() => undefined)) return
  if (!(await addNewFiles(copy)).ok) return
  const steps = [
    [...plainDiff, '--binary', `--output=${patch}`, 'HEAD'],
    ['apply', '--check', '--reverse', patch],
  ]
  for (const step of steps) {
    if ((await runQuarantineGit(copy, step)).ok) continue
    await rm(patch, { force: true })
    return
  }
  return patch
}
