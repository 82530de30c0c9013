/*
 * Checks that takeBack joins the undoing of a change with what others have written, and gives
 * undefined where lines would come twice or were moved.
 */
import { expect, test } from 'vitest'
import { takeBack } from './take-back.ts'

const change = { before: 'b\na\nlast\n', after: 'b\na\nlast\nnew\n' }

test.each([
  ['goes where others have written elsewhere', 'a\nb\nlast\nnew\n', 'a\nb\nlast\n'],
  ['has gone where others have deleted it', 'a\nb\nlast\n', 'a\nb\nlast\n'],
  ['is left where others have moved it, or it would come twice when it is put back', 'new\na\nb\nlast\n', undefined],
])('a line %s', (_, now, expected) => {
  expect(takeBack(change, now)).toBe(expected)
})

test.each([
  ['comes above what others have added there', 'Milk\n', 'Milk\nSoap\n', 'Milk\nEggs\nSoap\n'],
  ['stays away where others have written it, too', 'Milk\n', 'Milk\nEggs\nSoap\n', undefined],
  ['stays away where others have sorted the rest', 'Milk\nBread\n', 'Bread\nMilk\n', undefined],
])('a line that comes again %s', (_, after, now, expected) => {
  expect(takeBack({ before: `${after}Eggs\n`, after, comesAgain: true }, now)).toBe(expected)
})
