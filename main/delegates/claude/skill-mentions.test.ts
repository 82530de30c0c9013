/*
 * Checks both functions on the same texts: only a skill at the very beginning is rewritten, while
 * prices, paths and formulas count as no mention.
 */
import { expect, test } from 'vitest'
import { callLeadingSkill, mentionsSkill } from './skill-mentions.ts'

test.each([
  ['$review the tests', '/review the tests', true],
  ['Please $review, then go', 'Please $review, then go', true],
  ['It costs $5 or $a/b', 'It costs $5 or $a/b', false],
  ['$$ $x + y $$ is a sum', '$$ $x + y $$ is a sum', false],
])('%j', (text, sent, isMentioned) => {
  expect([callLeadingSkill(text), mentionsSkill(text)]).toEqual([sent, isMentioned])
})
