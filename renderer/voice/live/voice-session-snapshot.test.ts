/*
 * Plays events through `hear` and checks the conversation that comes out. Where the wording of the
 * service matters, the cases begin with its raw messages, which `geminiDirect` reads, so they
 * cover the reader and the snapshot together. Where times or the results of tools matter, the
 * events are passed on directly.
 */
import { expect, test } from 'vitest'
import { geminiDirect } from './gemini-direct.ts'
import type { VoiceSessionEvent } from './gemini-live-voice-session.ts'
import { endAction, hear, nameEnd, newConversation, type VoiceSessionSnapshot } from './voice-session-snapshot.ts'

/** The conversation after these messages of the service. */
const after = (...messages: object[]): VoiceSessionSnapshot =>
  messages
    .flatMap((message): readonly VoiceSessionEvent[] =>
      geminiDirect.read(JSON.stringify(message)).filter((event) => event.kind !== 'audio_chunk'),
    )
    .reduce((conversation, event) => hear(conversation, event, 0), newConversation)
const content = (serverContent: object) => ({ serverContent })
const interim = (text: string) => content({ interimInputTranscription: { text } })
const heard = (text: string) => content({ inputTranscription: { text } })
const said = (text: string) => content({ outputTranscription: { text } })
const linesOf = ({ transcripts }: VoiceSessionSnapshot) => transcripts.map(({ role, text }) => `${role}: ${text}`)

// Whether a text is joined or takes the place of the line depends on how it begins. 'One, two.'
// starts with the line 'One' and replaces it, whereas 'two.' does not start with 'One, ' and is
// added to it.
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
])('%s', (_, messages, transcripts) => {
  expect(linesOf(after(...messages))).toEqual(transcripts)
})

test('a tool call that is withdrawn counts as cancelled', () => {
  const calls = ['a', 'b'].map((id) => ({ id, name: 'open_view' }))
  const { actions, activity } = after({ toolCall: { functionCalls: calls } }, { toolCallCancellation: { ids: ['a'] } })
  // Withdrawing a call changes its action and nothing else, so the activity stays as the call has
  // set it.
  expect(activity).toBe('thinking')
  expect(actions.map(({ id, status, title }) => [id, status, title])).toEqual([
    ['a', 'cancelled', 'Open View'],
    ['b', 'running', 'Open View'],
  ])
})

test('only the newest hundred transcripts are kept', () => {
  const talk = Array.from({ length: 130 }, (_, index) => [said(`${index}.`), content({ turnComplete: true })])
  const { transcripts } = after(...talk.flat())
  expect([transcripts.length, transcripts.at(-1)?.text]).toEqual([100, '129.'])
})

test('counts from the last word to the first sound of the answer', () => {
  // The speech at 1000 starts the count, and the silence at 1500 changes only the level. The sound
  // at 1800 gives 1800 - 1000 = 800 and clears the start, so the one at 1900 finds nothing to
  // count from.
  const events: [VoiceSessionEvent, number][] = [
    [{ kind: 'listening', level: 0.5, isSpeech: true }, 1000],
    [{ kind: 'listening', level: 0.01, isSpeech: false }, 1500],
    [{ kind: 'speaking', level: 0.5 }, 1800],
    [{ kind: 'speaking', level: 0.5 }, 1900],
  ]
  expect(events.reduce((heard, [event, now]) => hear(heard, event, now), newConversation).ttfaMs).toBe(800)
})

test('only a coding chat that the assistant has begun is over with its turn', () => {
  const calls = ['start_coding_chat', 'open_view'].map((name) => ({ id: name, name, args: {} }))
  const begun = hear(newConversation, { kind: 'tool_call', calls }, 0)
  // Both actions get the same chat as their target, so only the name of the tool can tell them
  // apart. This has to come before `nameEnd`, because an action that has just begun has no target
  // and would not be found.
  const done = calls.reduce(
    (left, { id }) => endAction(left, id, { status: 'done', summary: 'Done', targetConversationId: 'chat' }),
    begun,
  )
  expect(nameEnd(done, 'chat').actions.map(({ summary }) => summary)).toEqual(['Ended', 'Done'])
})
