/*
 * Checks how aroundWords shortens an excerpt, removes the brackets and makes tool calls readable.
 */
import { expect, test } from 'vitest'
import { aroundWords } from './search-excerpt.ts'

// In the third row the bracket is at 33; the last space up to 33 - 12 = 21 is at 19, so the text
// starts with "at".
test.each([
  ['The [roof] is "done".', 'The roof is "done".'],
  [' … Under the [roof] again', '… Under the roof again'],
  ['Yesterday we looked at the whole [roof] again', '… at the whole roof again'],
  ['[Part] 44 Text of [part] 44 with some words. [Part] [45] Text', '… some words. Part 45 Text'],
  ['read {"path":"[roof].md","limit":9} Fine.', 'read path: roof.md limit: 9 Fine.'],
  ['dark rooms"},{"label":"Red","description":"Warm, more [contrast] than', '… Warm, more contrast than'],
])('%s', (excerpt, shown) => {
  expect(aroundWords(excerpt)).toBe(shown)
})
