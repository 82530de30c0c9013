import type { ChildProcess } from 'node:child_process'
import { setWorking, startHelper } from '../helper-process.ts'

/** It takes much longer to start a process than to search a project. */
const restMs = 60_000

/** Processes without work, with what ends them. */
const resting = new Map<ChildProcess, NodeJS.Timeout>()

/** A process for one search. Afterwards it rests, or is killed if it doesn't come to an end. */
export function takeSearchProcess(): ChildProcess {
  const [waiting] = resting
  if (!waiting) return openProcess()
  const [helper, end] = waiting
  clearTimeout(end)
  resting.delete(helper)
  setWorking(helper, true)
  return helper
}

export function restSearchProcess(helper: ChildProcess): void {
  setWorking(helper, false)
  resting.set(helper, setTimeout(() => helper.disconnect(), restMs).unref())
}

function openProcess(): ChildProcess {
  const helper = startHelper(new URL('./search-process.ts', import.meta.url))
  helper.once('close', () => {
    clearTimeout(resting.get(helper))
    resting.delete(helper)
  })
  // Whoever waits for its answer hears of its end.
  helper.on('error', () => {})
  return helper
}
