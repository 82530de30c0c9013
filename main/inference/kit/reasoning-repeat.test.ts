import { expect, test } from 'vitest'
import { reasoningRepeatLevel } from './reasoning-repeat.ts'

const a = 'I should look at line 12 of the parser first.'
const b = 'Now the tests have to be run again, all of them.'
const c = 'The settings page needs another look, I think.'
const paragraph = `${a} `.repeat(3)

test.each([
  [[a], 0],
  [[a, b], 0],
  [[a, a.replace('12', '13')], 2],
  [[a, b, a], 1],
  [[a, b, a, c, a], 2],
  [[a, b, b, c, b, c, c.toUpperCase()], 2],
  [[`${paragraph}\n\n${b}`, c, `${c}\n\n${paragraph}`], 1],
  [['ok', 'ok'], 0],
])('thoughts %#', (thoughts, level) => {
  const messages = thoughts.flatMap((reasoning_content) => [{ role: 'assistant', reasoning_content }, { role: 'tool' }])
  expect(reasoningRepeatLevel(messages)).toBe(level)
})
