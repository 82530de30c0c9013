/*
 * Checks joinTranscripts and withoutRetried on transcripts written in shorthand. The chat helper
 * turns each string into a prompt and its replies, the table compares the joined texts in order,
 * and the last two tests look at start times and at retried prompts.
 */
import { expect, test } from 'vitest'
import { message } from '../update/tell.fixture.ts'
import { joinTranscripts, withoutRetried } from './join-transcripts.ts'

/** Each word is a prompt; what stands behind a colon was said to it. */
const chat = (where: string, ...turns: readonly string[]) =>
  turns.flatMap((turn, place) => {
    // "a:" gives one empty reply, which is a failed turn, while "a" gives no reply at all, which
    // doesn't count as failed.
    const [prompt = '', ...replies] = turn.split(':')
    const id = `${where}${place}`
    return [message(id, 'user', prompt), ...replies.map((text, nth) => message(`${id}-${nth}`, 'assistant', text))]
  })

// With "go" said repeatedly, whole turns are matched before bare prompts; otherwise go:2 here
// would be taken for the cloud's go:3 and vanish.
test.each([
  ['begun without the account', ['b:2'], ['a:1', 'b:2'], 'a 1 b 2'],
  ['gone on without it', ['a:1', 'c:3', 'phone:4'], ['a:1', 'b:2', 'c:3', 'd:5'], 'a 1 b 2 c 3 d 5 phone 4'],
  ['gone on without it, long after the beginning', ['a:1', 'c:3'], ['b:2', 'c:3'], 'a 1 b 2 c 3'],
  ['only that is known here', ['a:1'], ['b:2'], 'a 1 b 2'],
  ['the same words twice', ['go:1', 'go:3'], ['go:1', 'go:2', 'go:3'], 'go 1 go 2 go 3'],
  ['an answer that came when the account was left', ['a', 'b:2'], ['a:1', 'b:2'], 'a 1 b 2'],
  ['asked again without it', ['a:'], ['a:1'], 'a 1'],
  ['failed, which only the cloud knows', ['a:'], ['a'], 'a '],
  ['nothing of it here', ['a:1'], [], 'a 1'],
])('%s', (_, inCloud, here, joined) => {
  const messages = joinTranscripts(chat('cloud', ...inCloud), chat('here', ...here))
  expect(messages.map(({ text }) => text).join(' ')).toBe(joined)
})

test('what was said here without the account follows what another device had said before', () => {
  const at = (times: readonly number[], messages: ReturnType<typeof chat>) =>
    messages.map((message, place) => ({ ...message, startedAtMs: times[place]! }))
  // Times go by message, not by turn: b has 0 and its reply 3, so the turn counts as 3, behind
  // phone (2) and before later (4).
  const joined = joinTranscripts(
    at([1, 2, 4], chat('cloud', 'a', 'phone', 'later')),
    at([0, 0, 3], chat('here', 'a', 'b:2')),
  )
  expect(joined.map(({ text }) => text)).toEqual(['a', 'phone', 'b', '2', 'later'])
})

test('what failed and was asked again is shown once', () => {
  const shown = (...turns: readonly string[]) => withoutRetried(chat('cloud', ...turns)).map(({ id }) => id)
  expect(shown('a:1', 'go:', 'go:', 'go:2')).toEqual(['cloud0', 'cloud0-0', 'cloud3', 'cloud3-0'])
  expect(shown('go:1', 'go:2', 'b:', 'c')).toHaveLength(7)
})
