import { spawn } from 'node:child_process'
import type { Shell } from './types.ts'

interface OwnProcess {
  exit(code: number): void
  created(shell: Shell): void
}

/** Known to the whole process: a test loads this module, and the built program has it once more. */
const key = Symbol.for('vantrel.own-process')

/** What the shell does with the process it runs in. Tests run the program in their own process and replace this. */
export const ownProcess: OwnProcess = Reflect.get(globalThis, key) ?? {
  exit(code) {
    if (process.getActiveResourcesInfo().some((name) => name.startsWith('FSReq'))) endFromOutside()
    process.exit(code)
  },
  created: () => {},
}
Reflect.set(globalThis, key, ownProcess)

/** A process ends only once all drives have answered, and a silent one may take hours. So another one ends it after a second. */
function endFromOutside(): void {
  const script = `
    process.stdin.resume().on('end', () => process.exit())
    setTimeout(() => process.kill(${process.pid}, 'SIGKILL'), 1000)`
  const guard = spawn(process.execPath, ['-e', script], {
    detached: true,
    windowsHide: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  guard.on('error', () => {})
}
