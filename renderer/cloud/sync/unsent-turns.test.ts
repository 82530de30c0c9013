/*
 * Checks that turns the cloud lacks are put back where they were said, and that an answer isn't
 * shown without its prompt. Two turns of a prompt and an answer serve as the full conversation,
 * from which events are taken away.
 */
import { expect, test } from 'vitest'
import { readSessionSnapshot } from './session-snapshot.ts'
import { snapshotToChatMessages } from './synced-conversation.ts'
import { withKnownPrompt, withUnsentTurns } from './unsent-turns.ts'

const asked = (turn: string, createdMs: number) => ({ turn, kind: 'user_message', text: `${turn}?`, createdMs })
const answered = (turn: string, createdMs: number) => ({ turn, kind: 'completed', text: `${turn}.`, createdMs })
const turns = [asked('a', 1), answered('a', 2), asked('b', 3), answered('b', 4)]

test.each(turns)('$text stands where it was said when the cloud has all but that', (lacking) => {
  const known = turns.filter((event) => event !== lacking)
  const events = known.map((event, index) => ({ ...event, turnId: event.turn, sequence: index + 1 }))
  const { kind, text, turn, createdMs } = lacking
  // The presence of userText marks a write as a prompt, so an answer must not have the key at all.
  const write = { turn, events: [lacking], ...(kind === 'user_message' && { userText: text }) }
  const unsent = { operation: text, conversationId: 'c', writes: [write], createdAtMs: createdMs }
  const { messages } = snapshotToChatMessages(withUnsentTurns(readSessionSnapshot({ events }), [unsent]))
  // Without 'a.', for example, it goes before 'b?', the first later prompt, with a sequence just
  // above 1.
  expect(messages.map((message) => message.text)).toEqual(turns.map((event) => event.text))
})

test('a copy that lacks a prompt doesn’t get its answer either', () => {
  const write = ({ text, turn, kind }: (typeof turns)[number]) => ({
    operation: text,
    conversationId: 'c',
    writes: [{ turn, ...(kind === 'user_message' && { userText: text }) }],
    createdAtMs: 1,
  })
  const copy = readSessionSnapshot({ events: [{ ...asked('a', 1), turnId: 'a', sequence: 1 }] })
  const kept = (...unsent: typeof turns) => withKnownPrompt(unsent.map(write), copy).map(({ operation }) => operation)
  // 'b.' goes when neither the copy nor the waiting writes have its prompt, and stays when 'b?'
  // waits along with it.
  expect([kept(answered('a', 2), answered('b', 4)), kept(...turns.slice(2))]).toEqual([['a.'], ['b?', 'b.']])
})
