/*
 * Checks the plainer form of a conversation, and how servers are remembered by what they refuse.
 * Learning needs a request shaped for the same session before it, because a refusal is judged by
 * the address, model and forms of that request.
 */
import { expect, test } from 'vitest'
import { inPlainForm, PlainServers } from './plain-form.ts'

test('the person and the model take turns, and each call stands alone with its result', () => {
  const user = (content: unknown) => ({ role: 'user', content })
  const call = (id: string) => ({ id, function: { name: 'read' } })
  const result = (tool_call_id: string) => ({ role: 'tool', tool_call_id, content: 'Done.' })
  const picture = { type: 'image_url' }
  const messages = [
    { role: 'system', content: 'Be kind.' },
    user('One'),
    user('Two'),
    { role: 'assistant', content: 'I look.', tool_calls: [call('a'), call('b')] },
    result('a'),
    result('b'),
    user([picture]),
    user('Three'),
  ]
  // Result a moves up behind its own call, and the second call gets empty words so that the text
  // isn't said twice. The dots stand between result b and the person's next words. A picture and a
  // text can't be joined as strings, so they become parts of one message.
  expect(inPlainForm({ model: 'm', messages })).toEqual({
    model: 'm',
    messages: [
      messages[0],
      user('One\n\nTwo'),
      { role: 'assistant', content: 'I look.', tool_calls: [call('a')] },
      result('a'),
      { role: 'assistant', content: '', tool_calls: [call('b')] },
      result('b'),
      { role: 'assistant', content: '…' },
      user([picture, { type: 'text', text: 'Three' }]),
    ],
  })
})

const body = {
  model: 'a',
  max_tokens: 9,
  stream_options: {},
  messages: [{ role: 'assistant', content: 'Hi', reasoning: 'Hm.' }],
}
const gateway = { status: 400, message: 'Provider error', response: { status: 400, body: 'Unknown: stream_options' } }

test('a refusal changes only what it names, for that model at its own address, and none for want of money', () => {
  const servers = new PlainServers()
  servers.shape('here', body, 'chat')
  // The status decides before the words are read, or max_tokens would be dropped for an empty
  // account.
  expect(servers.learn('chat', { status: 402, message: 'You can only afford fewer max_tokens.' })).toBe(false)
  // The message names no field here; stream_options is found in the response body.
  expect(servers.learn('chat', gateway)).toBe(true)
  expect(servers.shape('here', body)).toEqual({ model: 'a', max_tokens: 9, messages: body.messages })
  // With no forms in use the very same object comes back, not a copy.
  expect(servers.shape('there', body)).toBe(body)
  expect(servers.shape('here', { ...body, model: 'b' })).toHaveProperty('stream_options')
})

test('chats side by side are refused together, and each is asked again', () => {
  const servers = new PlainServers()
  const chats = ['first', 'second']
  for (const chat of chats) servers.shape('here', body, chat)
  // Both requests went out before anything was learned. The second refusal is compared with the
  // forms its own request had, so it still counts as new.
  expect(chats.map((chat) => servers.learn(chat, gateway))).toEqual([true, true])
})

test('what was changed for nothing comes back, and what a refusal quotes is no reason', () => {
  const servers = new PlainServers()
  const tries = (refusal: string) => {
    let count = 0
    do servers.shape('here', body, 'chat')
    while (servers.learn('chat', { status: 400, message: refusal }) && ++count < 9)
    return count
  }
  // The first refusal drops max_tokens and asks for another try. The second finds that form
  // already in use, so it's forgotten and the request comes back whole.
  expect(tries('Ended: max_tokens')).toBe(1)
  expect(servers.shape('here', body)).toBe(body)
  // The text is cut off where the quoted input begins, so max_tokens behind it fits no form.
  expect(tries('{"msg":"Too hot","input":"Set max_tokens."}')).toBe(0)
})
