import { rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import type { BackgroundJobDetail } from '#shared/contracts/agent-work.ts'
import { writeFileAtomicSync } from '../base/files/atomic-file.ts'
import { safePathSegment } from '../base/files/path-segment.ts'
import type { TerminalMirrors } from './host-stores.ts'

const keptOutput = 32_000

/** What background shells print, in a file for each, so that agents can look without asking the shell. */
export const terminalMirrors: TerminalMirrors = {
  // Written at once: of two states of a shell the later one must stay.
  async write(shell, sessionsRoot) {
    writeFileAtomicSync(mirrorPath(shell, sessionsRoot), renderShell(shell))
  },
  async remove(shell, sessionsRoot) {
    await rm(mirrorPath(shell, sessionsRoot), { force: true })
  },
}

/** Where the program keeps what belongs to single sessions. */
export function resolveSessionsRoot(given = '', env: NodeJS.ProcessEnv = process.env): string {
  const chosen = given.trim() || env.VX_SESSIONS_DIR?.trim()
  return chosen ? path.resolve(chosen) : path.join(homedir(), '.vantrel', 'sessions')
}

function mirrorPath({ id, sessionId, shellId }: BackgroundJobDetail, sessionsRoot?: string): string {
  const session = safePathSegment(sessionId, 'session')
  return path.join(
    resolveSessionsRoot(sessionsRoot),
    session,
    'terminals',
    `${safePathSegment(shellId || id, 'shell')}.txt`,
  )
}

function renderShell(shell: BackgroundJobDetail): string {
  const facts = {
    shell_id: shell.shellId || shell.id,
    pid: shell.pid,
    cwd: shell.cwd,
    active: shell.status === 'running',
    last_command: shell.command || shell.title,
    last_exit_code: shell.exitCode,
    started_at: new Date(shell.startedAtMs).toISOString(),
  }
  const lines = Object.entries(facts).map(([name, value]) => `${name}: ${JSON.stringify(value)}`)
  const output = shell.output.slice(-keptOutput)
  return `${['---', ...lines, '---', output].join('\n').trimEnd()}\n`
}
