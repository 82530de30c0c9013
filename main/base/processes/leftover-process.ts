import { execFile } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'

/** Processes that another run of the program has started: known by their id, not as children. */

const checkEveryMs = 50

/** Ids are given out anew, so a process counts only when its command line names the program. */
export const isProgramRunning = async (pid: number, program: string): Promise<boolean> =>
  isProcessAlive(pid) && (await commandLineOf(pid)).includes(program)

/** Asks a program to end, and kills it when it's still there after `graceMs`. Another one with its id is left alone. */
export async function stopLeftover(pid: number, program: string, graceMs: number): Promise<void> {
  if (!(await isProgramRunning(pid, program))) return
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
