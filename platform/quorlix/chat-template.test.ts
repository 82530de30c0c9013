import { expect, test } from 'vitest'
import { readChatRequest } from './chat-request.ts'
import { ChatTemplate } from './chat-template.ts'

const template = new ChatTemplate(
  `{%- if messages[-1].role == 'system' %}{{ raise_exception('No user message.') }}{% endif %}
  {%- for message in messages %}[{{ message.role }}] {{ message.content }}
    {%- for call in message.tool_calls or [] %}
      {%- for name, value in call.function.arguments | items %}<{{ call.id }} {{ name }}={{ value }}>{% endfor %}
    {%- endfor %}
  {%- endfor %}
  {%- if add_generation_prompt %}[assistant]{% if enable_thinking is false %}<think></think>{% endif %}{% endif %}`,
  { bos_token: '', eos_token: '' },
)
const system = { role: 'system', content: 'Be kind.' }
const user = { role: 'user', content: [{ type: 'text', text: 'Hi' }] }

test('a conversation becomes the text that the model continues', () => {
  const call = { id: 'call_1_abcdefgh', type: 'function', function: { name: 'read', arguments: '{"path":"a.ts"}' } }
  const messages = [system, user, { role: 'assistant', content: null, tool_calls: [call] }]
  expect(template.render(readChatRequest({ messages }))).toBe(
    '[system] Be kind.[user] Hi[assistant] <1abcdefgh path=a.ts>[assistant]',
  )
})

test.each([
  [{ chat_template_kwargs: { enable_thinking: false } }, false],
  [{ enable_thinking: false, reasoning_effort: 'high' }, false],
  [{ reasoning_effort: 'off' }, false],
  [{ reasoning_effort: 'off', enable_thinking: true }, true],
  [{ reasoning_effort: 'low' }, true],
])('%o: thinks %s', (settings, thinks) => {
  const text = template.render(readChatRequest({ messages: [user], ...settings }))
  expect(text.endsWith('[assistant]')).toBe(thinks)
})

test('a prewarmed opening is how the conversation really begins', () => {
  const opening = template.renderOpening(readChatRequest({ messages: [system] }))
  expect(opening).toBe('[system] Be kind.[user] ')
})

test('what the template or the server cannot take is refused with its reason', () => {
  expect(() => template.render(readChatRequest({ messages: [system] }))).toThrow('No user message.')
  const image = { role: 'user', content: [{ type: 'image_url', image_url: { url: 'data:' } }] }
  expect(() => readChatRequest({ messages: [image] })).toThrow('This server reads only text, not "image_url".')
})
