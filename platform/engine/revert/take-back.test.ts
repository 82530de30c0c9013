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
