/*
 * Shows each refusal to both `lastRefusal` and `isTooLong`, which have to agree on a single
 * reason: the files, the length or neither of them.
 */
import { expect, test } from 'vitest'
import { isTooLong } from '../compaction/window.ts'
import type { StoredMessage } from '../parts.ts'
import { lastRefusal } from './refused-files.ts'

test.each([
  [400, 'Could not process image', 'files'],
  [400, 'The PDF specified was not valid.', 'files'],
  [400, 'This document is protected by a password.', 'files'],
  [413, 'Request Entity Too Large', 'files'],
  [400, 'Unknown field "tools". See the documentation.', undefined],
  [400, 'input length and `max_tokens` exceed context limit: 190000 + 20000 > 200000', 'length'],
  [400, 'max_tokens: 16384 exceeds the maximum of 8192 for this model', undefined],
  [400, 'The prompt has 9000 tokens, which exceeds the limit of 8192.', 'length'],
  [422, '`inputs` tokens + `max_tokens` must be <= 8193. Given: 7000 `inputs` tokens and 2048 `max_tokens`', 'length'],
])('a refusal with status %i tells what was too much: %s', (status, message, reason) => {
  // In a transcript of one message, index 0 means that it was refused for its files, and -1 that
  // it wasn't. The cast allows leaving out fields that don't matter here.
  const refusal = { type: 'assistant', error: { status, message } } as StoredMessage
  expect([lastRefusal([refusal]) === 0, isTooLong({ status, message })]).toEqual([
    reason === 'files',
    reason === 'length',
  ])
})
