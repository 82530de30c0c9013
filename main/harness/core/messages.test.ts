/*
 * Checks how messages of a model request are put in plain words, given notes and measured. One
 * conversation of a user, an assistant and a tool message serves both the plain-words test and the
 * search for the place of a note, so its order and length matter to both. The other tests build
 * their own messages.
 */
import { expect, test } from 'vitest'
import type { ModelMessage, ModelResult } from '#platform/engine/index.ts'
import { backgroundResult } from '#platform/engine/subagent/background-result.ts'
import { appendToolResultNote, lastUserOrToolIndex, messageLength, toPlainConversationMessages } from './messages.ts'

const toolMessage = (...results: ModelResult[]): ModelMessage => ({
  role: 'tool',
  content: results.map((result, index) => ({ type: 'tool-result', id: `c${index}`, name: 'read', result })),
})

/**
 * The tool message stands at index 2, which the test of `lastUserOrToolIndex` counts on.
 */
const conversation: ModelMessage[] = [
  {
    role: 'user',
    content: [
      { type: 'text', text: 'Look' },
      { type: 'text', text: 'twice.' },
    ],
  },
  {
    role: 'assistant',
    content: [
      { type: 'reasoning', text: 'Where?' },
      { type: 'text', text: 'I look.' },
      { type: 'tool-call', id: 'c0', name: 'read', input: { path: 'a' } },
    ],
  },
  toolMessage({ type: 'error', value: 'Gone.' }, { type: 'content', value: [{ type: 'text', text: 'Here.' }] }),
]

test('a conversation in plain words', () => {
  // Reasoning is dropped, and a call's input, being no text, is written as JSON.
  expect(toPlainConversationMessages(conversation)).toEqual([
    { role: 'user', text: 'Look\ntwice.' },
    { role: 'assistant', text: 'I look.', toolCalls: [{ name: 'read', args: '{"path":"a"}' }] },
    {
      role: 'tool',
      text: '',
      toolResults: [
        { name: 'read', text: 'Gone.', isError: true },
        { name: 'read', text: 'Here.', isError: false },
      ],
    },
  ])
})

test('what a subagent has found is no word of the person', () => {
  const found = {
    kind: 'subagent',
    id: 's',
    status: 'completed',
    description: 'Paper 1',
    text: 'Sleep\nhelps.',
  } as const
  // The wrapped report has the role of a user, but its opening tag is matched, and description and
  // text are joined by a colon.
  expect(toPlainConversationMessages([{ role: 'user', content: backgroundResult(found) }])).toEqual([
    { role: 'tool', text: '', toolResults: [{ name: 'subagent', text: 'Paper 1: Sleep\nhelps.', isError: false }] },
  ])
})

// Only the last result takes the note, and an error that gets one becomes a plain text result.
// Empty content gets no blank line before it.
test.each<[ModelMessage, ModelMessage]>([
  [
    { role: 'user', content: 'Go.' },
    { role: 'user', content: 'Go.\n\nnote' },
  ],
  [
    { role: 'user', content: '' },
    { role: 'user', content: 'note' },
  ],
  [toolMessage('a', 'b'), toolMessage('a', 'b\n\nnote')],
  [toolMessage({ type: 'error', value: 'b' }), toolMessage({ type: 'text', value: 'b\n\nnote' })],
])('a note goes to the end of %j', (message, noted) => {
  const before = structuredClone(message)
  expect(appendToolResultNote(message, 'note')).toEqual(noted)
  expect(message).toEqual(before) // it may be a part of the transcript
})

test('notes for the next answer go to the last words that are not the agent’s', () => {
  expect(lastUserOrToolIndex([...conversation, { role: 'assistant', content: 'Done.' }])).toBe(2)
  // Without a user or tool message the last index is taken, here 1 - 1 = 0.
  expect(lastUserOrToolIndex([{ role: 'assistant', content: 'Hello.' }])).toBe(0)
  expect(lastUserOrToolIndex([])).toBe(-1)
})

test('a message is as long as what a model has to read of it', () => {
  const picture = (bytes: number): ModelMessage => ({
    role: 'user',
    content: [{ type: 'file', mime: 'image/png', name: 'a', uri: `data:image/png;base64,${'a'.repeat(bytes)}` }],
  })
  // A hundredth of 300,000 is 3000, below the least of 6000, so both pictures count the same.
  expect(messageLength(picture(300_000)) - messageLength(picture(10))).toBe(0)
  expect(messageLength(picture(10))).toBeGreaterThan(6000)
  expect(messageLength(picture(2_000_000))).toBeGreaterThan(20_000)
  const [english, japanese] = ['birds', '鳥たち'].map((content) => messageLength({ role: 'user', content }))
  // Five bytes against three characters of three bytes each: 9 - 5 = 4.
  expect(japanese! - english!).toBe(4)
})
