import { copyFile, mkdir, readdir } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { type EngineToolError, engineNames } from '#platform/engine/index.ts'
import { runGit } from '../../base/git/git.ts'
import { withoutHooks } from '../../base/git/harmless-git.ts'
import type { HarnessPluginContext } from '../context.ts'

/** A working folder of a subagent's own, so that several can write at once. */
export interface Worktree {
  readonly parentCwd: string
  readonly worktreeCwd: string
}

const gitLimitMs = 10_000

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
  const worktreeCwd = yield* Effect.promise(async () => {
    const folder = place ? await makeFolder(place) : await makeNumberedFolder(harness.folders.worktreesOf(sessionId))
    if (folder.isNew) await fill(folder.path, parentCwd)
    return folder.path
  })
  return { parentCwd, worktreeCwd }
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

/** A number that is taken holds somebody's work, perhaps from an earlier run of the program. */
async function makeNumberedFolder(parent: string): Promise<MadeFolder> {
  for (let number = 1; ; number++) {
    const made = await makeFolder(path.join(parent, `worker-${number}`))
    if (made.isNew) return made
  }
}

async function fill(folder: string, from: string): Promise<void> {
  const entries = await readdir(from)
  if (entries.includes('.git')) {
    const add = [...withoutHooks, 'worktree', 'add', '--detach', folder, 'HEAD']
    if ((await runGit(from, add, { timeoutMs: gitLimitMs })).ok) return
  }
  await copyTree(from, folder, folder)
}

const isCopied = (name: string) =>
  name !== '.git' && name !== 'node_modules' && !name.startsWith(engineNames.projectFolder)

/** Regular files only. The copy may lie inside the original. */
async function copyTree(from: string, to: string, copy: string): Promise<void> {
  await mkdir(to, { recursive: true })
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const source = path.join(from, entry.name)
    const target = path.join(to, entry.name)
    if (!isCopied(entry.name) || source === copy) continue
    if (entry.isDirectory()) await copyTree(source, target, copy)
    else if (entry.isFile()) await copyFile(source, target)
  }
}
