import { type ChildProcess, spawn } from 'node:child_process'
import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { messageOf } from '#shared/text/message-of.ts'
import { stopChild } from '../../base/processes/process.ts'

/** Runs git, docker and their like, which may take minutes and say much. */

export interface ToolOptions {
  readonly env?: NodeJS.ProcessEnv
  readonly timeoutMs: number
  readonly signal?: AbortSignal
  /** Of what it prints only this many last characters are kept. */
  readonly longestOutput?: number
  /** Gets each line that isn't empty as it is printed. */
  readonly onLine?: (line: string) => void
}

export interface TBenchProcessResult {
  /** 127 for a tool that can't be started, 124 for one that took too long. */
  readonly exitCode: number
  readonly timedOut: boolean
  /** The end of what it printed, trimmed. */
  readonly stdout: string
  /** The same with its complaints between. */
  readonly output: string
}

const usualOutput = 32_000
const graceMs = 1500

/** Fails only when the signal comes, after the tool has ended. */
export async function runTBenchProcess(
  program: string,
  args: readonly string[],
  options: ToolOptions,
): Promise<TBenchProcessResult> {
  const { env, longestOutput = usualOutput, onLine, signal, timeoutMs } = options
  signal?.throwIfAborted()
  const told = { stdout: '', output: '' }
  const lines = lineReader(onLine)
  const end = Promise.withResolvers<number>()
  let timedOut = false

  const child = start(program, args, env)
  if (child instanceof Error) return { exitCode: 127, timedOut, stdout: '', output: child.message }
  const hear = (text: string) => {
    told.output = (told.output + text).slice(-longestOutput)
    lines.read(text)
  }
  child.stdout?.setEncoding('utf8').on('data', (text: string) => {
    told.stdout = (told.stdout + text).slice(-longestOutput)
    hear(text)
  })
  child.stderr?.setEncoding('utf8').on('data', hear)
  child.once('error', (error) => {
    hear(`\n${error.message}`)
    end.resolve(127)
  })
  child.once('close', (code) => end.resolve(code ?? (timedOut ? 124 : 1)))

  // What it has started itself may keep its output open, so its own end has to do.
  const stop = () => stopChild(child, graceMs).then(() => end.resolve(timedOut ? 124 : 1))
  const timer = setTimeout(() => {
    timedOut = true
    void stop()
  }, timeoutMs)
  signal?.addEventListener('abort', stop, { once: true })
  const exitCode = await end.promise
  clearTimeout(timer)
  signal?.removeEventListener('abort', stop)
  signal?.throwIfAborted()
  lines.end()
  return { exitCode, timedOut, stdout: told.stdout.trim(), output: told.output.trim() }
}

function start(program: string, args: readonly string[], env: NodeJS.ProcessEnv | undefined): ChildProcess | Error {
  try {
    return spawn(program, args, { env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true })
  } catch (error) {
    return new Error(messageOf(error))
  }
}

/** Progress bars end their lines with a carriage return alone. */
function lineReader(onLine: (line: string) => void = () => {}) {
  let pending = ''
  const tell = (line: string) => line.trim() && onLine(line.trim())
  return {
    read(text: string) {
      const lines = (pending + text).split(/[\r\n]+/)
      pending = (lines.pop() ?? '').slice(-usualOutput)
      lines.forEach(tell)
    },
    end: () => tell(pending),
  }
}

/** Programs that are started from the desktop don't know where people install such tools. */
const usualFolders = [
  ...['/opt/homebrew/bin', '/usr/local/bin', '/home/linuxbrew/.linuxbrew/bin', '~/.nix-profile/bin'],
  ...['/run/current-system/sw/bin', '/snap/bin', '/usr/bin', '/bin', '~/.local/bin'],
]

/** Where a tool is installed, or null. */
export async function findTool(
  name: string,
  env: NodeJS.ProcessEnv = process.env,
  moreFolders: readonly string[] = [],
): Promise<string | null> {
  const fileName = process.platform === 'win32' ? `${name}.exe` : name
  const onPath = (env.PATH ?? '').split(path.delimiter).map((folder) => folder.trim())
  const folders = [...onPath.filter(Boolean), ...usualFolders, ...moreFolders]
  for (const folder of new Set(folders)) {
    const file = path.join(folder.replace(/^~(?=\/)/, homedir()), fileName)
    const isProgram = await Promise.all([stat(file), access(file, constants.X_OK)]).then(
      ([found]) => found.isFile(),
      () => false,
    )
    if (isProgram) return file
  }
  return null
}
