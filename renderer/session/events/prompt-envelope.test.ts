/*
 * Checks which part of a prompt counts as the person's own words.
 */
import { expect, test } from 'vitest'
import { stripPromptEnvelope } from './prompt-envelope.ts'

/**
 * Its header holds a "User message:" of its own, which must lose to the one after a blank line.
 */
const coordinator = '[Vantrel Project Coordinator: Website]\nUser message: not yet'

test.each([
  ['  Hello', '  Hello'],
  [`${coordinator}\r\n\r\nUser message: Hello`, 'Hello'],
  ['[Vantrel Project Coordinator]\nUser message:\tHello', 'Hello'],
  [`${coordinator}\n\nUser message: [plan first before modifying files] \nHello`, 'Hello'],
  ['[Vantrel Project Coordinator] Hello', '[Vantrel Project Coordinator] Hello'],
])('%j says %j', (prompt, words) => {
  expect(stripPromptEnvelope(prompt)).toBe(words)
})
