/*
 * Checks which sentence a person gets to read out of an error: from JSON, from a page of a server
 * in between, or from plain text.
 */
import { expect, test } from 'vitest'
import { encodeHttpErrorString, extractErrorText } from './error-text.ts'

// Blank and null fields are passed over, and JSON without a sentence is shown whole.
test.each([
  ['{"error":{"message":" Gone "},"detail":"x"}', 'Gone'],
  ['{"error":" ","message":null,"detail":"Too many"}', 'Too many'],
  [' {no json ', '{no json'],
  ['{"code":1}', '{"code":1}'],
  ['  ', ''],
  ['<html><head><title>502 Bad Gateway</title></head><body>nginx</body></html>', '502 Bad Gateway'],
])('a person reads of %j: %j', (text, sentence) => {
  expect(extractErrorText(text)).toBe(sentence)
})

test('a failed call to the cloud tells its message', () => {
  // Goes through encoding and back, so both sides must agree on the prefix.
  const text = encodeHttpErrorString({ method: 'POST', url: '/x', message: 'No such team', timestamp: '' })
  expect(text).toMatch(/^__VX_ERR__:\{"kind":"vx_http_error","method"/)
  expect(extractErrorText(text)).toBe('No such team')
})
