/*
 * Drives the haptics controller with a clock set by hand and a module that throws, so a touch
 * counts as taken even when the trackpad fails.
 */
import { expect, test, vi } from 'vitest'
import { createHapticsController } from './haptics.ts'

test('a Mac gives one touch at a time, and only those that it knows', () => {
  const performFeedback = vi.fn(() => {
    throw new Error('No trackpad')
  })
  let now = 0
  const options = { nativeModule: { performFeedback }, clock: () => now }
  const haptics = createHapticsController({ ...options, platform: 'darwin' })
  const taken = [
    ...[0, 30, 50].map((at) => {
      // The touch at 0 is taken, 30 is within the default 50 ms, and 50 is just late enough.
      now = at
      return haptics.perform('alignment')
    }),
    haptics.perform('heavy'),
  ]
  // The clock still stands at 50, so 'generic' would be refused without this.
  haptics.resetCooldown()
  expect([...taken, haptics.perform('generic')]).toEqual([true, false, true, false, true])
  expect(performFeedback.mock.calls).toEqual([['alignment'], ['alignment'], ['generic']])
  expect(createHapticsController({ ...options, platform: 'linux' }).perform('generic')).toBe(false)
})
