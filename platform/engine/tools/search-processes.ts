import type { ChildProcess } from 'node:child_process'
import { setWorking, startHelper } from '../helper-process.ts'

/** It takes much longer to start a process than to search a project. */
const restMs = 60_000

/** Processes without work, with what ends them. */
const resting = new Map<ChildProcess, NodeJS.Timeout>()

/** A process for one search. Afterwards it rests, or is killed if it doesn't come to an end. */
export function takeSearchProcess(): ChildProcess {
  for (const [helper, end] of resting) {
    clearTimeout(end)
    resting.delete(helper)
    // Somebody else may have ended it meanwhile.
    if (!helper.connected) continue
    setWorking(helper, true)
    return helper
  }
  return openProcess()
}

export function restSearchProcess(helper: ChildProcess): void {
  setWorking(helper, false)
  const letGo = () => {
    resting.delete(helper)
    if (helper.connected) helper.disconnect()
  }
  resting.set(helper, setTimeout(letGo, restMs).unref())
}

function openProcess(): ChildProcess {
  const helper = startHelper(new URL('./search-process.ts', import.meta.url))
  // Whoever waits for its answer hears of its end.
  return helper.on('error', () => {})
}
