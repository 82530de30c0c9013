import { stat } from 'node:fs/promises'
import path from 'node:path'
import { runGit } from '../../../base/git/git.ts'
import { readFoundFile } from '../../../exec/workspace/found-file.ts'

/** The repository around a folder, read from its files: starting git takes longer than most answers may. */
export interface GitRepository {
  readonly topLevel: string
  /** `HEAD` while no branch is checked out. */
  readonly branch: string
}

const mostFoldersUp = 16

export async function findGitRepository(folder: string): Promise<GitRepository | null> {
  let topLevel = path.resolve(folder)
  for (let level = 0; level < mostFoldersUp; level++) {
    const branch = await readBranch(topLevel).catch(() => null)
    if (branch) return { topLevel, branch }
    const parent = path.dirname(topLevel)
    if (parent === topLevel) return null
    topLevel = parent
  }
  return null
}

async function readBranch(topLevel: string): Promise<string | null> {
  const entry = path.join(topLevel, '.git')
  let gitFolder = entry
  if ((await stat(entry)).isFile()) {
    // A further worktree, or a submodule.
    const elsewhere = /^gitdir:\s*(.+)$/i.exec(await readLine(entry))?.[1]
    if (!elsewhere) return null
    gitFolder = path.resolve(topLevel, elsewhere)
  }
  const head = await readLine(path.join(gitFolder, 'HEAD'))
  const branch = head && (/^ref:\s*refs\/heads\/(.+)$/.exec(head)?.[1]?.trim() || 'HEAD')
  if (branch !== inTables) return branch
  const { ok, stdout } = await runGit(topLevel, ['symbolic-ref', '--short', 'HEAD'])
  return ok ? stdout.trim() : 'HEAD'
}

/** Stands in the file where git keeps its branches in tables, which only git reads. */
const inTables = '.invalid'

/** It may lie anywhere. */
const readLine = async (file: string) => (await readFoundFile(file, { inside: undefined }))?.toString().trim() ?? ''

export interface GitState {
  /** Undefined when git didn't say it in time. */
  readonly commit?: { readonly hash: string; readonly subject: string; readonly age: string }
  readonly hasCommits: boolean
  /** Undefined when git didn't say it in time. */
  readonly changes?: readonly string[]
}

const mostOutput = 256 * 1024
/** To tell what git has said. */
const restMs = 20

/** The last commit, and the changed files as git lists them. */
export async function readGitState(folder: string, budgetMs: number): Promise<GitState> {
  const timeoutMs = Math.max(25, budgetMs - restMs)
  const ask = async (...args: string[]) => {
    const options = { timeoutMs, maxOutputBytes: mostOutput, env: { GIT_OPTIONAL_LOCKS: '0' } }
    // Before git's own time begins, it may have to wait for others.
    const { promise: late, resolve } = Promise.withResolvers<null>()
    const timer = setTimeout(resolve, timeoutMs, null)
    const result = await Promise.race([runGit(folder, ['--no-optional-locks', ...args], options), late])
    clearTimeout(timer)
    return result
  }
  const [log, status] = await Promise.all([
    ask('log', '-1', '--format=%h%x1f%s%x1f%cr'),
    ask('status', '--porcelain=v1'),
  ])
  const [hash = '', subject = '', age = ''] = log?.ok ? log.stdout.trim().split('\x1f') : []
  const refused = 128 // git's way to say that there is no commit, if all else is well
  return {
    ...(hash && { commit: { hash, subject, age } }),
    hasCommits: !(log?.code === refused && status?.ok),
    ...(status?.ok && {
      changes: status.stdout
        .split('\n')
        .map((line) => line.trimEnd())
        .filter(Boolean),
    }),
  }
}
