/*
 * Checks that a pattern taken from one parsed chunk recognises a later line with other words, and
 * turns away lines whose words are empty, escaped or surrounded by different JSON.
 */
import { expect, test } from 'vitest'
import { classifyStreamDelta, deltaLike, patternOf } from './stream-delta.ts'

const line = (delta: object, more = {}) => `data: ${JSON.stringify({ choices: [{ index: 0, delta }], ...more })}`

const said = 'And so on, for longer than a piece'

test('a chunk that differs from the last one in its words alone is read without parsing, and all others are parsed', () => {
  const first = line({ content: 'word' })
  const pattern = patternOf(first, classifyStreamDelta(JSON.parse(first.slice(5)))!)!
  const text = { isReasoning: false, isToolCall: false }
  // The words are cut to their first 20 characters, here "And so on, for longe".
  expect(deltaLike(pattern, line({ content: said }))).toEqual({ ...text, piece: said.slice(0, 20) })
  for (const other of [
    line({ content: '' }),
    line({ content: 'two\nlines' }),
    line({ content: 'a', role: 'b' }),
    line({ reasoning_content: 'word' }),
    line({ content: 'word' }, { usage: { completion_tokens: 1 } }),
    'data: [DONE]',
  ])
    expect(deltaLike(pattern, other), other).toBeUndefined()

  // The words stand there twice, or otherwise than they are written here.
  expect(patternOf(line({ content: 'content' }), { ...text, piece: 'content' })).toBeUndefined()
  // String.raw keeps the escape as six characters, while JSON.stringify writes the letter itself,
  // so the piece isn't found in the line and no pattern comes of it.
  expect(patternOf(String.raw`data: {"delta":{"content":"\u00e9"}}`, { ...text, piece: 'é' })).toBeUndefined()
})
