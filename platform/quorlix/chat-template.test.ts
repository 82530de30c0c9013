/*
 * Sends request bodies through `readChatRequest` into `ChatTemplate` and compares the text that
 * comes out. The templates are small Jinja sources written inline, and many of them refuse
 * something or leave it out, so that the changes made to a conversation before rendering show up
 * in the result. Pieces such as `listed`, `called` and `turns` are joined into larger sources, and
 * `work` is the conversation that the rows about single models share. `templateOf` is tested for
 * its choice among several sources.
 */
import { expect, test, vi } from 'vitest'
import { readChatRequest } from './chat-request.ts'
import { ChatTemplate, templateOf } from './chat-template.ts'

/**
 * Refuses a conversation that ends with a system message, and writes an id and each argument of a
 * call. The empty thought appears only where `enable_thinking` is exactly false, so an undefined
 * setting counts as thinking.
 */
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
  // The id loses its underscores and keeps its last nine signs: `call_1_abcdefgh` becomes
  // `call1abcdefgh`, then `1abcdefgh`. The arguments are JSON text here and must be parsed before
  // the template can loop over them.
  const call = { id: 'call_1_abcdefgh', type: 'function', function: { name: 'read', arguments: '{"path":"a.ts"}' } }
  // Covers three forms of content: plain text, a list of parts, and null, which must become empty
  // text.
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
  // An explicit `enable_thinking` wins over `reasoning_effort`, of which only `off` has an effect.
  // Were thinking off, `<think></think>` would follow `[assistant]`, and `endsWith` would be
  // false.
  const text = template.render(readChatRequest({ messages: [user], ...settings }))
  expect(text.endsWith('[assistant]')).toBe(thinks)
})

test('a prewarmed opening is how the conversation really begins', () => {
  // The system message alone would be refused by this template. `renderOpening` adds a placeholder
  // user message, asks for no generation prompt and cuts the text at the placeholder, so the
  // header `[user] ` stays.
  const opening = template.renderOpening(readChatRequest({ messages: [system] }))
  expect(opening).toBe('[system] Be kind.[user] ')
})

test('what the template or the server cannot take is refused with its reason', () => {
  // `toThrow` looks for a part of the message, as `render` puts its own words before the
  // template's reason.
  expect(() => template.render(readChatRequest({ messages: [system] }))).toThrow('No user message.')
  // This one fails earlier, while the request is read: a part without a `text` string never
  // reaches a template.
  const image = { role: 'user', content: [{ type: 'image_url', image_url: { url: 'data:' } }] }
  expect(() => readChatRequest({ messages: [image] })).toThrow('This server reads only text, not "image_url".')
})

/** Templates that refuse something, or leave it out: each is what a family of models brings. */
const alternates = `{% set count = namespace(turns=0) %}{% for m in messages if m.role in ['user', 'assistant'] and not m.tool_calls %}
  {%- if (m.role == 'user') != (count.turns % 2 == 0) %}{{ raise_exception('Take turns.') }}{% endif %}
  {%- set count.turns = count.turns + 1 %}{% endfor -%}`
/**
 * A source with this piece shows its tools to the model, which is what `takesTools` should find
 * out.
 */
const listed = '{% for tool in tools or [] %}{{ tool | tojson }}{% endfor %}'
const called =
  '{% for call in m.tool_calls or [] %}({{ call.function.name }} {{ call.function.arguments | tojson }}){% endfor %}'
const turns = `{% for m in messages %}[{{ m.role }}]{{ m.content }}${called}{% endfor %}`

const tool = {
  type: 'function',
  function: { name: 'read', description: 'Reads a file', parameters: { type: 'object' } },
}
/**
 * The ids in `work` already have nine digits, so shortening leaves them alone and calls still
 * match their results.
 */
