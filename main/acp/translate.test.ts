import { expect, test } from 'vitest'
import { translatePermission, type Update, UpdateTranslator } from './translate.ts'

function translate(...updates: Update[]) {
  const translator = new UpdateTranslator()
  return updates.flatMap((update) => translator.translate(update))
}
const base64 = (text: string) => Buffer.from(text).toString('base64')

test('a terminal speaks for the tool call that shows it', () => {
  const [toolCallId, terminalId] = ['call', 'terminal']
  const euro = Buffer.from('€')
  const said = translate(
    { sessionUpdate: 'terminal_output_chunk', terminalId, data: base64('early, ') },
    { sessionUpdate: 'tool_call_update', toolCallId, title: 'Run', content: [{ type: 'terminal', terminalId }] },
    { sessionUpdate: 'terminal_output_chunk', terminalId, data: euro.subarray(0, 1).toString('base64') },
    { sessionUpdate: 'terminal_output_chunk', terminalId, data: euro.subarray(1).toString('base64') },
    { sessionUpdate: 'terminal_update', terminalId, exitStatus: { exitCode: 3 } },
    { sessionUpdate: 'tool_call_update', toolCallId, status: 'completed' },
  )
  expect(said.map(({ sessionUpdate }) => sessionUpdate)).toEqual([
    ...['tool_call', 'tool_call_update', 'terminal_output_chunk', 'terminal_output_chunk', 'terminal_output_chunk'],
    'tool_call_update',
  ])
  expect(said.map(({ data }) => data ?? '').join('')).toBe('early, €')
  expect(said.at(-1)).toMatchObject({ toolCallId, rawOutput: { exitCode: 3 } })
})

test('messages, plans and changes keep their old form', () => {
  const content = [{ type: 'diff', changes: [{ operation: 'modify', path: '/a' }], patch: { text: '+b' } }]
  const whole = { sessionUpdate: 'agent_message', content: [{ type: 'text', text: 'Hi.' }] }
  expect(
    translate(
      { sessionUpdate: 'agent_message_chunk', messageId: 'm1', content: { type: 'text', text: 'Hi.' } },
      { ...whole, messageId: 'm1' },
      { ...whole, messageId: 'm2' },
      { sessionUpdate: 'plan_update', plan: { type: 'markdown', planId: 'p', content: '# Plan', path: '/plan.md' } },
      { sessionUpdate: 'tool_call', toolCallId: 't', title: 'Edit', content },
    ),
  ).toMatchObject([
    { messageId: 'm1' },
    { messageId: 'm2' },
    { sessionUpdate: 'plan', markdown: '# Plan', filePath: '/plan.md' },
    { content: [{ type: 'diff', path: '/a', patch: '+b' }] },
  ])
})

test('notices have a title, and suggested prompts a text', () => {
  const text = (said: string) => ({ type: 'text', text: said })
  const link = { type: 'resource_link', name: ' ', uri: '/notes.md' }
  const suggest = (...prompts: object[][]) => ({
    sessionUpdate: 'prompt_suggestions_update',
    suggestions: prompts.map((prompt) => ({ prompt })),
  })
  const told = translate(
    { sessionUpdate: 'notice', title: '', message: 'Slow today.' },
    suggest([text('Read\n'), link], [text('Look at'), { type: 'image', data: '' }], []),
    suggest([text(' ')]),
  )
  expect(told).toMatchObject([
    { severity: 'info', title: 'Slow today.' },
    { suggestions: [{ text: 'Read /notes.md' }], withdrawn: false },
    { suggestions: [], withdrawn: true },
  ])
})

test.each([
  [
    { type: 'command', command: 'rm -rf /', cwd: '/', toolCallId: 't' },
    { toolCallId: 't', rawInput: { command: 'rm -rf /' } },
  ],
  [{ type: 'tool_call', toolCall: { toolCallId: 't', title: 'Edit' } }, { toolCallId: 't' }],
  [undefined, {}],
])('a request for permission names its tool call: %j', (subject, toolCall) => {
  const options = [{ optionId: 'yes' }]
  expect(translatePermission({ title: 'May I?', subject, options })).toMatchObject({
    options,
    toolCall: { title: 'May I?', ...toolCall },
  })
})
