import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { endGroup } from '#platform/engine/shell/processes.ts'
import { posixShell } from '../../tools/host/posix-shell.ts'

/** Runs a command for nothing but its exit code. Undefined when it takes too long or can't be started: that says nothing. */
export async function exitCodeOfCommand(
  command: string,
  cwd: string,
  limits: { readonly withinMs: number; readonly signal: AbortSignal },
): Promise<number | undefined> {
  const { detached, program } = posixShell()
  const child = spawn(program, ['-c', command], { cwd, stdio: 'ignore', detached })
  const signal = AbortSignal.any([limits.signal, AbortSignal.timeout(limits.withinMs)])
  try {
    const [code] = await once(child, 'exit', { signal })
    return typeof code === 'number' ? code : undefined
  } catch {
    if (child.pid !== undefined) await endGroup(child.pid)
    return
  }
}
