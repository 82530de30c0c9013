import { type ChildProcess, execFile } from 'node:child_process'
import { once } from 'node:events'
import { promisify } from 'node:util'
import { endGroup } from '#platform/engine/shell/processes.ts'
import { isProcessAlive } from './leftover-process.ts'

/** How long a killed process may take to go. One that hangs in a device can take for ever. */
const killedLimit = 500
const pkillLimit = 1000

/** Asks a child to end, and kills it when it's still there after `graceMs`. */
export async function stopChild(child: ChildProcess, graceMs: number): Promise<void> {
  if (!isRunning(child)) return
  child.kill()
  await exitWithin(child, graceMs)
  if (!isRunning(child)) return
  child.kill('SIGKILL')
  await exitWithin(child, killedLimit)
}

/** Kills a process, its children and its process group. True when any of them was there. */
export async function killProcessTree(pid: number): Promise<boolean> {
  if (!Number.isInteger(pid) || pid <= 1) return false
  if (process.platform === 'win32') {
    const wasThere = isProcessAlive(pid)
    await endGroup(pid)
    return wasThere
  }
  // Children first: without their parent they can't be found any more.
  const killed = [await killChildren(pid), kill(-pid), kill(pid)]
  return killed.includes(true)
}

/** A child that could not be started has no id. */
const isRunning = (child: ChildProcess) =>
  child.pid !== undefined && child.exitCode === null && child.signalCode === null

const exitWithin = (child: ChildProcess, limitMs: number) =>
  once(child, 'exit', { signal: AbortSignal.timeout(limitMs) }).catch(() => {})

const killChildren = (pid: number): Promise<boolean> =>
  promisify(execFile)('pkill', ['-KILL', '-P', String(pid)], { timeout: pkillLimit }).then(
    () => true,
    () => false,
  )

function kill(pid: number): boolean {
  try {
    return process.kill(pid, 'SIGKILL')
  } catch {
    return false
  }
}
