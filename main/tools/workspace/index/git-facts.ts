import { realpathSync, statSync } from 'node:fs'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { runGitSync } from '../../../base/git/run-git-sync.ts'
import { readFoundFileSync } from '../../../exec/workspace/found-file.ts'

const mebibyte = 1024 * 1024

export interface GitLayout {
  /** Shared by all worktrees of a repository. */
  readonly commonDir: string
  /** Of the file in which git keeps what it tracks; undefined when there is none. */
  readonly stamp?: { readonly mtimeNs: string; readonly size: number }
}

/** Only of a folder that is the top of a repository or worktree. */
export function detectGitLayout(root: string): GitLayout | undefined {
  const place = path.join(root, '.git')
  try {
    const gitDir = statSync(place).isDirectory() ? realpathSync(place) : readPointer(place, root, /^gitdir:(.*)$/s)
    if (!gitDir) return
    const commonDir = readPointer(path.join(gitDir, 'commondir'), gitDir) ?? gitDir
    return { commonDir, stamp: stampOf(path.join(gitDir, 'index')) }
  } catch {
    return
  }
}

/** The folder that a file names. Both may lie anywhere. */
function readPointer(file: string, base: string, form = /^(.*)$/s): string | undefined {
  const text = readFoundFileSync(file, { inside: undefined })?.toString().trim()
  const named = text && form.exec(text)?.[1]?.trim()
  return named ? realpathSync(path.resolve(base, named)) : undefined
}

function stampOf(file: string): GitLayout['stamp'] {
  try {
    const { mtimeNs, size } = statSync(file, { bigint: true })
    return { mtimeNs: String(mtimeNs), size: Number(size) }
  } catch (error) {
    logNonFatalError('workspaceIndex', error)
    return undefined
  }
}

/** Ids of the tracked files' contents by path, without links and submodules; undefined when git doesn't say. */
export function gitLsFilesStaged(root: string): ReadonlyMap<string, string> | undefined {
  const output = runGitSync(root, ['ls-files', '-s', '-z'], 64 * mebibyte)
  if (output === undefined) return
  const tracked = new Map<string, string>()
  for (const record of output.split('\0')) {
    const [, mode = '', id = '', file = ''] = /^(\d+) ([0-9a-f]+) \d\t(.+)$/s.exec(record) ?? []
    if (file && mode !== '120000' && mode !== '160000') tracked.set(file, id)
  }
  return tracked
}

/** Tracked files that aren't as git has them, also deleted ones. */
export function gitDiffFilesNameStatus(root: string): ReadonlySet<string> | undefined {
  const output = runGitSync(root, ['diff-files', '--ignore-submodules', '--name-status', '-z'], 16 * mebibyte)
  // Status and path take turns.
  return output === undefined ? undefined : new Set(output.split('\0').filter((_, index) => index % 2 === 1))
}
