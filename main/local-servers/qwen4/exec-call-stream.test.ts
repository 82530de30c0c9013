/*
 * Checks what a reader gets of a model's answer once the wrapper has run the calls within it, and
 * which codes are reported. Streamed cases go through `read`, which turns pieces of text into
 * server-sent events, passes them through a fresh wrapper and joins the text that comes out.
 * Answers in one piece are compared as whole JSON strings.
 */
import { expect, test } from 'vitest'
import { execCallWrapper } from './exec-call-stream.ts'

const call = (numbers: string, module = 'vx-exec-conf-lint') => `<exec_call module="${module}">${numbers}</exec_call>`
/**
 * What `[3,3,1,1,0,0]` must become. The receipt is written out, so a change in how it is derived
 * fails here too.
 */
const span = '<exec_return module="vx-exec-conf-lint" ok="true" receipt="sha256:a2905b61f1f762da">[1,0,0]</exec_return>'
const tooLong = '<exec_refuse module="unknown" code="span_exceeds_4kib" receipt="sha256:15ec7bf0b50732b4"/>'

/** What a reader gets of an answer whose text comes in these pieces, and what came of its calls. */
async function read(pieces: readonly string[], headers = {}) {
  const codes: string[] = []
  const wrap = execCallWrapper({ homeDir: '/nowhere', onReceipt: ({ code }) => codes.push(code) })
  // The closing chunk has no content: it makes the wrapper release a call that it still holds, as
  // in the case 'never ended'.
  const chunks = [...pieces.map((content) => ({ delta: { content } })), { delta: {}, finish_reason: 'stop' }]
  const events = chunks.map((choice) => `data: ${JSON.stringify({ id: 1, choices: [choice] })}\n\n`)
  const body = `${events.join('')}data: [DONE]\n\n`
  const answer = await wrap(new Response(body, { headers: { 'content-type': 'text/event-stream', ...headers } })).text()
  // Only text before the finishing event counts, so a held piece that was released after it would
  // be missing from the result.
  const upToEnd = answer.split('"finish_reason":"stop"')[0]!
  const texts = [...upToEnd.matchAll(/^data: (\{.*"content".*\})$/gm)].map(([, json]) => JSON.parse(json!))
  return { text: texts.map(({ choices }) => choices[0].delta.content).join(''), codes }
}

// In 'cut anywhere', `slice(6)` drops the `<exec_` that the first piece has already brought. In
// 'never ended, and long', the tag's 22 characters and 4100 digits make 4122 bytes, over the limit
// of 4096, so the refusal comes at once and ' Yes.' passes. In 'run by the server', the code stems
// from the return that already follows the call.
test.for([
  ['in one piece', [`So ${call('[3,3,1,1,0,0]')}.`], `So ${span}.`, ['ok']],
  [
    'cut anywhere',
    [
      'So <exec_',
      ...call('[3, 3,1,1,0,0]')
        .slice(6)
        .match(/.{1,7}/g)!,
      '.',
    ],
    `So ${span}.`,
    ['ok'],
  ],
  ['not only numbers', [call('[1,"2"]')], expect.stringContaining('malformed_exec_args'), ['malformed_exec_args']],
  ['too large a number', [call('[1e400]')], expect.stringContaining('arg_out_of_range'), ['arg_out_of_range']],
  ['run by the server', [call('[1]') + span], call('[1]') + span, ['ok']],
  ['never ended', ['Look: ', '<exec_call module="a">[1', ',2'], 'Look: <exec_call module="a">[1,2', []],
  [
    'never ended, and long',
    [`<exec_call module="a">${'1'.repeat(4100)}`, ' Yes.'],
    `${tooLong} Yes.`,
    ['span_exceeds_4kib'],
  ],
  [
    'only written about',
    [`Use <exec_call id="1"> or \`<exec_call>\`: ${'a'.repeat(5000)}`, '!'],
    expect.stringMatching(/^Use <exec_call id="1"> or `<exec_call>`: a{5000}!$/),
    [],
  ],
] as const)('a call %s', async ([, pieces, text, codes]) => {
  expect(await read(pieces)).toEqual({ text, codes })
})

test('whole answers have their calls run too, others stay as they are', async () => {
  const wrap = execCallWrapper({ homeDir: '/nowhere', onReceipt() {} })
  const answer = (content: string) => JSON.stringify({ choices: [{ message: { content } }], usage: { total: 1 } })
  expect(await wrap(new Response(answer(call('[3,3,1,1,0,0]')))).text()).toBe(answer(span))
  // A failed answer, and one whose server runs calls itself, must come back unchanged although
  // each holds a complete call.
  for (const init of [{ status: 500 }, { headers: { 'x-vx-classe-inline': '1' } }]) {
    expect(await wrap(new Response(answer(call('[1]')), init)).text()).toBe(answer(call('[1]')))
  }
})
