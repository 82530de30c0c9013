/*
 * Checks how conversationMessages turns a stored transcript into the messages of a chat. One long
 * transcript holds several ways in which a reply can end, and its messages are compared in one go;
 * shortened by its last answer, it shows what follows a prompt without a reply. A second test
 * builds tool calls that were broken off and looks at their activity.
 */
import { expect, test } from 'vitest'
import type { AssistantMessage, EngineSessionMessage } from '#platform/engine/index.ts'
import { recallHeading } from '#shared/text/prompt-context.ts'
import { conversationMessages } from './conversation-messages.ts'

const at = (created: number) => ({ time: { created } })
const answer = (id: string, text: string, created: number): AssistantMessage => ({
  type: 'assistant',
  id,
  agent: 'build',
  model: { providerID: 'vantrel', id: 'google/gemini-4-neon' },
  content: [{ type: 'text', text }],
  parts: [{ type: 'text', text }],
  ...at(created),
})
const image = { uri: 'data:image/png;base64,AAAA', source: { type: 'inline' }, name: 'a.png' } as const

/**
 * The times serve to work out durations: the prompt u2 at 5 ends the reply a1 begun at 2, hence
 * its durationMs of 3. No idle message stands between them, so a1 gets its ending from its own
 * finish.
 */
const transcript: EngineSessionMessage[] = [
  {
    type: 'user',
    id: 'u1',
    text: 'Look.\n\n<attached_context>\n[Attached Documents]\nTrees.\n</attached_context>',
    files: [image],
    ...at(1),
  },
  { ...answer('a1', 'I look', 2), finish: 'interrupted' },
  { type: 'user', id: 'u2', text: `Faster!\n\n${recallHeading}\n- The fence is old.`, ...at(5) },
  answer('a2', 'Trees.', 6),
  { type: 'idle', id: 'i1', outcome: 'interrupted', ...at(9) },
  { type: 'synthetic', id: 's1', text: 'It is done.', metadata: { source: 'subagent' }, ...at(20) },
  answer('a3', 'The fence stands.', 21),
  { type: 'idle', id: 'i2', outcome: 'succeeded', ...at(22) },
  { type: 'user', id: 'u3', text: 'Why?', ...at(23) },
  { ...answer('a5', 'Because', 24), error: { message: 'No credits.' } },
  { type: 'idle', id: 'i3', outcome: 'failed', ...at(25) },
  { type: 'user', id: 'u5', text: 'Again!', ...at(26) },
  { type: 'idle', id: 'i4', outcome: 'failed', error: { message: 'No model.' }, ...at(27) },
  { type: 'user', id: 'u6', text: 'More!', ...at(28) },
  { ...answer('a6', 'More and', 28), finish: 'length' },
  { type: 'idle', id: 'i5', outcome: 'succeeded', ...at(29) },
  { type: 'user', id: 'u4', text: 'And now?', ...at(30) },
  answer('a4', 'Now ', 31),
]

test('a stored transcript reads as it was shown', () => {
  const messages = conversationMessages(transcript, { isRunning: true })
  // Stands without a provider before it, which replyMessage leaves out only for cloudProviderId.
  const model = 'google/gemini-4-neon'
  // The idle messages yield no entry of their own, save i4: it carries an error, and no answer
  // precedes it in its turn. The answer a6 stays "length" though its turn succeeded, and a4 has no
  // ending because the run goes on.
  expect(messages).toMatchObject([
    { id: 'u1', text: 'Look.', attachments: [{ name: 'a.png', mimeType: 'image/png', data: 'AAAA' }] },
    { id: 'a1', text: 'I look', ending: 'interrupted', durationMs: 3, model },
    { id: 'u2', text: 'Faster!' },
    { id: 'a2', text: 'Trees.', ending: 'interrupted' },
    { id: 'msg-wakeup-a3', text: 'The fence stands.', ending: 'finished' },
    { id: 'u3', text: 'Why?' },
    { id: 'a5', text: 'Because', ending: 'error', errorText: 'No credits.' },
    { id: 'u5', text: 'Again!' },
    { id: 'i4', text: '', ending: 'error', errorText: 'No model.' },
    { id: 'u6', text: 'More!' },
    { id: 'a6', text: 'More and', ending: 'length' },
    { id: 'u4', text: 'And now?' },
    { id: 'a4', text: 'Now ', ending: null, streaming: true },
  ])

  // Without a4 the prompt u4 comes last, so a reply with no text is added that starts at the
  // prompt's time, 30. With isEnd false nothing is added, as more follows.
  const unanswered = transcript.slice(0, -1)
  const last = (options = {}) => conversationMessages(unanswered, options).at(-1)
  const reply = { role: 'assistant', text: '', startedAtMs: 30 }
  expect(last({ isRunning: true })).toMatchObject({ ...reply, ending: null, streaming: true })
  expect(last()).toMatchObject({ ...reply, ending: 'interrupted', streaming: false })
  expect(last({ isEnd: false })).toMatchObject({ id: 'u4' })
})

test.each(['Interrupted.', 'Interrupted by a restart.'])('a call that ends with "%s" has not failed', (message) => {
  const call = (name: string, input: object) => {
    const state = { status: 'error', input: { ...input }, error: { message } } as const
    return { type: 'tool', id: name, name, state, time: { created: 2 } } as const
  }
  // The output is to hold just the question texts, one to a line; the options are left out.
  const questions = [{ question: 'Which colour?', options: ['Red'] }, { question: 'How large?' }]
  const content = [call('shell', { command: 'make' }), call('question', { questions })]
  const [, reply] = conversationMessages([transcript[0]!, { ...answer('a1', '', 2), content }])
  expect(reply?.activity).toMatchObject([
    { command: 'make', exit: null, interrupted: true, output: '' },
    { command: 'question', interrupted: true, output: 'Which colour?\nHow large?' },
  ])
})
