/*
 * Checks how calls that a model writes into its text become tool calls, first for single blocks
 * through `parseToolCallBlock`, then for responses through `rewriteQwen4ToolCallResponse`. The
 * helper `stream` turns deltas into an event stream, cuts it into small packets, has it rewritten
 * and sorts what arrives into text, calls, finish reasons and statuses. The last test goes without
 * it and sends one JSON body.
 */
import { expect, test } from 'vitest'
import { rewriteQwen4ToolCallResponse } from './tool-call-stream.ts'
import { parseToolCallBlock } from './tool-call-text.ts'
import { indexToolParameterTypes } from './tool-parameters.ts'

const types = indexToolParameterTypes([
  {
    function: {
      name: 'set',
      parameters: {
        properties: {
          count: { type: 'integer' },
          on: { type: ['null', 'boolean'] },
          note: { type: 'string' },
          list: { type: 'array' },
        },
      },
    },
  },
])

/**
 * Good for one parameter at most: the template turns the array into text, which would put a comma
 * between two.
 */
const call = (name: string, parameters: Record<string, string>) =>
  `<function=${name}>${Object.entries(parameters).map(([key, value]) => `\n<parameter=${key}>\n${value}\n</parameter>`)}\n</function>`

// An integer loses its fraction, but `yes` is no boolean and `[1, 2` no whole array, so they stay
// text. `unknown` has no declared type: its text is converted only if nothing is lost. `007` isn't
// valid JSON, and 12345678901234567890 has more digits than a double holds.
test.each([
  ['12.7', 'count', 12],
  ['yes', 'on', 'yes'],
  ['true', 'on', true],
  ['  42', 'note', '  42'],
  ['[1, 2', 'list', '[1, 2'],
  ['null', 'list', null],
  ['007', 'unknown', '007'],
  ['12345678901234567890', 'unknown', '12345678901234567890'],
  ['[1, 2]', 'unknown', [1, 2]],
  ['null', 'unknown', null],
])('%j for the parameter %s is %j', (text, key, value) => {
  const [parsed] = parseToolCallBlock(call('set', { [key]: text }), types)
  expect(JSON.parse(parsed!.argumentsJson)).toEqual({ [key]: value })
})

test('calls may be written as JSON or in pairs, and what is no call is none', () => {
  const parse = (text: string) => parseToolCallBlock(text, types)[0]?.argumentsJson
  // Arguments given as a string are passed on letter for letter, with the space behind the colon.
  // Given as an object, they are written anew without it.
  expect(parse(' {"name": "read", "arguments": "{\\"path\\": 1}"} ')).toBe('{"path": 1}')
  expect(parse('{"name": "read", "parameters": {"path": "b"}}')).toBe('{"path":"b"}')
  expect(parse('<function = "read" >')).toBe('{}')
  // Only the tool knows which texts are meant as something else, and what is wrong with the rest the model hears.
  expect(parse('{"name": "set", "arguments": {"count": "5", "note": "5\\n", "other": "5"}}')).toBe(
    '{"count":5,"note":"5\\n","other":"5"}',
  )
  // The quotes around b break the JSON, yet the call isn't lost: its arguments go on as raw text,
  // so `argumentsJson` need not be parsable.
  expect(parse('{"name": "set", "arguments": {"note": "a "b" c"}}')).toBe('{"note": "a "b" c"}')
  expect(parse('set\n<arg_key>count</arg_key>\n<arg_value>5</arg_value>\n')).toBe('{"count":5}')
  // A bare name is a call only for a known tool: `set` is in the index, `word` isn't.
  expect(parse('set')).toBe('{}')
  expect(parse('{"arguments": {}}')).toBeUndefined()
  expect(parse('word')).toBeUndefined()
})

interface Delta {
  content?: string
  tool_calls?: { index: number; id: string; function: { name: string; arguments: string } }[]
}

