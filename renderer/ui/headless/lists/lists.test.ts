/*
 * Pins down where a key leads in a list, which entry typed letters find and which texts a filter
 * accepts. The typeahead keeps nothing between calls: the caller hands back the state that the
 * last character returned.
 */
import { expect, test } from 'vitest'
import { navigateList } from './navigation.ts'
import { textMatchers } from './text-matchers.ts'
import { advanceTypeahead, initialTypeahead } from './typeahead.ts'

// As `at`, -1 means no active entry; as `last`, an empty list, where even Home must give -1 and
// not 0. A key of the other axis gives undefined instead, so that it can't be taken for a move out
// of the list.
test.each([
  ['ArrowDown', { at: -1, last: 3 }, 0],
  ['ArrowUp', { at: -1, last: 3 }, 3],
  ['ArrowDown', { at: 3, last: 3 }, 0],
  ['ArrowDown', { at: 3, last: 3, loop: 'none' }, 3],
  ['ArrowDown', { at: 3, last: 3, loop: 'escape' }, -1],
  ['ArrowUp', { at: 0, last: 3, loop: 'escape' }, -1],
  ['ArrowLeft', { at: 1, last: 3, orientation: 'horizontal' }, 0],
  ['ArrowLeft', { at: 1, last: 3, orientation: 'horizontal', rtl: true }, 2],
  ['ArrowLeft', { at: 1, last: 3 }, undefined],
  ['End', { at: 0, last: 3 }, 3],
  ['Home', { at: -1, last: -1 }, -1],
] as const)('%s at %o leads to %s', (key, position, to) => {
  expect(navigateList(key, position)).toBe(to)
})

test('typing leads to the entries that begin with it', () => {
  const items = [{ label: 'Banana' }, { label: 'Berry' }, { label: 'Cherry' }, { label: 'Blue' }, { label: 'Co op' }]
  const type = (text: string, active = -1, entries: Parameters<typeof advanceTypeahead>[2] = items) => {
    let typing = { state: initialTypeahead, index: active }
    return [...text].map((character) => {
      typing = advanceTypeahead(typing.state, character, entries, active)
      return typing.index
    })
  }
  // No label begins with "bb", so each further b searches on behind the last match: 0, 1, then
  // past Cherry to 3.
  expect(type('bbb')).toEqual([0, 1, 3])
  expect(type('be')).toEqual([0, 1])
  expect(type('b', 1)).toEqual([3])
  expect(type('co o')).toEqual([2, 4, 4, 4])
  // The x finds nothing and clears the text, so c begins a new search.
  expect(type('xc')).toEqual([-1, 2])
  // "Aa" begins with the doubled letter, so the second a lengthens the text instead of moving on.
  expect(type('aa', -1, [{ label: 'Ab' }, { label: 'Aa' }])).toEqual([0, 1])
  expect(type('b', -1, [{ label: 'Banana', disabled: true }, { label: 'Blue' }])).toEqual([1])
})

test('a filter passes over case, accents and punctuation', () => {
  const { contains, startsWith, endsWith } = textMatchers('en')
  // The first four characters of "co-op" are "co-o"; it matches "coop" only once the hyphen is
  // left out.
  expect([contains('CAFÉ', 'fe'), contains('Cafe\u0301 noir', 'fé n'), startsWith('co-op', 'coop')]).toEqual(
    Array(3).fill(true),
  )
  expect([endsWith('main.ts', '.TS'), contains('anything', ''), startsWith('co-op', '')]).toEqual(Array(3).fill(true))
  expect([startsWith('a co-op', 'coop'), endsWith('ts', 'main.ts'), contains('abc', 'cb')]).toEqual(
    Array(3).fill(false),
  )
})
