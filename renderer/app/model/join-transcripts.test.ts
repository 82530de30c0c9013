import { expect, test } from 'vitest'
import { message } from '../update/tell.fixture.ts'
import { joinTranscripts } from './join-transcripts.ts'

/** Each word is a prompt; what stands behind a colon was said to it. */
const chat = (where: string, ...turns: readonly string[]) =>
  turns.flatMap((turn, place) => {
    const [prompt = '', ...replies] = turn.split(':')
    const id = `${where}${place}`
    return [message(id, 'user', prompt), ...replies.map((text, nth) => message(`${id}-${nth}`, 'assistant', text))]
  })

test.each([
  ['begun without the account', ['b:2'], ['a:1', 'b:2'], 'a 1 b 2'],
  ['gone on without it', ['a:1', 'c:3', 'phone:4'], ['a:1', 'b:2', 'c:3', 'd:5'], 'a 1 b 2 c 3 d 5 phone 4'],
  ['gone on without it, long after the beginning', ['a:1', 'c:3'], ['b:2', 'c:3'], 'a 1 b 2 c 3'],
  ['only that is known here', ['a:1'], ['b:2'], 'a 1 b 2'],
  ['the same words twice', ['go:1', 'go:3'], ['go:1', 'go:2', 'go:3'], 'go 1 go 2 go 3'],
  ['an answer that came when the account was left', ['a', 'b:2'], ['a:1', 'b:2'], 'a 1 b 2'],
  ['nothing of it here', ['a:1'], [], 'a 1'],
])('%s', (_, inCloud, here, joined) => {
  const messages = joinTranscripts(chat('cloud', ...inCloud), chat('here', ...here))
  expect(messages.map(({ text }) => text).join(' ')).toBe(joined)
})
