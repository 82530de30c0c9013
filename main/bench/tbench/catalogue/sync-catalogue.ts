/*
 * Brings the public catalogue onto this computer and returns the tasks found afterwards. An
 * existing checkout is updated in place; when there is none, or the update fails, a fresh clone is
 * made beside it and swapped in. Git's failures become an `error` next to whatever tasks remain,
 * so callers must look at both. Both ways share one `Checkout`, which carries the source and the
 * means to run git.
 */
import { randomBytes } from 'node:crypto'
import { mkdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { exists } from '../exists.ts'
import type { TBenchCatalogOptions, TBenchProgress, TBenchTask } from '../records.ts'
import { findTool, runTBenchProcess, type TBenchProcessResult } from '../run-tool.ts'
import { catalogueFolder, listTBenchTasks } from './list-tasks.ts'

export interface TBenchCatalogSyncResult {
  readonly tasks: readonly TBenchTask[]
  /** Why the catalogue isn't what it should be. There may still be tasks of an earlier time. */
  readonly error?: string
}

export interface TBenchCatalogSyncOptions extends TBenchCatalogOptions {
  /** Without this only an empty catalogue is fetched. */
  readonly update?: boolean
  readonly progress: TBenchProgress
  readonly signal?: AbortSignal
}

const publicRepository = 'https://github.com/laude-institute/terminal-bench.git'

/** Fetches the public tasks or brings them up to date. A download that fails leaves those that are there. */
export async function syncTBenchCatalog(options: TBenchCatalogSyncOptions): Promise<TBenchCatalogSyncResult> {
  const { env = process.env, progress, update = false } = options
  const known = await listTBenchTasks(options)
  // Tasks from any root count, so a person's own tasks are enough to skip the automatic download.
  if (!update && known.length > 0) return { tasks: known }
  if (!update && env.TBENCH_NO_AUTO_SYNC === '1') {
    return { tasks: [], error: 'TBENCH_NO_AUTO_SYNC=1 disabled automatic Terminal-Bench catalog sync.' }
  }
  const git = await findTool('git', env)
  if (!git) return { tasks: known, error: noGit }

  const folder = catalogueFolder(options)
  const source = {
    repository: env.TBENCH_REPO_URL?.trim() || publicRepository,
    branch: env.TBENCH_REPO_REF?.trim() || 'main',
  }
  const checkout: Checkout = {
    folder,
    ...source,
    run(args, timeoutMs, onLine) {
      const { signal } = options
      // Git would otherwise wait for a name and password at the terminal; with this setting it
      // fails instead.
      return runTBenchProcess(git, args, { env: { ...env, GIT_TERMINAL_PROMPT: '0' }, onLine, signal, timeoutMs })
    },
  }
  // A failed update isn't the end: control falls through to the clone, which doesn't depend on the
  // state of the old checkout.
  if (update && (await exists(path.join(folder, '.git'))) && (await updateInPlace(checkout, progress))) {
    return { tasks: await listTBenchTasks(options) }
  }
  const error = await replaceByClone(checkout, progress)
  // A cancelled sync rejects here, so it isn't reported as an ordinary download error.
  options.signal?.throwIfAborted()
  const tasks = await listTBenchTasks(options)
  const isEmpty = tasks.length === 0 ? `${source.repository} holds no Terminal-Bench tasks.` : undefined
  return { tasks, error: error ?? isEmpty }
}

const noGit = 'git CLI not found on PATH; cannot sync Terminal-Bench catalog into ~/.vantrel/tbench.'

interface Checkout {
  readonly folder: string
  readonly repository: string
  readonly branch: string
  readonly run: (
    args: readonly string[],
    timeoutMs: number,
    onLine?: (line: string) => void,
  ) => Promise<TBenchProcessResult>
}

async function updateInPlace({ branch, folder, run }: Checkout, progress: TBenchProgress): Promise<boolean> {
  progress.status('Updating Terminal-Bench catalog…', folder)
  const finish = progress.step(`[tbench sync] Update Terminal-Bench catalog (${branch})`)
  const fetched = await run(['-C', folder, 'fetch', '--depth', '1', 'origin', branch], 120_000)
  // Reset, not merge, because a fetch of depth 1 may share no history with what is there. It
  // discards local changes to tracked files. After a failed fetch it is skipped, and the failure
  // itself is reported.
  const end = fetched.exitCode === 0 ? await run(['-C', folder, 'reset', '--hard', 'FETCH_HEAD'], 30_000) : fetched
  finish(end)
  return end.exitCode === 0
}

/** Gives what went wrong. The new catalogue takes the old one's place only when it is complete. */
async function replaceByClone(checkout: Checkout, progress: TBenchProgress): Promise<string | undefined> {
  const { branch, folder, repository, run } = checkout
  // Staging lies in the same parent as the catalogue, so that it can be renamed into place without
  // crossing file systems. The time and random part keep two runs apart.
  const staging = `${folder}.tmp-${Date.now()}-${randomBytes(3).toString('hex')}`
  const phase = 'Downloading Terminal-Bench tasks…'
  progress.status(phase, `${repository} -> ~/.vantrel/tbench/terminal-bench`)
  const finish = progress.step('[tbench sync] Download Terminal-Bench 4.1 + 2.0 catalog into ~/.vantrel/tbench')
  try {
    await mkdir(path.dirname(folder), { recursive: true })
    // After `--` git takes the repository's address as a plain argument, even if it begins with a
    // dash.
    const args = ['--depth', '1', '--branch', branch, '--single-branch', '--progress', '--', repository, staging]
    const onLine = (line: string) => progress.status(phase, line.slice(0, 100))
    const cloned = await run(['clone', ...args], 180_000, onLine)
    if (cloned.exitCode !== 0) {
      finish(cloned)
      // The tail is kept because git prints the reason for a failure last.
      return `Failed to clone ${repository} (exit ${cloned.exitCode}): ${cloned.output.slice(-600)}`
    }
    await activate(staging, folder)
    finish({ exitCode: 0, output: `Synced Terminal-Bench tasks into ${folder}` })
  } catch (error) {
    finish({ exitCode: 1, output: messageOf(error) })
    return messageOf(error)
  } finally {
    // After a successful swap nothing is left under this name, and `force` makes that no error.
    await remove(staging)
  }
}

async function activate(staging: string, folder: string): Promise<void> {
  if (!(await exists(folder))) return rename(staging, folder)
  // A rename can't replace a folder that has contents, so the old catalogue steps aside first. It
  // is deleted only after the new one is in place.
  const backup = `${folder}.bak-${Date.now()}`
  await rename(folder, backup)
  try {
    await rename(staging, folder)
  } catch (error) {
    // Puts the old catalogue back, so a failed swap leaves the earlier tasks usable.
    await rename(backup, folder)
    throw new Error(`Failed to activate staged catalog at ${folder}`, { cause: error })
  }
  await remove(backup)
}

const remove = (folder: string) =>
  rm(folder, { recursive: true, force: true }).catch((error) => logNonFatalError('tbench', error, 'remove-download'))
