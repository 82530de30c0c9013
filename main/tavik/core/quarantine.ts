import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { endGroup } from '#platform/engine/shell/processes.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { type GitOptions, type GitResult, runGit, withoutLargeFiles } from '../../base/git/git.ts'
import { posixShell } from '../../tools/host/posix-shell.ts'

/** Programs take this for a remote terminal, and open no windows to ask for anything. */
const unattended = { SSH_CONNECTION: '1', GIT_TERMINAL_PROMPT: '0' }
const gitLimitMs = 20_000
const verifyLimitMs = 120_000
const keptOutput = 16_384
/** Names of files may take so many bytes. */
export const longestList = 64 * 1024 * 1024

/** Git in a copy in which another agent works: nothing that the repository names runs, and nobody is asked anything. */
export const runQuarantineGit = (
  folder: string,
  args: readonly string[],
  options: GitOptions = {},
): Promise<GitResult> =>
  runGit(folder, [...withoutLargeFiles, ...args], {
    timeoutMs: gitLimitMs,
    ...options,
    env: { ...unattended, ...options.env },
  })

/**
 * Lets patches of a copy show its new files. Each is added by its name: `git add .` would also look into submodules, and run
 * what their settings name, which another agent may have written. New repositories are left out.
 */
export async function addNewFiles(folder: string): Promise<GitResult> {
  const list = ['ls-files', '--others', '--exclude-standard', '-z']
  const found = await runQuarantineGit(folder, list, { maxOutputBytes: longestList })
  const names = Buffer.from(found.stdoutBytes).toString('latin1').split('\0') // they may be in any encoding
  const files = names.filter((name) => !name.endsWith('/')).join('\0')
  if (!found.ok || files === '') return found
  const add = ['--literal-pathspecs', 'add', '--intent-to-add', '--pathspec-from-file=-', '--pathspec-file-nul']
  return runQuarantineGit(folder, add, { input: Buffer.from(files, 'latin1') })
}

/** The submodules of a copy that hold work, and new repositories in it: their changes are in no patch of the copy. */
export async function repositoriesWithWork(folder: string): Promise<readonly string[]> {
  const list = ['ls-files', '--stage', '--others', '--exclude-standard', '-z']
  const { stdout } = await runQuarantineGit(folder, list, { maxOutputBytes: longestList })
  const entries = stdout.matchAll(/(?<=^|\0)(?:160000 \w+ \d\t([^\0]+)|([^\0]+)\/)(?=\0)/g)
  const names = [...entries].map(([, known, made = '']) => known ?? made)
  const holdWork = await Promise.all(
    names.map(async (name) => {
      const inner = path.join(folder, name)
      // Where nobody has fetched it, git would tell of the copy.
      if (!existsSync(path.join(inner, '.git'))) return false
      const [status, commits] = await Promise.all([
        runQuarantineGit(inner, ['status', '--porcelain']),
        runQuarantineGit(inner, ['log', '--max-count=1', '--format=%h', 'HEAD', '--not', '--remotes']),
      ])
      return !status.ok || !commits.ok || status.stdout !== '' || commits.stdout !== ''
    }),
  )
  return names.filter((_, index) => holdWork[index])
}

/** Whatever the person's settings are: `git apply` takes it, and the names in it are those that `git show` takes. */
export const plainDiff: readonly string[] = [
  'diff',
  '--no-renames',
  '--no-color',
  '--no-relative',
  '--src-prefix=a/',
  '--dst-prefix=b/',
]

/**
 * Runs the command that proves a delegated task, and gives its exit code and the beginning of its output. A model has chosen
 * it, so the person must have allowed it before.
 */
export async function runDelegateVerifyCommand(
  command: string,
  cwd: string,
  { signal, timeoutMs = verifyLimitMs }: { readonly signal?: AbortSignal; readonly timeoutMs?: number } = {},
): Promise<{ readonly exitCode: number; readonly output: string }> {
  const { detached, program } = posixShell()
  const child = spawn(program, ['-c', command], {
    cwd,
    env: { ...process.env, CI: '1', ...unattended },
    stdio: ['ignore', 'pipe', 'pipe'],
    detached,
  })
  let output = ''
  const hear = (text: string) => {
    if (output.length < keptOutput) output += text
  }
  child.stdout.setEncoding('utf8').on('data', hear)
  child.stderr.setEncoding('utf8').on('data', hear)
  const limit = AbortSignal.timeout(timeoutMs)
  try {
    const [code] = await once(child, 'close', { signal: signal ? AbortSignal.any([signal, limit]) : limit })
    return { exitCode: typeof code === 'number' ? code : 1, output: output.trim() }
  } catch (error) {
    if (child.pid === undefined) return { exitCode: 1, output: messageOf(error) }
    await endGroup(child.pid)
    return { exitCode: 1, output: output.trim() }
  }
}

export function countTextLines(text: string): number {
  if (text === '') return 0
  const lines = text.split(/\r?\n/).length
  return text.endsWith('\n') ? lines - 1 : lines
}
