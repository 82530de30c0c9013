/*
 * Checks that leaving ends each state, aborts the current signal and then starts afresh, even when
 * one ending throws.
 */
import { expect, test } from 'vitest'
import { personal, personLeaves, untilLeft } from './person.ts'

test('whoever leaves takes their state along, and what works in it ends', () => {
  const ended: string[][] = []
  const words = personal(
    () => [] as string[],
    (left) => ended.push(left, words()),
  )
  const broken = personal(
    () => ({}),
    () => {
      throw new Error('Stuck.')
    },
  )
  // Makes the state exist, since `end` is skipped for state that was never asked for.
  broken()
  words().push('Hello')
  const left = untilLeft()
  expect(left.aborted).toBe(false)
  personLeaves()
  // While it ends, its owner still finds it.
  expect(ended).toEqual([['Hello'], ['Hello']])
  expect([left.aborted, untilLeft().aborted, words()]).toEqual([true, false, []])
})
