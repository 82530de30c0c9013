import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { appendFile, mkdir, readFile, stat, truncate } from 'node:fs/promises'
import { constants } from 'node:os'
import { basename, delimiter, dirname, isAbsolute, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { ShellCreateEvent } from '../contract/plugin.ts'
import { type StartedCommand, startByHelper } from './command-starter.ts'
import { sizeOf } from './output.ts'
import { watchPipe } from './pipe-codes.ts'

/** How long processes that were asked to end may take until they are killed. */
const patienceMs = 2000
const lookEveryMs = 25

/** In bytes. */
const mostOutput = 4 * 1024 ** 3
const keptOfFlood = 1024 ** 2
const measureEveryMs = 1000
const floodNote = '\n[The command was killed: it printed more than 4 GiB. Only the beginning is kept.]\n'

export interface ShellProcess {
  readonly pid: number
  readonly ended: Promise<ProcessEnd>
}

export interface ProcessEnd {
  /** As a shell reports it: 128 and the signal's number for a process that a signal ended. */
  readonly exit: number
  readonly signal?: string
  /** The exit codes of all parts of the command's last pipe, where the shell can tell them. */
  readonly pipe?: readonly number[]
}

/**
 * Models write for bash, whatever the person types into: `echo 'a\nb'` breaks the text in two elsewhere. Only the one of
 * macOS is too old, so zsh stays there.
 */
export function defaultShell({ ComSpec, SHELL = '' }: NodeJS.ProcessEnv): string {
  if (process.platform === 'win32') return gitBash() ?? (ComSpec || 'cmd.exe')
  const fitting = process.platform === 'darwin' ? /^(?:ba|z)sh\b/ : /^bash\b/
  if (fitting.test(basename(SHELL))) return SHELL
  return existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh'
}

/**
 * On Windows, the bash that comes with Git; undefined without it. Others don't do: one belongs to a Linux beside Windows,
 * with other files, and the one in `usr` finds no `ls`.
 */
export function gitBash(env: NodeJS.ProcessEnv = process.env): string | undefined {
  const folders = (env.PATH ?? '').split(delimiter).filter(isAbsolute)
  // Git lies in `cmd`, `bin` or `mingw64/bin`.
  const aroundGit = folders
    .filter((folder) => existsSync(join(folder, 'git.exe')))
    .flatMap((folder) => [dirname(folder), dirname(dirname(folder))])
  const usual = [join(env.ProgramFiles ?? '', 'Git'), join(env.LOCALAPPDATA ?? '', 'Programs', 'Git')]
  return [...aroundGit, ...usual]
    .filter((folder) => isAbsolute(folder) && basename(folder).toLowerCase() !== 'usr')
    .map((folder) => join(folder, 'bin', 'bash.exe'))
    .find(existsSync)
}

/**
 * Starts a command as the leader of a process group of its own, without input. What it prints goes straight into the
 * file: nothing is lost when this process is busy or crashes, and whoever shortens the file sees it go on from there.
 */
export async function startCommand(event: ShellCreateEvent, outputFile: string): Promise<ShellProcess> {
  const { command, cwd, shell } = event
  if (!(await isFolder(cwd))) throw new Error(`there is no folder ${cwd}.`)
  await mkdir(dirname(outputFile), { recursive: true })
  // What a hook has put in the place of the shell, a sandbox or a container, may find no files of ours.
  const isOwnShell = shell === defaultShell(event.env)
  const { codes, env } = isOwnShell ? await watchPipe(event, `${outputFile}.pipe`) : { env: event.env }
  const byWindows = process.platform === 'win32' && /cmd(\.exe)?$/i.test(shell)
  const isHidden = isOwnShell && looksForProcesses.test(command)
  const line = isHidden ? lineInVariable : command
  const { pid, ended } = await startByHelper({
    program: shell,
    arguments: byWindows ? ['/d', '/s', '/c', `"${command}"`] : [...optionsOf(shell), '-c', line],
    cwd,
    env: isHidden ? { ...env, [lineVariable]: command } : env,
    isVerbatim: byWindows,
    outputFile,
  })
  void endFlood(pid, ended, outputFile)
  return { pid, ended: endOf(pid, ended).then(async (end) => withPipe(end, await codes?.())) }
}

/**
 * `pkill -f server.py; python3 server.py` would find its own shell by the line among its arguments, and end it. There the
 * shell gets the line in a variable. Without "exit", the codes of the last pipe would be lost to those of "eval".
 */
const looksForProcesses = /\bp(?:grep|kill)\b/
const lineVariable = 'VANTREL_LINE'
const lineInVariable = `eval "unset ${lineVariable}; $${lineVariable}\nexit"`

/** Without them, zsh fails for `grep --include=*.ts` where no file is called so, and `$files` is one word. */
const likeBash = ['nonomatch', 'shwordsplit', 'bsdecho', 'ksharrays'].flatMap((option) => ['-o', option])

const optionsOf = (shell: string) => (basename(shell) === 'zsh' ? likeBash : [])

const withPipe = (end: ProcessEnd, pipe: ProcessEnd['pipe']): ProcessEnd => ({ ...end, ...(pipe && { pipe }) })

async function endOf(pid: number, ended: StartedCommand['ended']): Promise<ProcessEnd> {
  const { exit, signal } = await ended
  if (signal) return { exit: 128 + constants.signals[signal], signal }
  if (exit !== null) return { exit }
  // Whoever watched it is gone. That isn't known to have gone well.
  while (hasGroup(pid)) await sleep(measureEveryMs, undefined, { ref: false })
  return { exit: 1 }
}

/** Ends a command that prints without end before it has filled the disk. */
async function endFlood(pid: number, ended: StartedCommand['ended'], outputFile: string): Promise<void> {
  let hasEnded = false
  void ended.then(() => {
    hasEnded = true
  })
  while (!hasEnded || hasGroup(pid)) {
    await sleep(measureEveryMs, undefined, { ref: false })
    if (sizeOf(outputFile) <= mostOutput) continue
    // Nothing may be written after the note. Windows can't halt anything.
    signalGroup(pid, 'SIGSTOP')
    if (process.platform === 'win32' && !hasEnded) await endGroup(pid)
    await truncate(outputFile, keptOfFlood)
      .then(() => appendFile(outputFile, floodNote))
      .catch(() => {})
    signalGroup(pid, 'SIGKILL')
  }
}

const isFolder = (path: string) =>
  stat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  )

