/*
 * Checks how raw service messages turn into the lines and actions of a conversation. Each message
 * passes as JSON through the reader, and the resulting events are folded in order from an empty
 * conversation with the clock held at 0. Sound events are dropped on the way because the fold
 * doesn't take them.
 */
import { expect, test } from 'vitest'
import type { CallEvent } from './call.ts'
import { type Conversation, hear, newConversation } from './conversation.ts'
import { readServerMessage } from './protocol.ts'

/** The conversation after these messages of the service. */
const after = (...messages: object[]): Conversation =>
  messages
    .flatMap((message): readonly CallEvent[] =>
      readServerMessage(JSON.stringify(message)).filter((event) => event.kind !== 'sound'),
    )
    .reduce((conversation, event) => hear(conversation, event, 0), newConversation)
const content = (serverContent: object) => ({ serverContent })
const interim = (text: string) => content({ interimInputTranscription: { text } })
const heard = (text: string) => content({ inputTranscription: { text } })
const said = (text: string) => content({ outputTranscription: { text } })
const linesOf = ({ lines }: Conversation) => lines.map(({ role, text }) => `${role}: ${text}`)

// Whether a text replaces or extends the open line depends on its start: "One, two." begins with
// "One" and replaces it, while "two." doesn't begin with "One, " and is appended.
test.each([
  ['an interim text is replaced', [interim('Hell'), interim('Hello'), heard('Hello there')], ['user: Hello there']],
  ['pieces are joined', [said('One, '), said('two.')], ['assistant: One, two.']],
  ['a text that comes anew counts once', [said('One'), said('One, two.')], ['assistant: One, two.']],
  [
    'a turn ends a line',
    [said('One.'), content({ turnComplete: true }), said('Two.')],
    ['assistant: One.', 'assistant: Two.'],
  ],
  [
    'thoughts are not said',
    [content({ modelTurn: { parts: [{ text: 'Hm', thought: true }, { text: 'Yes' }] } })],
    ['assistant: Yes'],
  ],
  ['what is no message says nothing', [{ serverContent: 3 }, { toolCall: { functionCalls: ['?'] } }], []],
])('%s', (_, messages, lines) => {
  expect(linesOf(after(...messages))).toEqual(lines)
})

test('a tool call that is withdrawn counts as cancelled', () => {
  const calls = ['a', 'b'].map((id) => ({ id, name: 'open_view' }))
  const { actions, activity } = after({ toolCall: { functionCalls: calls } }, { toolCallCancellation: { ids: ['a'] } })
  // Withdrawing a call changes its action alone, so the activity set by the calls stays.
  expect(activity).toBe('thinking')
  expect(actions.map(({ id, status, title }) => [id, status, title])).toEqual([
    ['a', 'cancelled', 'Open view'],
    ['b', 'running', 'Open view'],
  ])
})

test('only the newest hundred lines are kept', () => {
  // Without the turn's end after each text, all 130 would be joined into one line.
  const talk = Array.from({ length: 130 }, (_, index) => [said(`${index}.`), content({ turnComplete: true })])
  const { lines } = after(...talk.flat())
  expect([lines.length, lines.at(-1)?.text]).toEqual([100, '129.'])
})
