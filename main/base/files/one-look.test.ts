/*
 * Counts questions to the disk: `push` returns the new length, so an answer is the number of
 * questions so far.
 */
import { expect, test } from 'vitest'
import { askedOnce, inOneLook } from './one-look.ts'

test('the disk is asked once for an answer, and anew for the next', () => {
  const asked: string[] = []
  const sizeOf = askedOnce((file) => asked.push(file))
  // The inner look joins the outer one, so 'a' stays 1.
  const look = () => inOneLook(() => [sizeOf('a'), inOneLook(() => sizeOf('a')), sizeOf('b')])
  expect([look(), look()]).toEqual([
    [1, 1, 2],
    [3, 3, 4],
  ])
  expect([sizeOf('a'), sizeOf('a')]).toEqual([5, 6])
})
