/*
 * Checks with pairs of address and expected path what `linkedFile` cuts off, decodes or refuses.
 */
import { expect, test } from 'vitest'
import { linkedFile } from './linked-file.ts'

// In `100%.txt` the percent sign stays, as no two hex digits follow it, while `%20` becomes a
// blank.
test.each([
  ['README.md', 'README.md'],
  ['./src/a.ts:12', 'src/a.ts'],
  ['a.ts:12-20', 'a.ts'],
  ['/work/my%20notes/100%.txt#L12', '/work/my notes/100%.txt'],
  ['My%20notes/%231.txt#L12-L20', 'My notes/#1.txt'],
  ['C:\\work\\a.ts:12', 'C:\\work\\a.ts'],
  ['Invoice #12.pdf', 'Invoice #12.pdf'],
  ['Invoice #12.pdf#page=2', 'Invoice #12.pdf'],
  ['docs/Makefile#all', 'docs/Makefile'],
  ['README.md#node.js', 'README.md'],
  ['#node.js', null],
  ['https://a.b/c.ts:12', null],
  ['mailto:a@b.c', null],
  ['tel:112', null],
])('%s leads to the file %s', (url, file) => {
  expect(linkedFile(url)).toBe(file)
})