const callOf = (path: string, id: string) => ({ id, function: { name: 'read', arguments: `{"path":"${path}"}` } })
const result = (content: string, tool_call_id: string) => ({ role: 'tool', content, tool_call_id })
/**
 * One assistant message with two calls, then two results in a row: this breaks templates that want
 * strict turns or a single call at a time.
 */
const work = [
  system,
  { role: 'user', content: 'Hi' },
  { role: 'assistant', content: null, tool_calls: [callOf('a', '000000001'), callOf('b', '000000002')] },
  result('A!', '000000001'),
  result('B!', '000000002'),
]

// Each row holds a name, a template and the expected text. The first template knows neither
// system, tool nor call, so the system text moves into the first user message, calls become text
// of the assistant, and both results share one user turn to keep the turns alternating. The row
// with one call at a time expects each call to be followed by its own result.
test.each([
  [
    'Gemma 2',
    `{% if messages[0].role == 'system' %}{{ raise_exception('No system.') }}{% endif %}${alternates}
    {%- for m in messages if m.role in ['user', 'assistant'] %}[{{ m.role }}]{{ m.content }}{% endfor %}`,
    `[user]Be kind.

Hi[assistant]<tool_call>
{"name":"read","arguments":{"path":"a"}}
</tool_call>
<tool_call>
{"name":"read","arguments":{"path":"b"}}
</tool_call>[user]<tool_response>
A!
</tool_response>

<tool_response>
B!
</tool_response>`,
  ],
  [
    'Mistral Nemo, which forgets the system text behind a result',
    `${alternates}${listed}{% for m in messages if m.role != 'system' %}[{{ m.role }}]{% if loop.last and m.role == 'user' %}
    {%- if messages[0].role == 'system' %}{{ messages[0].content }}{% endif %}{% endif %}{{ m.content }}${called}{% endfor %}`,
    `${JSON.stringify(tool)}[user]Be kind.

Hi[assistant](read {"path": "a"})(read {"path": "b"})[tool]A![tool]B!`,
  ],
  [
    'Llama 3, which takes one call at a time',
    `${listed}{% for m in messages %}{% if m.tool_calls and m.tool_calls | length > 1 %}{{ raise_exception('One!') }}{% endif %}{% endfor %}${turns}`,
    `${JSON.stringify(tool)}[system]Be kind.[user]Hi[assistant](read {"path": "a"})[tool]A![assistant](read {"path": "b"})[tool]B!`,
  ],
  [
    'Phi 4 mini',
    `{% for m in messages %}[{{ m.role }}]{{ m.content }}{% if m.tools %}{{ '<tools>' + m.tools }}{% endif %}${called}{% endfor %}`,
    `[system]Be kind.<tools>[${JSON.stringify(tool.function)}][user]Hi[assistant](read {"path": "a"})(read {"path": "b"})[tool]A![tool]B!`,
  ],
  [
    'SmolLM3',
    `{% for tool in xml_tools or [] %}{{ tool | string }}{% endfor %}${turns}`,
    `${JSON.stringify(tool.function)}[system]Be kind.[user]Hi[assistant](read {"path": "a"})(read {"path": "b"})[tool]A![tool]B!`,
  ],
])('the model of %s sees all that was said', (_, source, expected) => {
  const template = new ChatTemplate(source, { bos_token: '', eos_token: '' })
  const written = template.render(readChatRequest({ messages: work, tools: [tool] }))
  // `tojson` puts a space behind colons and commas, `JSON.stringify` doesn't. With both sides
  // treated alike, `{"path": "a"}` equals `{"path":"a"}`, while spaces before plain words stay.
  const withoutSpaces = (text: string) => text.replaceAll(/(?<=[:,]) (?=["{])/g, '')
  expect(withoutSpaces(written)).toBe(withoutSpaces(expected))
  // Only the first row contains `No system.`, and its template never writes the tools.
  expect(template.takesTools).toBe(!source.includes('No system.'))
})

test('a template that fails with tools can still talk, and one needs a list for none', () => {
  const templates = [
    `{% if tools %}{{ raise_exception('No tools.') }}{% endif %}${turns}`,
    `{{ tools | length }}${turns}`,
  ]
  // Returns the verdict on tools along with the text, since a template that can't take tools must
  // still render a request that brings some.
  const render = (source: string) => {
    const template = new ChatTemplate(source, { bos_token: '', eos_token: '' })
    return [template.takesTools, template.render(readChatRequest({ messages: [user], tools: [tool] }))]
  }
  // The tool is dropped in both cases. The second template shows no more than a count, and its 0
  // proves that it got an empty list, as null has no length.
  expect(templates.map(render)).toEqual([
    [false, '[user]Hi'],
    [false, '0[user]Hi'],
  ])
  // A title is asked for without tools.
  const template = new ChatTemplate(`{{ tools | length }}${listed}${turns}`, { bos_token: '', eos_token: '' })
  // Here the tools are written out, so the template takes them, yet a request without tools must
  // still give it a list to count.
  expect(template.takesTools).toBe(true)
  expect(template.render(readChatRequest({ messages: [user] }))).toBe('0[user]Hi')
})

test('of two templates the one for agents is taken, and without a usable one the most common form', () => {
  const answer = (tokenizer: object) => {
    const template = templateOf(tokenizer, { bos_token: '', eos_token: '' })
    return [template.takesTools, template.render(readChatRequest({ messages: [user] }))]
  }
  // Both sources are usable, but only the second lists tools. Its `!` shows which one has written
  // the text.
  expect(answer({ chat_template: turns, 'chat_template.tool_use': `${listed}!${turns}` })).toEqual([true, '![user]Hi'])
  // `templateOf` reports a source that it can't parse on the console. The spy keeps the test
  // output quiet and counts that report.
  const log = vi.spyOn(console, 'error').mockReturnValue()
  expect(answer({ chat_template: turns, 'chat_template.tool_use': '{% nonsense' })).toEqual([false, '[user]Hi'])
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
  // The fallback takes no tools and ends with the opened assistant turn.
  const common = [false, '<|im_start|>user\nHi<|im_end|>\n<|im_start|>assistant\n']
  // This source parses but refuses every chat, so it is passed over as well.
  expect(answer({ chat_template: "{{ raise_exception('No.') }}" })).toEqual(common)
})

test('a schema\'s own "items" hides no method', () => {
  // The property named `items` would hide the method in `properties.items()`. `ChatTemplate`
  // therefore turns the call into the `items` filter before parsing.
  const source = `{% for tool in tools or [] %}{{ tool.function.description }}{% for name, schema in tool.function.parameters.properties.items() %}{{ name }}:{{ schema.type }} {% endfor %}{% endfor %}${turns}`
  const template = new ChatTemplate(source, { bos_token: '', eos_token: '' })
  const parameters = { type: 'object', properties: { items: { type: 'array' } } }
  const tools = [{ type: 'function', function: { name: 'sort', description: 'Sorts ', parameters } }]
  expect(template.render(readChatRequest({ messages: [user], tools }))).toBe('Sorts items:array [user]Hi')
})

test('arguments that were no JSON are told all the same', () => {
  const source = `${listed}{% for m in messages %}[{{ m.role }}]{{ m.content }}{% for call in m.tool_calls or [] %}{% for name, value in call.function.arguments | items %}{{ name }}={{ value }}{% endfor %}{% endfor %}{% endfor %}`
  const template = new ChatTemplate(source, { bos_token: '', eos_token: '' })
  // The text parses to the string `{path: a`, which is no object. It is wrapped under the name
  // `arguments`, so the loop over names and values still has something to write.
  const tool_calls = [{ id: '1', function: { name: 'read', arguments: '"{path: a"' } }]
  const messages = [user, { role: 'assistant', tool_calls }]
  expect(template.render(readChatRequest({ messages }))).toContain('={path: a')
})
