/*
 * Feeds hand-written chunks to `collectAnswer` and checks the pieces it tells on the way, as well
 * as what `end` returns or throws. Each case makes a collector of its own, because calls, metadata
 * and the finish reason build up inside it. Chunks go in through `take` in the order of a stream,
 * mostly with a finish reason last, as `end` throws without one unless the answer has grown too
 * long.
 */
import { expect, test } from 'vitest'
import type { Json } from '../contract/common.ts'
import { collectAnswer } from './answer.ts'

/** Two calls of `read`, the way different providers write them. */
const dialects: Record<string, Json[]> = {
  'index without id after the first delta': [
    { index: 0, id: 'a', function: { name: 'read', arguments: '{"path":' } },
    { index: 1, id: 'b', function: { name: 'read', arguments: '{"path":"2"}' } },
    { index: 0, function: { arguments: '"1"}' } },
  ],
  'no index': [
    { id: 'a', function: { name: 'read', arguments: '{"path":' } },
    { function: { arguments: '"1"}' } },
    { id: 'b', function: { name: 'read', arguments: '{"path":' } },
    { id: 'b', function: { arguments: '"2"}' } },
  ],
  'the same index for both': [
    { index: 0, id: 'a', function: { name: 'read', arguments: '{"path":"1"}' } },
    { index: 0, id: 'b', function: { name: 'read', arguments: '{"path":' } },
    { index: 0, id: '', function: { name: null, arguments: '"2"}' } },
  ],
  'a new id with every delta': [
    { index: 0, id: 'a', function: { name: 'read' } },
    { index: 0, id: 'x', function: { arguments: '{"path":"1"}' } },
    { index: 1, id: 'b', function: { name: 'read' } },
    { index: 1, id: 'y', function: { arguments: '{"path":"2"}' } },
  ],
  'arguments before the name': [
    { index: 0, id: 'a', function: { arguments: '{"path":' } },
    { index: 0, function: { name: 'read', arguments: '"1"}' } },
    { index: 1, id: 'b', function: { name: 'read', arguments: '{"path":"2"}' } },
  ],
  'arguments as a record': [
    { id: 'a', function: { name: 'read', arguments: { path: '1' } } },
    { id: 'b', function: { name: 'read', arguments: { path: '2' } } },
  ],
}

test.each(Object.entries(dialects))('tool calls: %s', (_, deltas) => {
  const calls: Record<string, string> = {}
  // A second `call` piece for the same id would wipe the arguments gathered so far, and arguments
  // told before their call would begin with "undefined". So the final comparison also proves that
  // each call is announced once, and first.
  const answer = collectAnswer('msg_00000001', (piece) => {
    if (piece.type === 'call') calls[piece.id] = `${piece.name} `
    if (piece.type === 'arguments') calls[piece.id] += piece.delta
  })
  for (const delta of deltas) answer.take({ choices: [{ delta: { tool_calls: [delta] } }] })
  answer.take({ choices: [{ delta: {}, finish_reason: 'stop' }] })
  // The provider said `stop`, but a collected call outweighs any reason other than `length` and
  // `content_filter`.
  expect(answer.end().finish).toBe('tool_calls')
  // The suffix is the last eight characters of the message's id.
  expect(calls).toEqual({ a_00000001: 'read {"path":"1"}', b_00000001: 'read {"path":"2"}' })
})

// A missing id is made from the call's position, giving `call1` and `call2`. An id already taken
// gets the position appended, so the second `a` becomes `a2`.
test.each([
  { given: [{}, {}], made: ['call1_00000001', 'call2_00000001'] },
  {
    given: [
      { index: 0, id: 'a' },
      { index: 1, id: 'a' },
    ],
    made: ['a_00000001', 'a2_00000001'],
  },
])('calls with $given get an id each', ({ given, made }) => {
  const ids: string[] = []
  const answer = collectAnswer('msg_00000001', (piece) => piece.type === 'call' && ids.push(piece.id))
  const calls = given.map((fields) => ({ ...fields, function: { name: 'read', arguments: '{}' } }))
  // A whole completion has `message` where a stream has `delta`, and both take the same path.
  answer.take({ choices: [{ message: { content: null, tool_calls: calls }, finish_reason: 'eos' }] })
  expect(answer.end().finish).toBe('tool_calls')
  expect(ids).toEqual(made)
})

test('a text that comes as a list', () => {
  const said: unknown[] = []
  const answer = collectAnswer('msg_00000001', (piece) => said.push(piece))
  const content: Json = [
    { type: 'thinking', thinking: [{ type: 'text', text: 'Hm.' }] },
    { type: 'text', text: 'Hi' },
    { type: 'text', text: '!' },
  ]
  // The two texts are joined before they are told, hence one piece `Hi!`. The thought goes first.
  answer.take({ choices: [{ message: { content }, finish_reason: 'stop' }] })
  expect(said).toEqual([
    { type: 'reasoning', delta: 'Hm.' },
    { type: 'text', delta: 'Hi!' },
  ])
})

