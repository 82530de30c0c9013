/*
 * Sends hand-written texts through the envelope check and compares the verdicts, with the size
 * limit tried at exactly 262,144 bytes and at one byte more.
 */
import { expect, test } from 'vitest'
import { longestPanelMessage, validateMcpAppEnvelope } from './mcp-app-envelope.ts'

const call = (params: object) => JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'ui/message', params })

/** A call of so many bytes, written with characters that take two. */
const callOf = (bytes: number) => {
  // The empty call is plain ASCII, so its length of 67 is also its size in bytes. For 262,144
  // bytes, 262,077 remain: 131,038 times `é` and one `x` for the odd byte.
  const rest = bytes - call({ text: '' }).length
  return call({ text: 'é'.repeat(rest >> 1) + 'x'.repeat(rest & 1) })
}

test('a panel may send calls of a limited size', () => {
  const envelope = { jsonrpc: '2.0', id: 1, method: 'ui/message', params: { a: 1 } }
  expect(validateMcpAppEnvelope(call({ a: 1 }))).toMatchObject({ ok: true, envelope })
  expect(validateMcpAppEnvelope(callOf(longestPanelMessage))).toMatchObject({ byteLength: 262_144, ok: true })
})

// A reply without a method, a null id and params in a list are all valid JSON, so they fail by
// schema and not by parsing.
test.each([
  { payload: { method: 'x' }, reason: 'non_string_payload' },
  { payload: ' \n', reason: 'empty_payload' },
  { payload: callOf(longestPanelMessage + 1), reason: 'payload_exceeds_256kib' },
  { payload: '{', reason: 'invalid_json' },
  { payload: '{"jsonrpc":"2.0","id":1,"result":{}}', reason: 'schema_validation_failed' },
  { payload: '{"jsonrpc":"2.0","id":null,"method":"x"}', reason: 'schema_validation_failed' },
  { payload: '{"jsonrpc":"2.0","method":"x","params":[1]}', reason: 'schema_validation_failed' },
])('anything else is refused: $reason', ({ payload, reason }) => {
  expect(validateMcpAppEnvelope(payload)).toMatchObject({ ok: false, reason })
})
