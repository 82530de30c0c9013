import { randomBytes } from 'node:crypto'
import { access, constants, lstat, mkdir, readdir, realpath, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { copyFileInUse } from '#platform/engine/index.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { GitOptions, GitResult } from '../../base/git/git.ts'
import { madeAnew } from '../../exec/workspace/made-anew.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import { linkInstalledPackages } from '../../harness/session/installed-packages.ts'
import { baselineTitle, packWorktree } from '../../harness/session/old-worktrees.ts'
import { copyFiles } from '../../harness/session/worktrees.ts'
import { addNewFiles, countTextLines, plainDiff, repositoriesWithWork, runQuarantineGit } from '../core/quarantine.ts'

/** A copy of a checkout as it stands, with all that isn't committed, in which another agent may change what it likes. */
export interface QuarantinedWorktree {
  /** The top folders of the original and of the copy. */
  readonly checkout: string
  readonly root: string
  /** The place in it of the folder that was copied, which may lie deeper. */
  readonly folder: string
  /** What has changed since the copy was made. Fails when git can't tell all of it. */
  exportDelta(): Promise<DeltaPatch>
  /** The repositories within it whose work is in no patch. To be asked after `exportDelta`. */
  repositoriesWithWork(): Promise<readonly string[]>
  /** Whether something would be lost with it, also results that git ignores. */
  holdsWork(): Promise<boolean>
  remove(): Promise<void>
}

export interface DeltaPatch {
  /** For `git apply`. */
  readonly patch: Uint8Array
  /** The same for people and checks: only what has changed, nothing around it. */
  readonly diff: string
  /** Lines of a file before the change. */
  readonly lineCountOf: (file: string) => Promise<number>
}

const tooLarge =
  'This folder is too large to be copied for another agent, which could only work in the project itself: with the mode "in_place".'

const createLimitMs = 25_000
const mostUntracked = 250
const largestUntracked = 8 * 1024 * 1024
/** Begins the names of what we put beside and into checkouts ourselves. */
const ownPrefix = '.vx-'
const copyPrefix = `${ownPrefix}tavik-wt-`

const commit = [
  ...['-c', 'user.name=Vantrel Delegate Baseline', '-c', 'user.email=baseline@vantrel.invalid'],
  ...['commit', '--allow-empty', '-qm', baselineTitle],
]

/**
 * Beside the checkout, or in `otherPlace` when nothing can be written there. Fails, and leaves nothing, when the copy wouldn't
 * be whole.
 */
export async function createQuarantinedWorktree(
  folder: string,
  label: string,
  otherPlace: string,
): Promise<QuarantinedWorktree> {
  const start = await realpath(folder)
  const repository = await repositoryOf(start)
  const checkout = repository ?? start
  const name = path.basename(checkout).replace(/[^\w.-]/g, '-')
  const stamp = `${Date.now()}-${randomBytes(3).toString('hex')}`
  const beside = path.dirname(checkout)
  const place = await access(beside, constants.W_OK).then(
    () => beside,
    () => otherPlace,
  )
  await mkdir(place, { recursive: true })
  await packOldCopies(place)
  const root = path.join(place, `${copyPrefix}${name}-${label}-${stamp}`)
  const remove = async () => {
    if (repository) await runQuarantineGit(repository, ['worktree', 'remove', '--force', root])
    await rm(root, { recursive: true, force: true }).catch((error) => logNonFatalError('tavik', error, 'remove-copy'))
  }
  try {
    await (repository ? copyCheckout(repository, root) : copyFolder(start, root))
    await git(root, ['add', '-A'])
    await git(root, commit)
    const baseline = (await git(root, ['rev-parse', 'HEAD'])).stdout.trim()
    return {
      checkout,
      root,
      folder: path.join(root, path.relative(checkout, start)),
      exportDelta: () => exportDelta(root, baseline),
      repositoriesWithWork: () => repositoriesWithWork(root),
      holdsWork: () => holdsWork(root, baseline),
      remove,
    }
  } catch (error) {
    await remove()
    throw error
  }
}

/**
 * The top folder of the checkout, if it has a commit. Who keeps the settings of a whole home folder in git has no repository
 * for each project in it.
 */
async function repositoryOf(folder: string): Promise<string | undefined> {
  const found = await runQuarantineGit(folder, ['rev-parse', '--show-toplevel', '--verify', 'HEAD'])
  if (!found.ok) return
  const top = await realpath(found.stdout.split('\n')[0]!)
  return top !== folder && isInside(top, await realpath(homedir())) ? undefined : top
}

async function copyCheckout(checkout: string, root: string): Promise<void> {
  await git(checkout, ['worktree', 'add', '--detach', root, 'HEAD'], { timeoutMs: createLimitMs })
  const uncommitted = await git(checkout, [...plainDiff, '--binary', 'HEAD'])
  if (uncommitted.stdoutBytes.length > 0) {
    await git(root, ['apply', '--whitespace=nowarn'], { input: uncommitted.stdoutBytes })
  }
  await copyUntracked(checkout, root)
  await linkInstalledPackages(checkout, root)
}

/** The copy gets a repository of its own, which tells what has changed. */
async function copyFolder(folder: string, root: string): Promise<void> {
  await mkdir(root)
  if (!(await copyFiles(folder, root))) throw new Error(tooLarge)
  await git(root, ['init', '--quiet'])
}

/** Those of agents that died, and of work that didn't land. */
async function packOldCopies(folder: string): Promise<void> {
  const copies = (await readdir(folder)).filter((name) => name.startsWith(copyPrefix))
  for (const copy of copies) await packWorktree(path.join(folder, copy))
}

async function holdsWork(root: string, baseline: string): Promise<boolean> {
  const [head, status, within] = await Promise.all([
    runQuarantineGit(root, ['rev-parse', 'HEAD']),
    runQuarantineGit(root, ['status', '--porcelain', '-z', '--ignored']),
    repositoriesWithWork(root),
  ])
  const isMadeAnew = (entry: string) => entry.startsWith('!! ') && madeAnew.test(entry.slice(3))
  const entries = status.stdout.split('\0').filter(Boolean)
  return !status.ok || head.stdout.trim() !== baseline || !entries.every(isMadeAnew) || within.length > 0
}

async function exportDelta(root: string, baseline: string): Promise<DeltaPatch> {
  succeeded(await addNewFiles(root)) // else they are in no diff
  const [patch, diff] = await Promise.all([
    git(root, [...plainDiff, '--binary', baseline]),
    git(root, [...plainDiff, '-U0', baseline]),
  ])
  return {
    patch: patch.stdoutBytes,
    diff: diff.stdout,
    async lineCountOf(file) {
      const { ok, stdout } = await runQuarantineGit(root, ['show', `${baseline}:${file}`])
      return ok ? countTextLines(stdout) : 0
    },
  }
}

/** Files that git doesn't know yet, but for those that are large or lead elsewhere. */
async function copyUntracked(checkout: string, root: string): Promise<void> {
  const { stdout } = await git(checkout, ['ls-files', '--others', '--exclude-standard', '-z'])
  const files = stdout.split('\0').filter((file) => file && !file.startsWith(ownPrefix))
  for (const file of files.slice(0, mostUntracked)) {
    const source = path.join(checkout, file)
    try {
      const stats = await lstat(source)
      if (!stats.isFile() || stats.size > largestUntracked) continue
      await mkdir(path.dirname(path.join(root, file)), { recursive: true })
      await copyFileInUse(source, path.join(root, file))
    } catch (error) {
      logNonFatalError('tavik', error, 'copy-untracked')
    }
  }
}

const git = async (folder: string, args: readonly string[], options?: GitOptions) =>
  succeeded(await runQuarantineGit(folder, args, options))

function succeeded(result: GitResult): GitResult {
  if (result.ok) return result
  const reason = result.stderr.trim() || 'git gave no reason'
  throw new Error(`The project can't be copied for another agent, or its work can't be read: ${reason}`)
}
