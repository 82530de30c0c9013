/*
 * Pins down the wording that people see for a tool call and the summary of its end. The first two
 * tests send raw names and inputs through describeToolCall, directly or wrapped in
 * `call_dynamic_tool`; the others send content, metadata and errors through toolCallEnd. Notes
 * meant for the model are made with notesMetadata, so that both sides agree on their form.
 */
import { expect, test } from 'vitest'
import { notesMetadata } from '../../harness/core/tool-results.ts'
import { describeToolCall, toolCallEnd } from './tool-call.ts'

test.each([
  ['shell', { command: ' npm test ' }, 'npm test', ''],
  ['bash', {}, 'shell', ''],
  ['read', { file_path: '/a' }, 'Read /a', '/a'],
  ['patch', {}, 'Apply patch', ''],
  ['grep', { pattern: 'x', path: 'src' }, 'Grep x', 'src'],
  ['webfetch', { url: 'http://127.0.0.1/' }, 'WebFetch http://127.0.0.1/', ''],
  ['lookup', { query: 'x', path: 3 }, 'lookup x\npath: 3', ''],
  ['question', { questions: [] }, 'question', ''],
  [
    'call_dynamic_tool',
    { toolName: 'send', namespace: 'mail', arguments: { to: 'ann@a.test', text: 'Hi\nAnn', cc: ['b'] } },
    'mail.send\nto: ann@a.test\ntext: "Hi\\nAnn"\ncc: ["b"]',
    '',
  ],
  ['call_dynamic_tool', { toolName: 'status', namespace: 'git' }, 'git.status', ''],
  ['call_dynamic_tool', { toolName: 'write', arguments: { path: '/b' } }, 'Write /b', '/b'],
  ['call_dynamic_tool', { toolName: 'call_dynamic_tool' }, 'call_dynamic_tool', ''],
])('%s %j reads as "%s"', (name, input, command, filePath) => {
  // A call through `call_dynamic_tool` keeps that name, while command and filePath come from the
  // inner tool.
  expect(describeToolCall(name, input)).toEqual({ name, command, filePath })
})

test('a tool is the same however it is called', () => {
  expect(describeToolCall('Bash', { command: 'ls' }).command).toBe('ls')
  const task = { agent: 'explore', description: 'Look around', prompt: 'What is here?' }
  const direct = describeToolCall('subagent', task)
  expect(direct.subagent).toEqual({ ...task, sessionId: '' })
  // Unlike other gateway calls, one that starts a subagent takes the inner name, so even `name` is
  // equal.
  expect(describeToolCall('call_dynamic_tool', { toolName: 'subagent', arguments: task })).toEqual(direct)
})

test('the end of a call says what a person has to know', () => {
  const text = (text: string) => ({ type: 'text', text }) as const
  expect(toolCallEnd({ content: [text('a'), text('b')], metadata: { exit: 2, timeout: true } })).toMatchObject({
    ok: true,
    exit: 2,
    timedOut: true,
    output: 'a\nb',
  })
  expect(toolCallEnd({ content: [], error: { message: 'No.' } })).toMatchObject({ ok: false, exit: 1, output: 'No.' })
  // A diff wins over what the tool said.
  expect(toolCallEnd({ content: [text('Applied.')], metadata: { diff: '@@ -1 +1 @@' } }).output).toBe('@@ -1 +1 @@')
  const todos = [
    { content: 'Look', status: 'completed' },
    { content: 'Mend', status: 'in_progress' },
  ]
  expect(toolCallEnd({ content: [text('Updated.')], metadata: { todos } }).output).toBe('1 of 2 done\n\n✓ Look\n→ Mend')
  // The notice is added after the cut, so the result is a little longer than 32,768 characters.
  expect(toolCallEnd({ content: [text('x'.repeat(40_000))] }).output).toBe(`${'x'.repeat(32_768)}\n…(truncated)`)
})

test('notes for the model stand below what a call said, and people do not see them', () => {
  const content = [{ type: 'text', text: 'No file.\n[exit code: 2]\n[ToolPulse: Read it first.]' } as const]
  const metadata = notesMetadata('[ToolPulse: Read it first.]', { exit: 2 })
  // The note has to go first: the exit code line is removed only when it stands at the very end.
  expect(toolCallEnd({ content, metadata })).toMatchObject({ exit: 2, output: 'No file.' })
  expect(toolCallEnd({ metadata, error: { message: 'No.\n[ToolPulse: Read it first.]' } }).output).toBe('No.')
})
