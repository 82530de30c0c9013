import { setImmediate as nextTurn } from 'node:timers/promises'

const longestMs = 10

/** For long work in this process, which awaits it at each step: now and then it lets all others have their turn. */
export function makeGiveWay(): () => Promise<void> {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < longestMs) return
    await nextTurn()
    since = performance.now()
  }
}
