import type { Dirent } from 'node:fs'
import { access, constants, lstat, mkdir, readdir, realpath, rm, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { Effect } from 'effect'
import { copyFileInUse, EngineToolError, engineNames } from '#platform/engine/index.ts'
import { runGit } from '../../base/git/git.ts'
import { withoutHooks } from '../../base/git/harmless-git.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import type { HarnessPluginContext } from '../context.ts'
import { isHarmlessRepository } from '../permission/harmless-repository.ts'
import { linkInstalledPackages } from './installed-packages.ts'
import { patchOf } from './old-worktrees.ts'

/** A working folder of a subagent's own, so that several can write at once. */
export interface Worktree {
  readonly parentCwd: string
  readonly worktreeCwd: string
}

/** Large projects take minutes. */
const gitLimitMs = 5 * 60 * 1000
/** Of a copy without git. */
const most = { entries: 20_000, bytes: 500 * 1024 * 1024 }
const tooLarge =
  'This folder is too large to be copied. Go on without `worktree`, and let only one subagent write at a time.'

/**
 * Makes a copy of the session's folder for a subagent: a worktree of the last commit, or all files where git can't. A
 * wish that names a folder is asked for as any other folder to write in, and one that exists is used as it is.
 */
export const prepareIsolatedWorkerWorktree = Effect.fnUntraced(function* (
  harness: HarnessPluginContext,
  sessionId: string,
  wish: unknown,
): Effect.fn.Return<Worktree, EngineToolError> {
  const parentCwd = path.resolve(harness.sessionCwd(sessionId))
  const named = typeof wish === 'string' ? wish.trim() : ''
  const chosen = named === '' || named === 'true' ? undefined : named
  const session = { sessionID: sessionId, location: { directory: parentCwd } }
  const place = chosen && (yield* harness.engine.permission.openPath(session, 'write', chosen))
  const folder = yield* Effect.promise(() =>
    place ? makeFolder(place) : makeNumberedFolder(harness.folders.worktreesOf(sessionId)),
  )
  if (folder.isNew && !(yield* Effect.promise(() => fill(harness, folder.path, parentCwd)))) {
    yield* Effect.promise(() => rm(folder.path, { recursive: true }))
    return yield* Effect.fail(new EngineToolError({ message: tooLarge }))
  }
  return { parentCwd, worktreeCwd: folder.path }
})

interface MadeFolder {
  readonly path: string
  readonly isNew: boolean
}

/** Of several that make the same folder at once, it is new to one only. */
async function makeFolder(folder: string): Promise<MadeFolder> {
  await mkdir(path.dirname(folder), { recursive: true })
  try {
    await mkdir(folder)
    return { path: folder, isNew: true }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    return { path: folder, isNew: false }
  }
}

/** A number that is taken holds somebody's work, perhaps from an earlier run of the program, and packed since. */
async function makeNumberedFolder(parent: string): Promise<MadeFolder> {
  for (let number = 1; ; number++) {
    const folder = path.join(parent, `worker-${number}`)
    if (await lstat(patchOf(folder)).catch(() => undefined)) continue
    const made = await makeFolder(folder)
    if (made.isNew) return made
  }
}

async function fill({ cfg, host }: HarnessPluginContext, folder: string, from: string): Promise<boolean> {
  const hasGit = (await readdir(from)).includes('.git')
  // To write files out, git runs programs that the project names: its filters. Nobody was asked about them.
  const isStrict = host.asksBeforeActions() || cfg.hostShellSandbox
  if (hasGit && (!isStrict || (await isHarmlessRepository(from)))) {
    // Git may still know one there that somebody has deleted.
    const add = [...withoutHooks, 'worktree', 'add', '--force', '--detach', folder, 'HEAD']
    if ((await runGit(from, add, { isTrusted: true, timeoutMs: gitLimitMs })).ok) {
      await linkInstalledPackages(from, folder)
      return true
    }
  }
  return copyFiles(from, folder)
}

/** False when there is too much to copy. */
export async function copyFiles(from: string, folder: string): Promise<boolean> {
  const entries = await entriesToCopy(from, folder)
  for (const entry of entries ?? []) {
    const source = path.join(entry.parentPath, entry.name)
    const target = path.join(folder, path.relative(from, source))
    // Some may be there already if git has come to no end.
    await (entry.isDirectory() ? mkdir(target, { recursive: true }) : copyFileInUse(source, target))
  }
  return entries !== undefined
}

const isCopied = (name: string) =>
  !/^(?:\.git|node_modules|\.?venv|__pycache__)$/.test(name) && !name.startsWith(engineNames.projectFolder)

/** Databases and disks have folders that are closed even to their owner. */
const isOpen = (place: string, isFolder: boolean) =>
  access(place, isFolder ? constants.R_OK | constants.X_OK : constants.R_OK).then(
    () => true,
    () => false,
  )

/**
 * Folders and regular files only, as far as one may read them. The copy may lie inside the original. Nothing when they are
 * too many or too large.
 */
async function entriesToCopy(from: string, copy: string): Promise<readonly Dirent[] | undefined> {
  if (isInside(await realpath(from), await realpath(homedir()))) return
  const found: Dirent[] = []
  const folders = [from]
  let bytes = 0
  // A list that grows while it is walked through.
  for (const folder of folders) {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const place = path.join(folder, entry.name)
      if (!isCopied(entry.name) || place === copy || !(await isOpen(place, entry.isDirectory()))) continue
      if (entry.isDirectory()) folders.push(place)
      else if (entry.isFile()) bytes += (await stat(place)).size
      else continue
      found.push(entry)
      if (found.length > most.entries || bytes > most.bytes) return
    }
  }
  return found
}
