import { expect, test } from 'vitest'
import { firstHttpsUrl } from './web-reader.ts'

test.each([
  ['See https://www.example.com/a/?q=1.', 'https://www.example.com/a/?q=1', 'example.com/a'],
  ['(https://example.com/b_(c)).', 'https://example.com/b_(c)', 'example.com/b_(c)'],
  [
    'https://me:pw@example.com https://localhost https://10.0.0.1 HTTPS://Example.org/',
    'https://example.org/',
    'example.org',
  ],
  [`https://example.com/${'x'.repeat(40)}`, `https://example.com/${'x'.repeat(40)}`, `example.com/${'x'.repeat(31)}…`],
  ['http://example.com and https://', undefined, undefined],
])('%s', (text, url, displayPath) => {
  expect(firstHttpsUrl(text) ?? {}).toEqual(url ? { url, displayPath } : {})
})
