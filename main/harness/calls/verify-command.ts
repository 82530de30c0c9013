import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { killProcessTree } from '../../base/processes/process.ts'

/** Runs a command for nothing but its exit code. Undefined when it takes too long or can't be started: that says nothing. */
export async function exitCodeOfCommand(
  command: string,
  cwd: string,
  limits: { readonly withinMs: number; readonly signal: AbortSignal },
): Promise<number | undefined> {
  // A group of its own, so that all it has started ends with it.
  const child = spawn('sh', ['-c', command], { cwd, stdio: 'ignore', detached: true })
  const signal = AbortSignal.any([limits.signal, AbortSignal.timeout(limits.withinMs)])
  try {
    const [code] = await once(child, 'exit', { signal })
    return typeof code === 'number' ? code : undefined
  } catch {
    if (child.pid !== undefined) await killProcessTree(child.pid)
    return
  }
}
