/*
 * Checks the limit of 900,000 ms on both sides, against the clock and against a given time.
 */
import { expect, test } from 'vitest'
import { isTurnStale } from './turn-stale.ts'

test('without a time the clock tells how long a turn has been silent, unless a time is plainly wrong', () => {
  const silentFor = (ms: number) => isTurnStale(Date.now() - ms)
  expect([silentFor(950_000), silentFor(850_000), isTurnStale(5000), isTurnStale(Number.NaN)]).toEqual([
    ...[true, false, false, false],
  ])
  // With a given time small numbers count: 995,000 ms of silence.
  expect(isTurnStale(5000, { nowMs: 1_000_000 })).toBe(true)
})
