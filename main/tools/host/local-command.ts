/*
 * Runs one command line for an agent, but only once `confirm` has agreed to that line and to the
 * resolved folder in which it will run.
 */
import path from 'node:path'
import type { ConfirmCommand } from './confirm-command.ts'
import { runCommand } from './run-command.ts'

export interface CommandOperations {
  /** Runs a command on this computer when the person allows it. */
  runLocalCommand(request: LocalCommand): Promise<LocalCommandEnd>
}

export interface LocalCommand {
  readonly command: string
  /** Default: the open folder. */
  readonly cwd?: string
  readonly timeoutMs: number
  readonly reason?: string
}

export type LocalCommandEnd =
  | { readonly approved: false }
  | { readonly approved: true; readonly exitCode: number; readonly timedOut: boolean; readonly output: string }

const shortestMs = 500
const longestMs = 120_000
const maxOutputBytes = 16 * 1024 * 1024

export const commandOperations = (confirm: ConfirmCommand, activeFolder: () => string): CommandOperations => ({
  async runLocalCommand({ command, cwd = '', reason, timeoutMs }) {
    // An absolute `cwd` replaces the open folder, and a relative one is taken from it.
    const folder = path.resolve(activeFolder(), cwd)
    if (!(await confirm({ command, cwd: folder, reason }))) return { approved: false }
    // A request for 100 ms gets 500, and one for 600000 ms gets 120000.
    const limits = { timeoutMs: Math.min(Math.max(timeoutMs, shortestMs), longestMs), maxOutputBytes }
    return { approved: true, ...(await runCommand(command, folder, limits)) }
  },
})
