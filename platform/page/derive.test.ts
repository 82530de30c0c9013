import { expect, test } from 'vitest'
import { derive, perItem } from './derive.ts'

test('a list derived from a growing transcript stays the same list until one of its entries changes', () => {
  const entry = perItem((message: { from: string; text: string }) => ({ prompt: message.text.trim() }))
  const prompts = derive((messages: ReadonlyArray<{ from: string; text: string }>) =>
    messages.filter(({ from }) => from === 'user').map(entry),
  )
  const question = { from: 'user', text: ' Why? ' }
  const first = prompts([question, { from: 'agent', text: 'Be' }])
  expect(first).toEqual([{ prompt: 'Why?' }])
  expect(prompts([question, { from: 'agent', text: 'Because' }])).toBe(first)
  expect(prompts([{ ...question, text: 'How?' }])).toEqual([{ prompt: 'How?' }])
})
