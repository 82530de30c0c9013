/*
 * Checks how much room documents get, how they share it, and that counting tokens and cutting a
 * text agree with each other.
 */
import { expect, test } from 'vitest'
import { beginningWithin, documentRoom, documentTokens, shareRoom } from './document-room.ts'

test.each([
  [undefined, Number.POSITIVE_INFINITY],
  [8192, 4096],
  [32_768, 26_368],
])('a model that holds %s tokens takes %s of documents', (contextTokens, room) => {
  expect(documentRoom(contextTokens)).toBe(room)
})

// In the second row 10 fits whole and leaves 90 for two, so both longer texts get 45. Shares come
// back in the order given, not by size.
test.each([
  [[10, 100, 50], 160, [10, 100, 50]],
  [[10, 100, 50], 100, [10, 45, 45]],
  [[100, 10, 50], 150, [90, 10, 50]],
  [[5, 5, 5], 2, [0, 0, 0]],
  [[10, 100], Number.POSITIVE_INFINITY, [10, 100]],
])('of texts of %j tokens, a room for %s takes %j', (sizes, room, shares) => {
  expect(shareRoom(sizes, room)).toEqual(shares)
})

// "12:30" takes 5, as each digit and sign is a token.
test.each([
  ['', 0],
  ['four', 1],
  ['12:30', 5],
  ['Grüße, Welt', 4],
  ['木木木木', 3],
  ['🌳🌳', 2],
])('%j takes %s tokens', (text, tokens) => {
  expect(documentTokens(text)).toBe(tokens)
  expect(beginningWithin(text, tokens)).toBe(text)
})

test('a text is cut between letters', () => {
  expect(['🌳🌳🌳', '12:30', 'eight letters'].map((text) => beginningWithin(text, 2))).toEqual([
    '🌳🌳',
    '12',
    'eight le',
  ])
})
