/*
 * Checks that `cutTo` leaves no half emoji before its ellipsis.
 */
import { expect, test } from 'vitest'
import { cutTo } from './one-line.ts'

test('a text is cut between its characters', () => {
  expect(['done 🎉', 'done 🎉🎉', 'done it'].map((text) => cutTo(text, 7))).toEqual(['done 🎉', 'done …', 'done it'])
})
