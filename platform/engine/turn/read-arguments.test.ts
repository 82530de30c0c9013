/*
 * Checks which arguments are read, which count as cut off and which are reported as invalid.
 */
import { expect, test } from 'vitest'
import { incompleteArguments, readArguments } from './read-arguments.ts'

test('arguments are read as models write them, or it is said what is wrong with them', () => {
  expect(readArguments('list', ' ')).toEqual({})
  expect(readArguments('write', '{"content": "a\n\tb \\"c\\""\n}')).toEqual({ content: 'a\n\tb "c"' })
  // An unclosed text with 200,000 escaped quotes: a pattern that backtracks would hang on it.
  const long = `{"content": "${'<a href=\\"b\\">'.repeat(100_000)}`
  for (const cutOff of ['{"path": "a', '{"path": "a\\', '{"path": "a"', '{"paths": ["a"', long]) {
    expect(readArguments('read', cutOff)).toBe(incompleteArguments)
  }
  expect(readArguments('read', "{path: 'a'}")).toMatch(/^Invalid arguments for read: Expected property name/)
  // Parsing fails at position 19, so the excerpt, at most 30 characters long, starts at the
  // beginning.
  expect(readArguments('say', '{"text": "He said "no"."}')).toMatch(/, behind {"text": "He said "$/)
  expect(readArguments('read', '["a"]')).toBe('Invalid arguments for read: Expected a JSON object.')
})
