import { type ChildProcess, fork } from 'node:child_process'

/**
 * Runs a module as a process of its own, which ends with this one. What starts many programs is done there: each start
 * marks all memory of the process that asks for it as shared, and a large one is held up for many milliseconds, from
 * whatever thread it asks.
 */
export function startHelper(module: URL): ChildProcess {
  // Ctrl+C in a terminal is meant for the program, which still needs its helpers to end well.
  return fork(module, {
    execArgv: [],
    detached: true,
    // Bytes arrive as they are.
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  })
}

/** With work, a helper keeps this process alive as any other work does. */
export function setWorking(helper: ChildProcess, isWorking: boolean): void {
  const change = isWorking ? 'ref' : 'unref'
  helper[change]()
  helper.channel?.[change]()
}
