/*
 * Checks that serialised values and conversation digests change only when something that matters
 * does. Member order, undefined members and message ids must make no difference, while changed
 * content must.
 */
import { expect, test } from 'vitest'
import type { ModelMessage } from '#platform/engine/index.ts'
import { computeMessagePrefixDigest, stableSerialize } from './prefix-digest.ts'

test('equal values give equal texts, whatever the order of their members', () => {
  expect(stableSerialize({ b: [1, null, undefined], a: { d: 'x', c: undefined } })).toBe(
    '{"a":{"d":"x"},"b":[1,null,null]}',
  )
  expect(stableSerialize({ id: 1, a: { createdAt: 2, b: 3 } }, { dropVolatile: true })).toBe('{"a":{"b":3}}')
})

test('the beginning of a conversation has a name that lasts while it grows', () => {
  const user = (text: string, id?: string): ModelMessage => ({ id, role: 'user', content: text })
  const image = (data: string): ModelMessage => {
    const uri = `data:image/png;base64,${data}`
    return { role: 'user', content: [{ type: 'file', uri, mime: 'image/png', name: 'a' }] }
  }
  const name = computeMessagePrefixDigest([user('a'), user('b')])
  expect(name).toMatch(/^[0-9a-f]{24}$/)
  expect(computeMessagePrefixDigest([user('a', '1'), user('b', '2'), user('c')], 2)).toBe(name)
  expect(computeMessagePrefixDigest([user('a'), user('c')])).not.toBe(name)
  // A count beyond the end means all messages, so 9 names the same two.
  expect(computeMessagePrefixDigest([user('a'), user('b')], 9)).toBe(name)

  // Far above the length that is written in full. The two images differ in their last character
  // alone, which lies in the part of a data URL that is still read.
  const long = 'A'.repeat(1_000_000)
  const [one, other, again] = [`${long}x`, `${long}y`, `${long}x`].map((data) =>
    computeMessagePrefixDigest([image(data)]),
  )
  expect(other).not.toBe(one)
  expect(again).toBe(one)
})
