import { execFile } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'

/** Processes that another run of the program has started: known by their id, not as children. */

const checkEveryMs = 50

/**
 * Asks a process to end, and kills it when it's still there after `graceMs`. Ids are given out anew, so one whose command
 * line doesn't name the program is somebody else's and is left alone.
 */
export async function stopLeftover(pid: number, program: string, graceMs: number): Promise<void> {
  if (!isProcessAlive(pid) || !(await commandLineOf(pid)).includes(program)) return
  signal(pid, 'SIGTERM')
  for (let waited = 0; waited < graceMs && isProcessAlive(pid); waited += checkEveryMs) await wait(checkEveryMs)
  if (isProcessAlive(pid)) signal(pid, 'SIGKILL')
}

export function isProcessAlive(pid: number): boolean {
  if (!Number.isInteger(pid) || pid <= 0) return false
  return signal(pid, 0)
}

/** False when there is no such process. */
function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, name)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** On Windows only the program's file name. Empty when the process has gone. */
async function commandLineOf(pid: number): Promise<string> {
  const [command, ...args] =
    process.platform === 'win32'
      ? ['tasklist', '/fi', `PID eq ${pid}`, '/fo', 'csv', '/nh']
      : ['ps', '-ww', '-o', 'args=', '-p', `${pid}`]
  return promisify(execFile)(command!, args, { windowsHide: true }).then(
    ({ stdout }) => stdout,
    () => '',
  )
}
