import type { Shell } from './types.ts'

/** What the shell does with the process it runs in. Tests run the program in their own process and replace this. */
export const ownProcess = {
  exit: (code: number): void => process.exit(code),
  created: (_shell: Shell): void => {},
}
