/*
 * Sends one stored transcript through `transcriptToMessages` and then `messagesToWire`, once for
 * the provider that gave the answers and once for another. The tests share the transcript and
 * differ in the provider's id and in what they override in the model's record. Comparing the two
 * shows what belongs to a provider alone and what any of them may read.
 */
import { expect, test } from 'vitest'
import { defaultModel, emptyProvider, type ModelRecord } from '../contract/plugin.ts'
import type { StoredMessage } from '../parts.ts'
import { messagesToWire } from './messages-to-wire.ts'
import { transcriptToMessages } from './transcript-to-messages.ts'

const time = { created: 0 }
const image = 'data:image/png;base64,AA=='
const answer = { type: 'assistant' as const, agent: 'build', model: { providerID: 'a', id: 'm' }, time }
/**
 * The superseded answer, the idle record and the synthetic message with an empty text leave no
 * trace on the wire. Neither does the PDF, because it is marked `inText`.
 */
const transcript: StoredMessage[] = [
  {
    type: 'user',
    id: 'msg_1',
    text: 'What is this?',
    files: [
      { uri: image, name: 'x.png', source: { type: 'inline' } },
      { uri: 'data:application/pdf;base64,AA==', name: 'x.pdf', source: { type: 'inline' }, inText: true },
    ],
    time,
  },
  { ...answer, id: 'msg_2', superseded: true, content: [{ type: 'text', text: 'I thi' }] },
  {
    ...answer,
    id: 'msg_3',
    providerMetadata: { reasoning_details: ['secret'] },
    content: [
      { type: 'reasoning', text: 'Compare them.' },
      { type: 'text', text: 'Let me see.' },
      {
        type: 'tool',
        id: 'c1',
        name: 'read',
        time,
        providerMetadata: { extra_content: 'signature' },
        state: {
          status: 'completed',
          input: { path: 'y.png' },
          content: [
            { type: 'text', text: 'An image.' },
            { type: 'file', uri: image, mime: 'image/png', name: 'y.png' },
          ],
        },
      },
      {
        type: 'tool',
        id: 'c2',
        name: 'file.read',
        time,
        state: { status: 'error', input: {}, error: { message: 'No such file.' } },
      },
    ],
  },
  { type: 'idle', id: 'msg_4', outcome: 'succeeded', time },
  { type: 'synthetic', id: 'msg_5', text: 'Go on.', time },
  { type: 'synthetic', id: 'msg_6', text: '', metadata: { note: 'for the host' }, time },
]

/**
 * The id names the provider that is asked now, while the answers in the transcript stay those of
 * `a`. Only `a` therefore counts as the one that answered before.
 */
const wire = (providerID: string, more: Partial<ModelRecord>) => {
  const to = { provider: emptyProvider(providerID), model: { ...defaultModel(providerID, 'm'), ...more } }
  const system = ['Be brief.', 'Today is Monday.'].map((text) => ({ type: 'text' as const, text }))
  return messagesToWire({ system, messages: transcriptToMessages(transcript, providerID), to })
}

test('the provider that answered before gets back all that it said', () => {
  const { capabilities } = defaultModel('a', 'm')
  const compatibility = { reasoningField: 'reasoning' as const }
  // The image from the tool result moves into a user message behind both results, so that these
  // directly follow their calls. `file.read` becomes `file_read`, since a dot isn't allowed in a
  // name. The metadata of the answer and of its first call return at the level where they were
  // stored.
  expect(wire('a', { compatibility, capabilities: { ...capabilities, input: ['text', 'image'] } })).toEqual([
    { role: 'system', content: 'Be brief.\n\nToday is Monday.' },
    {
      role: 'user',
      content: [
        { type: 'text', text: 'What is this?' },
        { type: 'image_url', image_url: { url: image } },
      ],
    },
    {
      role: 'assistant',
      content: 'Let me see.',
      reasoning: 'Compare them.',
      reasoning_details: ['secret'],
      tool_calls: [
        {
          id: 'c1',
          type: 'function',
          function: { name: 'read', arguments: '{"path":"y.png"}' },
          extra_content: 'signature',
        },
        { id: 'c2', type: 'function', function: { name: 'file_read', arguments: '{}' } },
      ],
    },
    { role: 'tool', tool_call_id: 'c1', content: 'An image.' },
    { role: 'tool', tool_call_id: 'c2', content: 'No such file.' },
    { role: 'user', content: [{ type: 'image_url', image_url: { url: image } }] },
    { role: 'user', content: 'Go on.' },
  ])
})

test('another provider gets the text, and a word about files that it cannot take', () => {
  const unreadable = (name: string) =>
    `ERROR: Cannot read "${name}" (this model does not support image input). Inform the user.`
  // The gaps skip the system message and the two tool results. No capabilities are overridden
  // here, and the default record doesn't take images, so both of them turn into notices.
  const [, question, reply, , , files] = wire('b', { compatibility: { reasoningField: 'reasoning' } })
  expect(question).toEqual({ role: 'user', content: `What is this?\n\n${unreadable('x.png')}` })
  // The reasoning is missing although the model has a field for it, and so is the metadata: `b`
  // didn't write them.
  expect(reply).toEqual({
    role: 'assistant',
    content: 'Let me see.',
    tool_calls: [
      { id: 'c1', type: 'function', function: { name: 'read', arguments: '{"path":"y.png"}' } },
      { id: 'c2', type: 'function', function: { name: 'file_read', arguments: '{}' } },
    ],
  })
  // With the notice there is only text left, so the content is a plain string instead of a list.
  expect(files).toEqual({ role: 'user', content: unreadable('y.png') })
})
