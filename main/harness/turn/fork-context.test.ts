/*
 * Checks what a forked subagent is sent first, with a parent whose last message is a call still
 * waiting for its result. For the same model the parent's messages are repeated and completed; for
 * another they are flattened into one text.
 */
import { expect, test } from 'vitest'
import type { ModelMessage } from '#platform/engine/index.ts'
import { buildForkContextForSubagent } from './fork-context.ts'

const call: ModelMessage = {
  role: 'assistant',
  content: [
    { type: 'reasoning', text: 'Secret thought.' },
    { type: 'tool-call', id: '1', name: 'subagent', input: {} },
  ],
}
/**
 * Its id, 0, matches no call, so keeping only the last two messages must drop it and leave the
 * first message and the call.
 */
const result: ModelMessage = {
  role: 'tool',
  content: [{ type: 'tool-result', id: '0', name: 'read', result: 'Text.' }],
}
const messages: readonly ModelMessage[] = [
  { role: 'user', content: 'Fix it.' },
  { role: 'user', content: 'Old.' },
  result,
  call,
]
const parent = {
  providerID: 'a',
  modelID: 'M',
  system: [{ type: 'text' as const, text: 'You are …' }],
  tools: {},
  messages,
}
/**
 * The provider's capital and trailing space still match the parent's after trimming and
 * lowercasing, so the model's name alone decides the mode.
 */
const fork = (childModelID: string, forkTurns?: number) =>
  buildForkContextForSubagent({
    parent,
    childProviderID: 'A ',
    childModelID,
    childDirectivePrompt: ' Look. ',
    forkTurns,
  })

test('the same model goes on from what it was sent before', () => {
  const { messages: forked } = fork('m')
  expect(forked.slice(0, 4)).toEqual(messages)
  expect(forked[4]).toMatchObject({ role: 'tool', content: [{ id: '1' }] })
  expect(JSON.stringify(forked[5])).toContain('<fork_directive>\\nLook.\\n</fork_directive>')
  // No result stands without its call.
  expect(fork('m', 2).messages.slice(0, 2)).toEqual([messages[0], call])
})

test('another one reads what was said, but no thoughts', () => {
  const [told, ...others] = fork('other').messages
  expect(others).toEqual([])
  expect(JSON.stringify(told)).toMatch(/Fix it.*\[tool-result read: Text\.\].*\[tool-call subagent\]/)
  expect(JSON.stringify(told)).not.toContain('Secret')
})
