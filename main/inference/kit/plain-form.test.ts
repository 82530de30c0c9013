import { expect, test } from 'vitest'
import { inPlainForm } from './plain-form.ts'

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
  expect(inPlainForm({ model: 'm', messages })).toEqual({
    model: 'm',
    messages: [
      messages[0],
      user('One\n\nTwo'),
      { role: 'assistant', content: 'I look.', tool_calls: [call('a')] },
      result('a'),
      { role: 'assistant', content: null, tool_calls: [call('b')] },
      result('b'),
      { role: 'assistant', content: '…' },
      user([picture, { type: 'text', text: 'Three' }]),
    ],
  })
})