/** Streams deltas, texts (each as one) and lines as they are, and gives what arrives: the text, the calls and the rest. */
async function stream(deltas: (string | object)[], { finish = 'stop', packet = 7, done = true } = {}) {
  const statuses: object[] = []
  // Strings that begin with `data: ` or `: ` go out as lines of their own; others become the
  // content of a delta.
  const chunks = deltas.map((delta) =>
    typeof delta === 'string' && /^(data)?: /.test(delta)
      ? delta
      : `data: ${JSON.stringify({ choices: [{ delta: typeof delta === 'string' ? { content: delta } : delta }] })}`,
  )
  if (finish) chunks.push(`data: ${JSON.stringify({ choices: [{ delta: {}, finish_reason: finish }] })}`)
  if (done) chunks.push('data: [DONE]')
  const bytes = new TextEncoder().encode(chunks.map((chunk) => `${chunk}\r\n\r\n`).join(''))
  const packets = Array.from({ length: Math.ceil(bytes.length / packet) }, (_, index) =>
    bytes.slice(index * packet, (index + 1) * packet),
  )
  const response = new Response(ReadableStream.from(packets), { headers: { 'content-type': 'text/event-stream' } })
  const rewritten = rewriteQwen4ToolCallResponse(response, { onStatus: (status) => statuses.push(status) })
  const text = await rewritten.text()
  const choices = [...text.matchAll(/^data: (\{.*)$/gm)].map(([, data = '']) => JSON.parse(data).choices[0])
  const all: Delta[] = choices.map(({ delta }) => delta)
  return {
    text,
    statuses,
    content: all.map(({ content = '' }) => content),
    calls: all.flatMap(({ tool_calls = [] }) => tool_calls),
    finish: choices.map(({ finish_reason }) => finish_reason).filter(Boolean),
  }
}

test('calls in a stream leave the text, however it is cut', async () => {
  const calls = `<tool_call>\n${call('read', { path: 'ä.md' })}</tool_call>\n<tool_call>${call('ls', {})}</tool_call>`
  const figures = 'data: {"choices":[{"delta":{}}],"quorlix_metrics":{"ttft_ms":9}}'
  // Cut twice, into deltas of up to five characters and then packets of seven bytes, so each tag
  // is spread over several of both.
  const answer = await stream(['I look ', 'at a < b.\n', ...(calls.match(/[\s\S]{1,5}/g) ?? []), figures])
  expect(answer.content.join('')).toBe('I look at a < b.\n')
  expect(answer.calls).toMatchObject([
    { index: 0, id: 'call_qwen4_1', function: { name: 'read', arguments: '{"path":"ä.md"}' } },
    { index: 1, id: 'call_qwen4_2', function: { name: 'ls', arguments: '{}' } },
  ])
  expect(answer.finish).toEqual(['tool_calls'])
  expect(answer.text).toContain('"quorlix_metrics":{"ttft_ms":9}')
})

test('text that only looks like a call is shown, at the latest at the end', async () => {
  // Without a finish reason or `[DONE]`, only the end of the body can let go of held text. `See `
  // arrives as its own delta, since only `<tool_` could begin a call.
  const open = await stream(['See <tool_', 'call> and'], { finish: '', done: false })
  expect(open.content).toEqual(['See ', '<tool_call> and'])
  const nonsense = await stream(['<tool_call>?</tool_call>!', ' a <tool'])
  expect(nonsense.content.join('')).toBe('<tool_call>?</tool_call>! a <tool')
  expect(nonsense.finish).toEqual(['stop'])
})

const shown = '<tool_call>{"name":"read","arguments":{"path":"a"}}</tool_call>'
const touch = `\n${shown}\n`

// The number is how many calls must come out; with 0 the answer is shown unchanged. Words on both
// sides of a call make it an example, a full stop behind it doesn't. In a code block it is one
// only if the answer goes on below. The last row loses 13 characters, the end tag's twelve and a
// closing brace, and still counts because the answer finishes with `stop`.
test.each([
  ['in a code block that goes on below', `So:\n\`\`\`xml${touch}\`\`\`\nThat is all.`, 0],
  ['below other lines of such a block', `\`\`\`\nA:\n\n${'a\n'.repeat(9)}${shown} B\n\`\`\``, 0],
  ['within a line', `Write \`${shown}\`.`, 0],
  ['between words', `The page says "${shown}", which I won't do.\nAnd "${shown}", too.`, 0],
  ['at the end of its line', `I look. ${shown}.\nThen I'll tell you.`, 1],
  ['beside and above others', `I look. ${shown} ${shown}\n${shown}`, 3],
  ['behind thoughts', `<think>Hm.</think>${shown} I look.`, 1],
  ['at the end, in a code block', `I look.\n\`\`\`json${touch}\`\`\`\n`, 1],
  ['two of them', `\`\`\`${touch}${touch}\`\`\``, 2],
  ['behind a code block', `\`\`\`\nls\n\`\`\`\nNow \`ls\`. ${shown}`, 1],
  ['without its end', `I look. ${shown.slice(0, -13)}`, 1],
])('a call that an answer shows is an example: %s', async (_, answer, calls) => {
  // Single characters, threes and the whole answer in one piece must give the same result.
  for (const size of [1, 3, 1000]) {
    const pieces = answer.match(new RegExp(`[^]{1,${size}}`, 'g'))!
    const streamed = await stream(pieces)
    expect(streamed.calls).toHaveLength(calls)
    expect(streamed.content.join('').includes(shown)).toBe(calls === 0)
    if (calls === 0) expect(streamed.content.join('')).toBe(answer)
  }
})

test('what stands below a call begins a new line', async () => {
  const answer = await stream([...`I look: ${shown}.\nThen I'll tell you.`])
  expect(answer.content.join('')).toBe("I look: .\nThen I'll tell you.")
})

test('an answer that was cut off holds no unfinished call', async () => {
  // The same cut text is a call when the answer finishes with `stop`. Here `length` says that the
  // model ran out of room, so its arguments may be incomplete.
  const answer = await stream([shown.slice(0, -13)], { finish: 'length' })
  expect(answer).toMatchObject({ calls: [], finish: ['length'] })
})

test('calls that the server makes itself stay as they are', async () => {
  const native = { tool_calls: [{ index: 0, id: 'x', function: { name: 'read', arguments: '<tool_call>' } }] }
  // The held `<tool` has to come out as text although a native call follows it, and the tags
  // behind that call are shown as written.
  const answer = await stream(['Now <tool', native, '<tool_call>a</tool_call>'], { finish: 'tool_calls' })
  expect(answer.content.join('')).toBe('Now <tool<tool_call>a</tool_call>')
  expect(answer.calls).toEqual(native.tool_calls)
})

test('the status in comments is told and taken out', async () => {
  const status = ': vx-status {"phase":"Reading","prefill_done":512,"prefill_total":-1}'
  const answer = await stream([status, ': keep-alive', 'Hi'])
  expect(answer.statuses).toEqual([{ phase: 'Reading', prefillDone: 512 }])
  // The pattern is tied to the very start, so the status may not leave a blank event behind.
  expect(answer.text).toMatch(/^: keep-alive\n\ndata: /)
})

test('answers that come as a whole', async () => {
  const rewrite = (content: string, type = 'application/json') => {
    const body = JSON.stringify({ choices: [{ message: { content }, finish_reason: 'stop' }] })
    return rewriteQwen4ToolCallResponse(new Response(body, { headers: { 'content-type': type } })).json()
  }
  const content = `<tool_call>${call('read', { path: 'a' })}</tool_call>`
  // Nothing but the call was written, so the content becomes null rather than an empty text.
  expect(await rewrite(content)).toMatchObject({
    choices: [{ finish_reason: 'tool_calls', message: { content: null, tool_calls: [{ id: 'call_qwen4_1' }] } }],
  })
  expect(await rewrite(content, 'text/plain')).toMatchObject({ choices: [{ message: { content } }] })
})
