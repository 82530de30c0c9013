/*
 * Drives the polling of a server's start with fake timers, through a listener that throws and a
 * turn that is aborted.
 */
import { expect, test, vi } from 'vitest'
import { reportStartup } from './hooks.ts'

test('the start of a server is told until nobody waits any more', async () => {
  vi.useFakeTimers()
  const turn = new AbortController()
  const phases = ['Starting', 'Starting', 'Loading']
  const getStatus = vi.fn(() => ({ phase: phases.shift() ?? 'Late' }))
  const onStatus = vi.fn(() => {
    throw new Error('broken')
  })
  const start = Promise.withResolvers<string>()
  const url = reportStartup(start.promise, { getStatus, onStatus, signal: turn.signal })
  vi.advanceTimersByTime(300)
  // It looks at once, then after 120 and 240 ms. The second Starting is no news and isn't told
  // again.
  expect(onStatus.mock.calls).toEqual([[{ phase: 'Starting' }], [{ phase: 'Loading' }]])
  turn.abort()
  vi.advanceTimersByTime(300)
  // The first tick after the abort stops the timer before it asks for a status.
  expect(getStatus).toHaveBeenCalledTimes(3)
  start.resolve('there')
  expect(await url).toBe('there')
  vi.useRealTimers()
})