/** Ends a process and everything it started: first politely, then by force. */
export async function endGroup(pid: number): Promise<void> {
  if (process.platform === 'win32') {
    await run('taskkill', ['/pid', String(pid), '/t', '/f']).catch(() => {})
    return
  }
  const impatientAt = Date.now() + patienceMs
  let isThere = signalGroup(pid, 'SIGTERM')
  while (isThere && Date.now() < impatientAt) {
    await sleep(lookEveryMs)
    isThere = signalGroup(pid, 0)
  }
  if (isThere) signalGroup(pid, 'SIGKILL')
}

/**
 * Ends what an ended command has left running. When its id belongs to a process again, that is another one's: on Windows
 * nobody could tell, nor find what is left.
 */
export async function endOrphans(pid: number): Promise<void> {
  if (process.platform !== 'win32' && (await startOfProcess(pid)) === undefined) await endGroup(pid)
}

/** Whether the command or something that it started still runs. Always false on Windows, which has no groups. */
export const hasGroup = (pid: number) => signalGroup(pid, 0)

/** Whether there was somebody to receive it. */
function signalGroup(pid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-pid, signal)
  } catch {
    return false
  }
}

/**
 * When the process started, by the system's own count; undefined when it's gone. A process id is used again, but not
 * with the same start.
 */
export async function startOfProcess(pid: number): Promise<number | undefined> {
  try {
    if (process.platform !== 'linux') {
      const { stdout } = await run('ps', ['-o', 'lstart=', '-p', String(pid)], { env: { ...process.env, LC_ALL: 'C' } })
      return Date.parse(stdout) || undefined
    }
    const stat = await readFile(`/proc/${pid}/stat`, 'latin1')
    // The program's name stands in parentheses and may hold anything. After it come the state and, as the 20th, the start.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    return fields[0] === 'Z' ? undefined : Number(fields[19])
  } catch {
    return undefined
  }
}

const run = promisify(execFile)
