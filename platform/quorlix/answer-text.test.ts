import type { Token } from 'node-llama-cpp'
import { expect, test } from 'vitest'
import { AnswerText } from './answer-text.ts'
import { ChatTemplate } from './chat-template.ts'

/** Reads an answer whose tokens are the given pieces of text or bytes. As in many models, a first space is not shown. */
function read(prompt: string, pieces: (string | number[])[]) {
  // Joins the bytes before decoding, since a character split over pieces can't be decoded one
  // piece at a time.
  const write = (tokens: Token[]) => Buffer.concat(tokens.map((token) => Buffer.from(pieces[token]!))).toString()
  const marks = { thinking: '<think>', thought: '</think>', calls: [], hasJsonCalls: false, empty: [] }
  // Drops the first space only while nothing but blanks stands before it. Without `before`, ` b`
  // in the second row would lose its space as well.
  const answer = new AnswerText({ prompt, marks, tools: [] }, (tokens, before) =>
    write(before).trim() ? write(tokens) : write(tokens).replace(/^ /, ''),
  )
  const deltas = [...pieces.flatMap((_, index) => answer.add(index as Token)), ...answer.end(false)]
  const join = (name: string) => deltas.map((delta) => (name in delta ? Object.values(delta)[0] : '')).join('')
  return { thought: join('reasoning_content'), said: join('content'), pieces: deltas.length }
}

// In the emoji row the first two pieces end in a replacement character and are held; the third
// completes it, so with `!` there are two deltas.
test.each([
  ['plain text comes at once', '', ['\n', 'Hel', 'lo'], { thought: '', said: 'Hello', pieces: 2 }],
  ['spaces between words', '', [' a', ' ', ' b'], { said: 'a  b' }],
  ['thinking', '', ['<th', 'ink>\nHm', 'm</', 'think>\n\n', 'Yes'], { thought: 'Hmm', said: 'Yes' }],
  ['thinking that the prompt opened', '<think>\n', ['Hmm', '</think>', 'Yes'], { thought: 'Hmm', said: 'Yes' }],
  ['thinking without an end', '<think>', ['a < b </thi'], { thought: 'a < b </thi', said: '' }],
  ['tags that the answer talks about', '', ['Use <think>', ' and </think>'], { said: 'Use <think> and </think>' }],
  ['a character in several tokens', '', [[0xf0, 0x9f], [0x91], [0x8b], '!'], { said: '👋!', pieces: 2 }],
  ['a character that never ends', '', ['a', [0xf0, 0x9f]], { said: 'a\uFFFD' }],
])('%s', (_, prompt, pieces, expected) => {
  expect(read(prompt, pieces)).toMatchObject(expected)
})

test('a model whose file has no template ends its answer in words', () => {
  const { marks } = new ChatTemplate(undefined, { bos_token: '', eos_token: '' })
  const pieces = ['Hello', '.<|', 'im_', 'end|>\n', '<|im_start|>user']
  const answer = new AnswerText({ prompt: '', marks, tools: [] }, (tokens) => tokens.map((at) => pieces[at]).join(''))
  const said: unknown[] = []
  // Stops as soon as the end mark is recognized, here spread over three pieces. The `<|` that came
  // with the full stop must not be told.
  for (let at = 0; !answer.hasEnded; at++) said.push(...answer.add(at as Token))
  expect([...said, ...answer.end(false)]).toEqual([{ content: 'Hello' }, { content: '.' }])
})
