import type { Token } from 'node-llama-cpp'
import { expect, test } from 'vitest'
import { AnswerText } from './answer-text.ts'
import { ChatTemplate } from './chat-template.ts'

/** Templates of some families of models, without what doesn't matter here: how they open an answer, and write a call. */
const templates = {
  'Llama 3': ['<|start|>\n\n', `{"name": "{{ f.name }}", "parameters": {{ f.arguments | tojson }}}<|eot_id|>`],
  'Mistral, old': ['[/INST]', `[TOOL_CALLS] [{"name": "{{ f.name }}", "arguments": {{ f.arguments | tojson }}}]</s>`],
  Mistral: ['[/INST]', `[TOOL_CALLS]{{ f.name }}[ARGS]{{ f.arguments | tojson }}</s>{# [THINK] #}`],
  'Gemma 4': ['<|turn>model\n', `<|tool_call>call:{{ f.name }}{}<tool_call|>{# <|channel>thought #}`],
  DeepSeek: [
    '<｜Assistant｜><think>\n',
    `<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>function<｜tool▁sep｜>{{ f.name }}\n\`\`\`json\n{{ '' + f.arguments }}\n\`\`\``,
  ],
  'DeepSeek, new': ['<｜Assistant｜></think>', `\n\n<｜DSML｜tool_calls>\n<｜DSML｜invoke name="{{ f.name }}">`],
  'GPT-OSS': [
    '<|start|>assistant',
    ` to=functions.{{ f.name }}<|channel|>commentary json<|message|>{}<|call|>{# <|channel|>analysis<|message|> #}`,
  ],
  Qwen: ['<|im_start|>assistant\n', `<tool_call>\n{"name": "{{ f.name }}", "arguments": {}}\n</tool_call>`],
} as const
type Family = keyof typeof templates

function templateOf(family: Family) {
  const [turn, call] = templates[family]
  return new ChatTemplate(
    `{% for m in messages %}{% if m.tool_calls %}{% set f = m.tool_calls[0].function %}${turn.replace('<think>\n', '')}${call}
    {%- else %}[{{ m.role }}]{{ m.content }}{% endif %}{% endfor %}{% if add_generation_prompt %}${turn}{% endif %}`,
    { bos_token: '', eos_token: '' },
  )
}

/** What comes of an answer whose pieces have so many characters. */
function read(family: Family, answer: string, size: number) {
  const { marks } = templateOf(family)
  const pieces = [...answer].flatMap((_, at, signs) => (at % size === 0 ? [signs.slice(at, at + size).join('')] : []))
  const prompt = templates[family][0]
  const text = new AnswerText({ prompt, marks, tools: ['read', 'read_all'] }, (tokens) =>
    tokens.map((at) => pieces[at]).join(''),
  )
  const deltas = [...pieces.flatMap((_, at) => text.add(at as Token)), ...text.end()]
  const join = (name: string) => deltas.map((delta) => (name in delta ? Object.values(delta)[0] : '')).join('')
  return { thought: join('reasoning_content').trim(), said: join('content').trim() }
}

const call = '<tool_call>{"name":"read","arguments":{"path":"a \\"b\\".txt","limit":5}}</tool_call>'
const input = '{"path": "a \\"b\\".txt", "limit": 5}'

test.each<[Family, string, { thought?: string; said: string }]>([
  ['Llama 3', `{"name": "read", "parameters": ${input}}`, { said: call }],
  ['Mistral, old', `I look.[TOOL_CALLS] [{"name": "read", "arguments": ${input}}]`, { said: `I look.${call}` }],
  ['Mistral', `[THINK]Hm.[/THINK]I look.[TOOL_CALLS]read[ARGS]${input}`, { thought: 'Hm.', said: `I look.${call}` }],
  [
    'Gemma 4',
    '<|channel>thought\nHm.<channel|><|tool_call>call:read{path:<|"|>a "b".txt<|"|>,limit:5}<tool_call|>',
    { thought: 'Hm.', said: call },
  ],
  [
    'DeepSeek',
    `Hm.</think>\n\n<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>function<｜tool▁sep｜>read\n\`\`\`json\n${input}\n\`\`\`<｜tool▁call▁end｜>`,
    { thought: 'Hm.', said: call },
  ],
  [
    'DeepSeek, new',
    '<｜DSML｜tool_calls>\n<｜DSML｜invoke name="read">\n<｜DSML｜parameter name="limit" string="false">5</｜DSML｜parameter>\n</｜DSML｜invoke>',
    { said: '<tool_call><function=read><parameter=limit>5</parameter></function></tool_call>' },
  ],
  [
    'GPT-OSS',
    `<|channel|>analysis<|message|>Hm.<|end|><|start|>assistant<|channel|>commentary to=functions.read <|constrain|>json<|message|>${input}`,
    { thought: 'Hm.', said: call },
  ],
  ['GPT-OSS', ` to=functions.read<|channel|>commentary json<|message|>${input}`, { said: call }],
  [
    'GPT-OSS',
    '<|channel|>analysis<|message|>Hm.<|end|><|start|>assistant<|channel|>final<|message|>Hello.',
    { thought: 'Hm.', said: 'Hello.' },
  ],
  ['Qwen', `<think>Hm.</think>${call}`, { thought: 'Hm.', said: call }],
  // JSON that somebody asked for.
  ['Llama 3', '{"name": "Ruth", "read": {"books": 3}}', { said: '{"name": "Ruth", "read": {"books": 3}}' }],
  ['Llama 3', '{"name": "read", "scripts": {"a": "b"}}', { said: '{"name": "read", "scripts": {"a": "b"}}' }],
])('%s writes %j', (family, answer, expected) => {
  for (const size of [1, 3, 1000]) expect(read(family, answer, size)).toEqual({ thought: '', ...expected })
})

test('two calls, and a file that holds tags', () => {
  const answer = '{"name": "read_all", "parameters": {}}\n{"name": "read", "parameters": {"text": "</tool_call>"}}'
  expect(read('Llama 3', answer, 2).said).toBe(
    '<tool_call>{"name":"read_all","arguments":{}}</tool_call>\n<tool_call>{"name":"read","arguments":{"text":"\\u003c/tool_call>"}}</tool_call>',
  )
})

test('a template that joins arguments to a text gets them as one', () => {
  const tool_calls = [{ id: '1', function: { name: 'read', arguments: { path: 'a.txt' } } }]
  const messages = [{ role: 'assistant', content: '', tool_calls }]
  expect(templateOf('DeepSeek').render({ messages, tools: null, settings: {} })).toContain('{"path":"a.txt"}')
})
