/*
 * Runs a table of links through the parser and compares the whole target each time, which pins
 * trimming, letter case, decoding, dropped empty parameters and the fall to `unknown`.
 */
import { expect, test } from 'vitest'
import { parseDeepLink } from './deep-link.ts'

test.each([
  [' /chat/abc ', { kind: 'conversation', conversationId: 'abc' }],
  ['VANTREL://chat/abc', { kind: 'conversation', conversationId: 'abc' }],
  ['vantrel://projects/p1/threads/t%201?x=1', { kind: 'project_thread', projectId: 'p1', conversationId: 't 1' }],
  ['vantrel://projects/p1/threads', { kind: 'project', projectId: 'p1' }],
  ['/settings', { kind: 'settings' }],
  ['vantrel://machines/100%#top', { kind: 'machine', hostId: '100%' }],
  ['vantrel://pair?code=%20A1%20&localOrigin=#a', { kind: 'pair', code: 'A1' }],
  ['vantrel://Chat/abc', { kind: 'unknown' }],
  ['vantrel://projects', { kind: 'unknown' }],
  ['https://chat/abc', { kind: 'unknown' }],
  ['', { kind: 'unknown' }],
])('%j', (link, target) => {
  // The comparison passes over keys that are undefined, so it doesn't tell a missing key from an
  // undefined one.
  expect(parseDeepLink(link)).toEqual(target)
})
