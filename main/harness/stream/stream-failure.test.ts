/*
 * Checks how a broken answer is recognised by the words in its error, and which cut-off write is
 * then reported, both from a request's messages and from a transcript.
 */
import { expect, test } from 'vitest'
import type { EngineSessionMessage, ModelMessage } from '#platform/engine/index.ts'
import { findRetryableStreamFailure, isIncompleteStreamError } from './stream-failure.ts'

const cut = 'Model stream ended without finish_reason.'

test('a broken answer is known however deep its error lies', () => {
  expect(isIncompleteStreamError({ message: '', error: { message: cut } })).toBe(true)
  // The body is matched as plain text and never parsed, so the words may stand anywhere in it.
  expect(isIncompleteStreamError({ response: { status: 502, body: '{"type":"incomplete-stream"}' } })).toBe(true)
  expect(isIncompleteStreamError({ message: 'File not found.' })).toBe(false)
})

/** Calls with what came of them: "" for success. */
const results = (...calls: readonly [name: string, error: string][]): ModelMessage => ({
  role: 'tool',
  content: calls.map(([name, error]) => ({
    type: 'tool-result',
    id: 'c1',
    name,
    result: error ? { type: 'error', value: error } : { type: 'text', value: 'Done.' },
  })),
})

// The search runs from the end. A later edit that failed for another reason is passed over, one
// that succeeded ends the search, and a read counts for nothing. These messages have no id, so the
// key takes the position, `idx_0`.
test.each([
  [[results(['write', cut])], 'idx_0:c1'],
  [[results(['write', cut]), results(['edit', 'No match.']), results(['read', ''])], 'idx_0:c1'],
  [[results(['write', cut]), results(['edit', ''])], undefined],
  [[results(['read', cut])], undefined],
])('the last write that was cut off, %#', (messages, key) => {
  expect(findRetryableStreamFailure(messages)?.failureKey).toBe(key)
})

test('a write that was cut off, in a transcript', () => {
  const time = { created: 0 }
  const answer: EngineSessionMessage = {
    type: 'assistant',
    id: 'a1',
    agent: 'build',
    model: { providerID: 'test', id: 'small' },
    time,
    parts: [],
    content: [{ type: 'tool', id: 'c1', name: 'write', state: { status: 'streaming', raw: '{' }, time }],
    error: { message: cut },
  }
  // A call that is still streaming has no error of its own, so the message's error stands in for
  // it.
  expect(findRetryableStreamFailure([answer])).toEqual({ failureKey: 'a1:c1', toolName: 'write', errorText: cut })
  const compaction: EngineSessionMessage = { type: 'compaction', id: 'm1', summary: '', time }
  expect(findRetryableStreamFailure([answer, compaction])).toBeUndefined()
})
