/*
 * Checks which pieces of a text count as exact identifiers, in what order they come, and where the
 * two limits stop the search.
 */
import { expect, test } from 'vitest'
import { extractExactIdentifiers } from './exact-identifiers.ts'

test('what can only be quoted, never told in other words', () => {
  const text = `Commit 3f9a2c1 changes src/a.ts, sets PORT=8080 and MAX_SIZE for ABC-12; see "3f9a2c1". It is 12 or 4096 long.`
  const all = ['3f9a2c1', 'src/a.ts', 'PORT=8080', 'MAX_SIZE', 'ABC-12', '4096']
  // Order of first appearance, with the second 3f9a2c1 dropped; 12 is shorter than four
  // characters.
  expect(extractExactIdentifiers(text)).toEqual(all)
  expect(extractExactIdentifiers(text, { maxCount: 2 })).toEqual(all.slice(0, 2))
  // Each find costs its length plus 2, and 16 must stay free: after 9 and 10 the sum is 19, and 19
  // + 16 passes 30.
  expect(extractExactIdentifiers(text, { maxChars: 30 })).toEqual(all.slice(0, 2))
})

test('names keep their letters, also where no blanks stand around them', () => {
  const text = 'Siehe Übersicht.md und отчёт/май.txt; 設定はsrc/sum.jsを見て。{"path":"概要.md"}'
  expect(extractExactIdentifiers(text)).toEqual(['Übersicht.md', 'отчёт/май.txt', 'src/sum.js', '概要.md'])
})
