/*
 * Runs `callsIn` over texts as models garble them and compares what comes out. Most cases pass
 * through `read`, which keeps only name and arguments; the flag for whole calls has a test of its
 * own. The last table holds texts that mention a known tool and still must give nothing.
 */
import { expect, test } from 'vitest'
import { callsIn } from './written-calls.ts'

const read = (text: string) =>
  callsIn(text, ['read', 'write', 'ls']).map(({ name, arguments: input }) => [name, input] as const)

// Title, text, expected arguments. In the backslash row the text holds `\d+\n\\`: `\d` stays, `\n`
// becomes a line break, and the double backslash becomes one.
test.each<[string, string, unknown]>([
  ['missing braces', '{"name": "read", "arguments": {"path": "a"', { path: 'a' }],
  ['a comma too many', '{"name": "read", "arguments": {"path": "a", "lines": [1, 2,],}}', { path: 'a', lines: [1, 2] }],
  ['line breaks in texts', '{"name": "read", "arguments": {"path": "a\nb"}}', { path: 'a\nb' }],
  ['a backslash that was meant', '{"name": "read", "arguments": {"path": "\\d+\\n\\\\"}}', { path: '\\d+\n\\' }],
  ['arguments as a text', '{"name": "read", "arguments": "{\\"path\\": \\"a\\"}"}', { path: 'a' }],
  ['arguments before the name', '{"arguments": {"path": "a"}, "name": "read"}', { path: 'a' }],
  ['no end tags', '<function=read><parameter=path>a', { path: 'a' }],
  ['pairs', 'read\n<arg_key>path</arg_key>\n<arg_value>a</arg_value>', { path: 'a' }],
  ['the last line break of a file', 'read\n<arg_key>text</arg_key>\n<arg_value>a\n</arg_value>', { text: 'a\n' }],
  [
    'the same between named tags',
    '<invoke name="read"><parameter name="text">a\n</parameter></invoke>',
    { text: 'a\n' },
  ],
  [
    'lines that belong to the tags',
    '<function=read>\n<parameter=text>\na\n\n</parameter>\n</function>',
    { text: 'a\n' },
  ],
  [
    'such tags in a file',
    '<function=read>\n<parameter=text>\n<a><parameter>1</parameter><parameter>2</parameter></a>\n</parameter>\n<parameter=path>\na\n</parameter>\n</function>',
    { text: '<a><parameter>1</parameter><parameter>2</parameter></a>', path: 'a' },
  ],
  ['the name as a key', '[{"read": {"path": "a"}}]', { path: 'a' }],
  [
    'tags in a value',
    '<function=read>\n<parameter=path>\n<param a="b"></param>\n</function>\n</parameter>\n</function>',
    { path: '<param a="b"></param>\n</function>' },
  ],
])('a call with %s', (_, text, input) => {
  // Compares the whole list, so a second call found inside a value fails too.
  expect(read(text)).toEqual([['read', input]])
})

test('a quotation mark that ends a text too early is never guessed at', () => {
  // The quotation mark before `no` closes the text, and neither a comma nor a bracket follows, so
  // the object can't be read.
  const input = '{"path": "a", "text": "He said "no", and left."}'
  // The arguments stay raw up to the matching brace. The search goes on behind it and still finds
  // `ls`.
  expect(read(`{"name": "write", "arguments": ${input}}\n{"name": "ls", "arguments": {}}`)).toEqual([
    ['write', input],
    ['ls', {}],
  ])
})

test('a text that ends within the arguments is no whole call', () => {
  const isWhole = (text: string) => callsIn(text, ['write'])[0]?.isWhole
  // Only the outer brace is missing; the arguments themselves are closed.
  expect(isWhole('{"name": "write", "arguments": {"text": "a"}')).toBe(true)
  expect(isWhole('{"name": "write", "arguments": {"text": "a"')).toBe(false)
  expect(isWhole('{"name": "write", "arguments": {"text": "a')).toBe(false)
  expect(isWhole('<function=write><parameter=text>a</parameter></function>')).toBe(true)
  // Without an end tag behind it, another parameter might have followed.
  expect(isWhole('<function=write><parameter=text>a</parameter>')).toBe(false)
})

test.each([
  '{"name": "read", "scripts": {"a": "b"}}',
  '{"author": {"name": "read"}, "read": {"a": 1}}',
  'I read the file {a} and call read(path).',
  'Calls begin with <function=read> in the text.',
])('no call: %s', (text) => {
  expect(read(text)).toEqual([])
})
