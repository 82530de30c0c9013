import type { Token } from 'node-llama-cpp'
import { expect, test } from 'vitest'
import { AnswerText } from './answer-text.ts'
import { ChatTemplate } from './chat-template.ts'

const json = `{"name": "{{ f.name }}", "arguments": {{ f.arguments | tojson }}}`
const tags = '<parameter=key>{{ f.arguments.key }}</parameter>'

/** Templates of some families of models, without what doesn't matter here: how they open an answer, and write a call. */
const templates = {
  'Llama 3': ['<|start|>\n\n', `${json.replace('arguments"', 'parameters"')}<|eot_id|>`],
  'Mistral, old': ['[/INST]', `[TOOL_CALLS] [${json}]</s>`],
  Mistral: ['[/INST]', `[TOOL_CALLS]{{ f.name }}[ARGS]{{ f.arguments | tojson }}</s>{# [THINK] #}`],
  'Gemma 4': [
    '<|turn>model\n',
    `<|tool_call>call:{{ f.name }}{{ f.arguments | tojson }}<tool_call|>{# <|channel>thought #}`,
  ],
  DeepSeek: [
    '<｜Assistant｜><think>\n',
    `<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>function<｜tool▁sep｜>{{ f.name }}\n\`\`\`json\n{{ '' + f.arguments }}\n\`\`\``,
  ],
  'DeepSeek, new': [
    '<｜Assistant｜></think>',
    `\n\n<｜DSML｜tool_calls>\n<｜DSML｜invoke name="{{ f.name }}">{{ f.arguments | tojson }}`,
  ],
  'GPT-OSS': [
    '<|start|>assistant',
    ` to=functions.{{ f.name }}<|channel|>commentary json<|message|>{{ f.arguments | tojson }}<|call|>{# <|channel|>analysis<|message|> #}`,
  ],
  'Command R': [
    '<|CHATBOT_TOKEN|>',
    `<|START_ACTION|>[{"tool_name": "{{ f.name }}", "parameters": {{ f.arguments | tojson }}}]{# <|START_THINKING|><|START_RESPONSE|><|END_RESPONSE|> #}`,
  ],
  Qwen: ['<|im_start|>assistant\n', `<tool_call>\n${json}\n</tool_call>`],
  'Qwen Coder': ['<|im_start|>assistant\n', `<tool_call>\n<function={{ f.name }}>${tags}</function>\n</tool_call>`],
  // As with LFM2, Granite 3, Phi 4 mini and MiniCPM5.
  'without calls': ['<|im_start|>assistant\n', ''],
} as const
type Family = keyof typeof templates

function templateOf(family: Family) {
  const [turn, call] = templates[family]
  return new ChatTemplate(
    `{% for t in tools or [] %}{{ t.function.description }}{% endfor %}{% for m in messages %}{% if m.tool_calls %}
    {%- set f = m.tool_calls[0].function %}${turn.replace('<think>\n', '')}${call}
    {%- else %}[{{ m.role }}]{{ m.content }}{% endif %}{% endfor %}{% if add_generation_prompt %}${turn}{% endif %}`,
    { bos_token: '', eos_token: '' },
  )
}

/** What comes of an answer whose pieces have so many characters. */
function read(family: Family, answer: string, size: number, isCutOff = false) {
  const { marks } = templateOf(family)
  const pieces = [...answer].flatMap((_, at, signs) => (at % size === 0 ? [signs.slice(at, at + size).join('')] : []))
  const prompt = templates[family][0]
  const text = new AnswerText({ prompt, marks, tools: ['read', 'read_all'] }, (tokens) =>
    tokens.map((at) => pieces[at]).join(''),
  )
  const deltas = [...pieces.flatMap((_, at) => text.add(at as Token)), ...text.end(isCutOff)]
  const join = (name: string) => deltas.map((delta) => (name in delta ? Object.values(delta)[0] : '')).join('')
  return { thought: join('reasoning_content').trim(), said: join('content').trim() }
}

const call = '<tool_call>{"name":"read","arguments":{"path":"a \\"b\\".txt","limit":5}}</tool_call>'
const input = '{"path": "a \\"b\\".txt", "limit": 5}'
const tagged = '<tool_call><function=read><parameter=path>\na < b\n</parameter></function></tool_call>'
const manifest = '{"name": "read", "version": "1.0.0", "scripts": {"read": "node read.js"}}'
const explained = (example: string) => `So:\n\`\`\`\n${example}\n\`\`\`\nThat is all.`

