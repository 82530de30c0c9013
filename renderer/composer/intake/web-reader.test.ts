/*
 * Checks, without any network, which address is picked out of a prompt, how it is shortened for
 * display, and which sentence explains a failed read. Both tables call the functions directly,
 * with punctuation, quotes and several scripts around the addresses.
 */
import { expect, test } from 'vitest'
import { HttpJsonError } from '../../cloud/http-json.ts'
import { firstHttpsUrl, whyUnread } from './web-reader.ts'

// Text, address, display path. In the row of 40 letters the path has 12 + 40 = 52 characters, over
// the limit of 44, so 12 + 31 stay and the ellipsis is the 44th.
test.each([
  ['See https://www.example.com/a/?q=1.', 'https://www.example.com/a/?q=1', 'example.com/a'],
  ['(https://example.com/b_(c)).', 'https://example.com/b_(c)', 'example.com/b_(c)'],
  ['https://example.com/a_, https://example.com/b', 'https://example.com/a_', 'example.com/a_'],
  ["['https://example.com/a','https://example.com/b']", 'https://example.com/a', 'example.com/a'],
  ['„https://example.com/a“ und', 'https://example.com/a', 'example.com/a'],
  ['请看https://example.com/a，谢谢', 'https://example.com/a', 'example.com/a'],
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

test.each([
  [{ status: 502, body: '<html>Bad gateway' }, 'Failed to read URL (HTTP 502).'],
  [{ status: 422, body: '{"error":"This page needs a sign-in."}' }, 'This page needs a sign-in.'],
  [{ status: 0 }, 'Could not reach the cloud.'],
])('says why a page could not be read: %j', (answer, reason) => {
  // Every row carries the same message, yet it shows only where there is neither a readable body
  // nor a status above 0.
  expect(whyUnread(new HttpJsonError({ message: 'Could not reach the cloud.', ...answer }))).toBe(reason)
})
