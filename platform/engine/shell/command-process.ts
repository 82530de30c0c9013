import { spawn } from 'node:child_process'
import { closeSync, openSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { getPriority, setPriority } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'

/** What `command-starter.ts` asks of this process. */
export interface CommandStart {
  readonly id: number
  readonly program: string
  readonly arguments: readonly string[]
  readonly cwd: string
  readonly env: Readonly<Record<string, string>>
  readonly isVerbatim: boolean
  /** Takes in all that the command prints. */
  readonly outputFile: string
}

/** What becomes of a command: it has started and later ends, or it can't be started. */
export type CommandNews = { readonly id: number } & (
  | { readonly type: 'started'; readonly pid: number }
  | { readonly type: 'ended'; readonly exit: number | null; readonly signal: NodeJS.Signals | null }
  | { readonly type: 'failed'; readonly message: string }
)

const ownerOnly = 0o600

/** Below that of everything else: beside a compiler on all cores, a model on this computer would hardly write a word. */
const priority = Math.max(getPriority(), 10)
const betweenChangesMs = 100

try {
  // Commands inherit it.
  setPriority(priority)
} catch {
  // Some sandboxes forbid it, and commands are more important.
}

process.on('disconnect', () => process.exit())
process.on('message', ({ id, program, arguments: given, cwd, env, isVerbatim, outputFile }: CommandStart) => {
  const tell = (news: CommandNews) => process.send?.(news)
  const fail = (error: Error) => tell({ id, type: 'failed', message: error.message })
  let output: number | undefined
  try {
    output = openSync(outputFile, 'a', ownerOnly)
    const command = spawn(program, given, {
      cwd,
      env,
      // On Windows it would open a window of its own, and no group can be ended there anyway.
      detached: process.platform !== 'win32',
      stdio: ['ignore', output, output],
      windowsHide: true,
      windowsVerbatimArguments: isVerbatim,
    })
    const { pid } = command
    if (pid !== undefined) {
      tell({ id, type: 'started', pid })
      void giveWay(pid)
    }
    command.once('error', fail)
    command.once('exit', (exit, signal) => tell({ id, type: 'ended', exit, signal }))
  } catch (error) {
    fail(error as Error)
  } finally {
    if (output !== undefined) closeSync(output)
  }
})

/** Linux first shares out time between sessions, of which each command has its own, and only then within one. */
async function giveWay(pid: number): Promise<void> {
  if (process.platform !== 'linux') return
  for (;;) {
    try {
      return await writeFile(`/proc/${pid}/autogroup`, String(priority))
    } catch (error) {
      // It takes one change at a time. Any other error says that the command has ended, or that nothing is shared out so.
      if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') return
      await sleep(betweenChangesMs)
    }
  }
}
