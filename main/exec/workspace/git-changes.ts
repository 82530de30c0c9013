import { rm } from 'node:fs/promises'
import path from 'node:path'
import { runGit } from '../../base/git/git.ts'
import { resolveWorkspacePath } from './workspace-path.ts'

/** What people do to the repository of their working folder. Paths are taken as they are, also with "*" in them. */
export interface GitOutcome {
  readonly ok: boolean
  /** What git printed. */
  readonly output?: string
  readonly error?: string
}

/** What a person does may need another computer: for the files of a partial clone, or for a hook. */
const { GIT_ALLOW_PROTOCOL } = process.env

/** Hooks and large checkouts take their time, and a checkout that is cut off leaves half of the files. */
const patience = 120_000

export interface RepositoryChange {
  readonly env?: Record<string, string>
  /** Unless it's false, the repository's hooks and filters take part. */
  readonly isTrusted?: boolean
  /** Git's `-c` arguments. */
  readonly settings?: readonly string[]
}

export async function changeRepository(
  folder: string,
  [command, ...args]: readonly [string, ...string[]],
  { env, isTrusted = true, settings = [] }: RepositoryChange = {},
): Promise<GitOutcome> {
  const { ok, stdout, stderr } = await runGit(folder, [...settings, command, ...args], {
    isTrusted,
    timeoutMs: patience,
    env: { ...(isTrusted && { GIT_ALLOW_PROTOCOL }), ...env },
  })
  const output = stdout.trim()
  return ok ? { ok, output } : { ok, error: stderr.trim() || output || `git ${command} failed` }
}

const changeFile = (folder: string, command: string, file: string) =>
  changeRepository(folder, [command, '--', file], { env: { GIT_LITERAL_PATHSPECS: '1' } })

export const stageGitFile = (folder: string, file: string) => changeFile(folder, 'add', file)
export const stageAllGitFiles = (folder: string) => changeRepository(folder, ['add', '-A'])
/** Both work before the first commit too. */
export const unstageGitFile = (folder: string, file: string) => changeFile(folder, 'reset', file)
export const unstageAllGitFiles = (folder: string) => changeRepository(folder, ['reset'])
export const initGitRepository = (folder: string) => changeRepository(folder, ['init'])

export async function commitGitChanges(folder: string, message: string): Promise<GitOutcome> {
  const text = message.trim()
  return text ? changeRepository(folder, ['commit', '-m', text]) : refuse('Commit message is required.')
}

export async function switchGitBranch(folder: string, branch: string): Promise<GitOutcome> {
  const name = branch.trim()
  if (!name) return refuse('Branch name is required.')
  if (name.startsWith('-')) return refuse("Invalid branch name: cannot start with '-'.")
  return changeRepository(folder, ['switch', '--', name])
}

/** Takes back what isn't staged. A file that git doesn't know is deleted. */
export async function discardGitFileChange(folder: string, file: string, status = 'modified'): Promise<GitOutcome> {
  if (!file.trim()) return refuse('Empty file path.')
  if (status !== 'untracked') {
    const { stdout } = await runGit(folder, ['--literal-pathspecs', 'ls-files', '--stage', '--', file])
    if (stdout.startsWith(submoduleMode)) return refuse(`${file} is a submodule. Discard its changes there.`)
    return changeFile(folder, 'checkout', file)
  }
  // Of a link only the link itself goes.
  if (!(await resolveWorkspacePath(folder, path.dirname(file)))) return refuse('File outside workspace.')
  try {
    // Git tells exact names: nothing that only looks the same is meant.
    await rm(path.join(folder, file))
    return { ok: true }
  } catch (error) {
    return refuse((error as Error).message)
  }
}

/** By which git's index tells a commit of another repository from a file. */
const submoduleMode = '160000 '

const refuse = (error: string): GitOutcome => ({ ok: false, error })
