import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { messageOf } from '#shared/text/message-of.ts'
import { hearFrom, isSilent } from '../files/resolve-directory.ts'
import { addWorkingTree } from './add-working-tree.ts'
import type { GitCommand, GitEnd } from './git-process.ts'
import { startGit } from './git-starter.ts'
import {
  harmlessEnv,
  harmlessGit,
  needsRealSettings,
  newWorkingTree,
  trustingEnv,
  trustingGit,
} from './harmless-git.ts'
import { copySettings, heldCopy, noRepository, type SettingsCopy, settingsQuestions } from './settings-copy.ts'

const defaultTimeout = 8000
const defaultOutputLimit = 8 * 1024 * 1024
/** Git's exit code when it hasn't even begun. */
const refused = 128

/** The same for large files: they stay the short pointers that the repository holds, and nothing is downloaded. */
export const withoutLargeFiles = [
  ...['-c', 'filter.lfs.process=', '-c', 'filter.lfs.smudge=', '-c', 'filter.lfs.clean='],
  ...['-c', 'filter.lfs.required=false'], // else git fails for want of the filter
]

export interface GitOptions {
  /** The project's hooks and filters take part, as in `git add` by hand. Without it, nothing runs that the project names. */
  isTrusted?: boolean
  /** After this time git is asked to end, so that it can still remove its lock files. */
  timeoutMs?: number
  /** With more output than this git fails. */
  maxOutputBytes?: number
  /** Added to the process's environment. */
  env?: NodeJS.ProcessEnv
  /** What git reads from its standard input. */
  input?: string | Uint8Array
}

export interface GitResult {
  /** Git ended by itself, without an error. */
  ok: boolean
  /** 1 when git was killed or couldn't be started. */
  code: number
  stdout: string
  /** The same output as it came, for patches and other content of files. */
  stdoutBytes: Uint8Array
  /** What git said; when it said nothing at all, why it failed. */
  stderr: string
}

/** Runs git in a folder. It never asks for passwords and never fails: the result tells. */
export async function runGit(
  folder: string,
  args: readonly string[],
  { isTrusted, timeoutMs = defaultTimeout, maxOutputBytes = defaultOutputLimit, env, input }: GitOptions = {},
): Promise<GitResult> {
  const options = {
    cwd: folder,
    env: { ...(isTrusted ? trustingEnv : harmlessEnv), ...env },
    timeout: timeoutMs,
    maxBuffer: maxOutputBytes,
  }
  const { output, errors, failure } = isTrusted
    ? await askGit({ args: trustingGit(args), input, options })
    : await askSafely({ args, input, options })
  const stdout = Buffer.from(output.buffer, output.byteOffset, output.length).toString()
  return {
    ok: !failure,
    code: failure ? exitCode(failure) : 0,
    stdout,
    stdoutBytes: output,
    stderr: errors || (failure && !stdout ? reasonOf(failure) : ''),
  }
}

/** Nothing runs that the repository names. */
async function askSafely({ args, input, options }: GitCommand): Promise<GitEnd> {
  const ask = (env?: NodeJS.ProcessEnv) =>
    askGit({ args: harmlessGit(args), input, options: { ...options, env: { ...env, ...options.env } } })
  if (needsRealSettings(args)) return ask()
  try {
    const repository = await findRepository(options)
    if ('output' in repository) return await askOutside(repository, ask)
    const tree = newWorkingTree(args)
    const run = () => ask(repository.env)
    return await (tree ? addWorkingTree(path.resolve(options.cwd, tree), repository, run) : run())
  } catch (error) {
    return notAsked(messageOf(error))
  }
}

/** Some commands need no repository. To all others git says why it has found none. */
async function askOutside(search: GitEnd, ask: (env: NodeJS.ProcessEnv) => Promise<GitEnd>): Promise<GitEnd> {
  if (search.failure?.code !== refused) return search
  const end = await ask({ GIT_DIR: noRepository() })
  return end.failure && end.errors.includes(noRepository()) ? search : end
}

async function askGit(command: GitCommand): Promise<GitEnd> {
  const { cwd } = command.options
  // Git would wait there, and nobody could end it.
  await hearFrom(cwd)
  if (isSilent(cwd)) return notAsked("The folder's drive doesn't answer.")
  return startGit(command).catch((error) => notAsked(messageOf(error)))
}

const notAsked = (message: string): GitEnd => ({ output: new Uint8Array(), errors: '', failure: { message } })

/** By folder. Looks that begin at the same moment share one search. */
const openSearches = new Map<string, Promise<SettingsCopy | GitEnd>>()

/** How git sees the repository of a folder, or why it doesn't. */
async function findRepository({ cwd, env, timeout }: GitCommand['options']): Promise<SettingsCopy | GitEnd> {
  await hearFrom(cwd)
  const known = isSilent(cwd) ? undefined : heldCopy(cwd)
  if (known) return known
  const search = openSearches.get(cwd) ?? searchRepository(cwd, env)
  openSearches.set(cwd, search)
  setImmediate(() => openSearches.delete(cwd))
  // Others may have more time for the same search.
  return Promise.race([search, setTimeout(timeout, notAsked('Git takes too long.'), { ref: false })])
}

async function searchRepository(cwd: string, env: NodeJS.ProcessEnv): Promise<SettingsCopy | GitEnd> {
  const since = Date.now()
  const options = { cwd, env, timeout: defaultTimeout, maxBuffer: defaultOutputLimit }
  const ask = (args: readonly string[]) => askGit({ args, input: undefined, options })
  const [places, settings] = await Promise.all([ask(settingsQuestions.places), ask(settingsQuestions.settings)])
  const failed = [places, settings].find(({ failure }) => failure)
  return failed ?? copySettings(cwd, { since, places: places.output, settings: settings.output })
}

/** The system says the same of a missing program and of a missing folder. */
const reasonOf = ({ code, message }: NonNullable<GitEnd['failure']>) =>
  code === 'ENOENT' ? "Git isn't installed, or the folder is gone." : message

const exitCode = ({ code }: NonNullable<GitEnd['failure']>) => (typeof code === 'number' ? code : 1)

/** Files that differ from the last commit and still exist, seen from the folder. None when git fails or takes long. */
export async function listGitDirtyPaths(folder: string, limit: number): Promise<string[]> {
  if (!folder) return []
  const limits = { timeoutMs: 1200, maxOutputBytes: 64 * 1024 }
  const [status, prefix] = await Promise.all([
    runGit(folder, ['--no-optional-locks', 'status', '--porcelain', '-z'], limits),
    runGit(folder, ['rev-parse', '--show-prefix'], limits),
  ])
  if (!status.ok || !prefix.ok) return []
  const fromRoot = parseDirtyPaths(status.stdout).slice(0, limit)
  return fromRoot.map((file) => path.posix.relative(prefix.stdout.trimEnd(), file))
}

/** Reads `git status --porcelain -z`: two letters, a blank and the path from the repository's root; folders end in "/". */
function parseDirtyPaths(status: string): string[] {
  const paths: string[] = []
  const entries = status.split('\0')
  for (let index = 0; index < entries.length; index++) {
    const entry = entries[index]!
    const letters = entry.slice(0, 2)
    const file = entry.slice(3)
    // After a renamed or copied file comes the name that it had.
    if (/[RC]/.test(letters)) index++
    if (file && !/[D!]/.test(letters) && !file.endsWith('/')) paths.push(file)
  }
  return paths
}