// None of these chunks throws in `take`: the first unreadable value is only remembered. `end`
// throws for it because no bytes and no calls were collected, even though a finish reason did
// arrive.
test.each<Json>([
  'Hello.',
  { choices: 'Hello.' },
  { choices: ['Hello.'] },
  { choices: [{ delta: 'Hello.' }] },
  { choices: [{ delta: { reasoning: 7 } }] },
  { choices: [{ delta: { tool_calls: 'read' } }] },
])('an answer of which nothing can be read has failed: %j', (chunk) => {
  const answer = collectAnswer('msg_00000001', () => {})
  answer.take(chunk)
  answer.take({ choices: [{ delta: {}, finish_reason: 'stop' }] })
  expect(answer.end).toThrow("The model's answer can't be read: ")
})

// A textual code ends up in `type`, a numeric one in `status`. The first case has no error field
// at all: its finish reason is matched by `faults`, in any case and at any place in the string.
test.each<[Json, object]>([
  [{ choices: [{ delta: {}, finish_reason: 'function_call_filter: MALFORMED_FUNCTION_CALL' }] }, { network: true }],
  [{ error: { message: 'Sorry', code: 'server_error' } }, { type: 'server_error', message: 'Sorry' }],
  [{ error: { message: 'Busy', code: 503 } }, { status: 503 }],
])('a fault that is told in mid-answer fails it: %j', (chunk, failure) => {
  const answer = collectAnswer('msg_00000001', () => {})
  answer.take({ choices: [{ delta: { content: 'Hi' } }] })
  // `take` itself throws, so the caller learns of the fault without waiting for `end`, though `Hi`
  // has already been told.
  expect(() => answer.take(chunk)).toThrow(expect.objectContaining(failure))
})

// An error counts only if one of its values is truthy, so an empty message with code 0 is none.
// The finish reason from the chunk before is kept.
test.each<Json>([
  { error: null, usage: {} },
  { choices: [], error: {} },
  { choices: [], error: { message: '', code: 0 } },
])('a good answer may end with %j', (chunk) => {
  const answer = collectAnswer('msg_00000001', () => {})
  answer.take({ choices: [{ delta: { content: 'Hi' }, finish_reason: 'stop' }] })
  answer.take(chunk)
  expect(answer.end().finish).toBe('stop')
})

test('an answer without an end is cut off', () => {
  const answer = collectAnswer('msg_00000001', () => {})
  const chunk = { choices: [{ delta: { content: 'x'.repeat(1_000_000) } }] }
  // The limit is 2,000,000 bytes and may be reached but not passed: the second chunk lands exactly
  // on it, the third exceeds it. No chunk has a finish reason, so `length` comes from the
  // collector.
  expect([1, 2, 3].map(() => answer.take(chunk))).toEqual([false, false, true])
  expect(answer.end().finish).toBe('length')
})

test('unknown fields add up', () => {
  const answer = collectAnswer('msg_00000001', () => {})
  const deltas: Json[] = [
    { role: 'assistant', content: '', refusal: null, details: ['a'], google: { a: 1 }, version: 1 },
    { details: ['b'], google: { b: 2 }, version: 2 },
    JSON.parse('{ "__proto__": { "polluted": true } }'),
  ]
  for (const delta of deltas) answer.take({ choices: [{ delta }] })
  // A choice with neither delta nor message is accepted here because earlier ones had a message.
  // As the very first chunk it would throw.
  answer.take({ choices: [{ finish_reason: 'stop' }] })
  // Lists grow, records merge, and the later version replaces the earlier. The null refusal leaves
  // no key, and role and content aren't metadata.
  expect(answer.end().providerMetadata).toEqual({ details: ['a', 'b'], google: { a: 1, b: 2 }, version: 2 })
  // `JSON.parse` makes `__proto__` an own key, which a literal wouldn't. `merge` has to look up
  // own keys only, or it would descend into the prototype that all plain objects share.
  expect({}).not.toHaveProperty('polluted')
})

// Tags may be split anywhere between chunks, and line breaks around them vanish. A tag after other
// text stays text, as in the third case.
test.each([
  [['<thi', 'nk>\nHm', 'm</th', 'ink>\n', '\nYes'], { thought: 'Hmm', text: 'Yes' }],
  [['<think>Hmm'], { thought: 'Hmm', text: '' }],
  [['<', 'b>Use <think>'], { thought: '', text: '<b>Use <think>' }],
  [['<'], { thought: '', text: '<' }],
])('thoughts that a server leaves in the text: %j', (pieces, expected) => {
  const said = { thought: '', text: '' }
  const answer = collectAnswer('msg_00000001', (piece) => {
    if (piece.type === 'reasoning') said.thought += piece.delta
    if (piece.type === 'text') said.text += piece.delta
  })
  for (const content of pieces) answer.take({ choices: [{ delta: { content } }] })
  answer.take({ choices: [{ delta: {}, finish_reason: 'stop' }] })
  // Needed before the comparison, since `end` tells whatever text was still held back, such as a
  // lone `<`.
  answer.end()
  expect(said).toEqual(expected)
})
