import type { Shell } from './types.ts'

interface OwnProcess {
  exit(code: number): void
  created(shell: Shell): void
}

/** Known to the whole process: a test loads this module, and the built program has it once more. */
const key = Symbol.for('vantrel.own-process')

/** What the shell does with the process it runs in. Tests run the program in their own process and replace this. */
export const ownProcess: OwnProcess = Reflect.get(globalThis, key) ?? {
  exit: (code) => process.exit(code),
  created: () => {},
}
Reflect.set(globalThis, key, ownProcess)
