/*
 * Polls a busy check every five seconds and holds at most one power block while it says yes.
 * Stopping ends the polling and releases a block still held.
 */
import type { ShellPower } from '#platform/shell/types.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'

const checkInterval = 5000

/** Keeps the computer from sleeping while agents work. Gives the way to stop. */
export function keepAwakeWhile(isBusy: () => boolean, power: ShellPower): () => void {
  let block: number | null = null
  const follow = (busy: boolean) => {
    try {
      if (busy) block ??= power.block()
      else if (block !== null) {
        power.unblock(block)
        // Reached only once `unblock` has returned: if that throws, the id stays and the next tick
        // tries again.
        block = null
      }
    } catch (error) {
      logNonFatalError('desktop/main', error, 'power-save-blocker')
    }
  }
  const timer = setInterval(() => follow(isBusy()), checkInterval)
  timer.unref()
  return () => {
    clearInterval(timer)
    follow(false)
  }
}