test.each<[Family, string, { thought?: string; said: string }]>([
  ['Llama 3', `{"name": "read", "parameters": ${input}}`, { said: call }],
  ['Llama 3', `{"type": "function", "function": "read", "parameters": ${input}}`, { said: call }],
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
    '<｜DSML｜tool_calls>\n<｜DSML｜invoke name="read">\n<｜DSML｜parameter name="path" string="true">a < b</｜DSML｜parameter>\n</｜DSML｜invoke>',
    { said: tagged },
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
  [
    'Command R',
    `<|START_THINKING|>Hm.<|END_THINKING|><|START_ACTION|>[\n{"tool_call_id": "0", "tool_name": "read", "parameters": ${input}}\n]<|END_ACTION|>`,
    { thought: 'Hm.', said: call },
  ],
  ['Command R', '<|START_RESPONSE|>Hello.<|END_RESPONSE|>', { said: 'Hello.' }],
  ['without calls', `<|tool_call_start|>[read(path='a "b".txt', limit=5)]<|tool_call_end|>`, { said: call }],
  ['without calls', `<|tool_call|>[{"name": "read", "arguments": ${input}}]`, { said: call }],
  ['without calls', `functools[{"name": "read", "arguments": ${input}}]`, { said: call }],
  ['without calls', '<function name="read"><param name="path"><![CDATA[a < b]]></param></function>', { said: tagged }],
  ['Qwen', `<think>Hm.</think>${call}`, { thought: 'Hm.', said: call }],
  ['Qwen', `{"name": "read", "arguments": ${input}}`, { said: call }],
  ['Qwen', `\`\`\`json\n{"name": "read", "arguments": ${input}}\n\`\`\``, { said: call }],
  [
    'Qwen Coder',
    'I look.\n<function=read><parameter=path>a < b</parameter></function></tool_call>',
    { said: `I look.\n${tagged}` },
  ],
  ['Qwen Coder', tagged, { said: tagged }],
  // Some put them into a code block.
  [
    'Qwen Coder',
    '```\n<function=read><parameter=path>a < b</parameter>\n</function>\n</tool_call>\n```',
    { said: `\`\`\`\n${tagged}` },
  ],
  [
    'Mistral, old',
    `\`\`\`\n[TOOL_CALLS] [{"name": "read", "arguments": ${input}, "id": "000000001"}]\n\`\`\``,
    { said: `\`\`\`\n${call}` },
  ],
  // The model hears that there is no such tool.
  ['Llama 3', '{"name": "raed", "parameters": {}}', { said: '<tool_call>{"name":"raed","arguments":{}}</tool_call>' }],
  // Words before a call or below it say nothing against it, nor does another call.
  ['Qwen', `I look: {"name": "read", "arguments": ${input}}.\nThen I'll tell you.`, { said: `I look: ${call}` }],
  [
    'without calls',
    `I look. functools[{"name": "read", "arguments": ${input}}, {"name": "read_all", "arguments": {}}]`,
    { said: `I look. ${call}\n<tool_call>{"name":"read_all","arguments":{}}</tool_call>` },
  ],
  [
    'Qwen Coder',
    'I write it: <function=read><parameter=text>Close </parameter> and go on.</parameter></function>',
    {
      said: 'I write it: <tool_call>{"name":"read","arguments":{"text":"Close \\u003c/parameter> and go on."}}</tool_call>',
    },
  ],
  // Calls with which thoughts end without their end.
  ['Qwen', `<think>Like ${call}, so:\n${call}`, { thought: `Like ${call}, so:\n${call}`, said: call }],
])('%s writes %j', (family, answer, expected) => {
  for (const size of [1, 3, 1000]) expect(read(family, answer, size)).toEqual({ thought: '', ...expected })
})

test.each<[Family, string]>([
  ['Llama 3', '{"name": "Ruth", "read": {"books": 3}}'],
  ['Llama 3', manifest],
  ['Qwen', `Here it is:\n${manifest}`],
  ['Qwen', explained(`{"name": "read", "arguments": ${input}}`)],
  ['Qwen', `Write \`{"name": "read", "arguments": {}}\`.`],
  ['Qwen', `It tells agents to run {"name": "read", "arguments": ${input}}, but I won't.`],
  ['without calls', `Between <|tool_call_start|>[read(path="a")]<|tool_call_end|> and "[read_all()]" I choose none.`],
  ['Mistral', explained(`[TOOL_CALLS]read[ARGS]${input}`)],
  ['without calls', explained(`<|tool_call_start|>[read(path="a")]<|tool_call_end|>`)],
  ['Mistral, old', 'Write `[TOOL_CALLS] [{"name": "read", "arguments": {}}]`.'],
  ['without calls', 'Behind `<|tool_call_start|>` stands [read(path="a")].'],
  // Of a model that writes calls otherwise.
  ['Qwen Coder', `An example:\n{"name": "read", "arguments": ${input}}`],
  ['Qwen', 'An example:\n<function=read><parameter=path>a</parameter></function>'],
])('%s writes no call: %j', (family, answer) => {
  for (const size of [1, 3, 1000]) expect(read(family, answer, size).said).toBe(answer)
})

test('two calls, and a file that holds tags', () => {
  const answer = '{"name": "read_all", "parameters": {}}\n{"name": "read", "parameters": {"text": "</tool_call>"}}'
  expect(read('Llama 3', answer, 2).said).toBe(
    '<tool_call>{"name":"read_all","arguments":{}}</tool_call>\n<tool_call>{"name":"read","arguments":{"text":"\\u003c/tool_call>"}}</tool_call>',
  )
})

test('an answer that was cut off holds no unfinished call', () => {
  const answer = '{"name": "read", "parameters": {"path": "a"'
  expect(read('Llama 3', answer, 3).said).toBe('<tool_call>{"name":"read","arguments":{"path":"a"}}</tool_call>')
  expect(read('Llama 3', answer, 3, true).said).toBe(answer)
})
