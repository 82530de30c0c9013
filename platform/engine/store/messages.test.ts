/*
 * Reads transcripts by their bounds and in portions. Both tests share one database in memory, so
 * each adds a session of its own and uses other message ids.
 */
import { afterAll, expect, test } from 'vitest'
import { openStore } from './store.ts'

const { close, sessions, transcript } = openStore(':memory:')
afterAll(close)

const time = { created: 1, updated: 1 }
const addSession = (id: string) =>
  sessions.add({ id, title: '', agent: 'build', location: { directory: '/' }, metadata: {}, time })

test('a part of a transcript is read without the rest', () => {
  addSession('ses_1')
  for (const id of ['1', '2', '3', '4', '5']) transcript.append('ses_1', { type: 'user', id, text: '', time })
  transcript.deleteFrom('ses_1', '5')
  const read = (part: Parameters<typeof transcript.read>[1]) =>
    transcript
      .read('ses_1', part)
      .map(({ id }) => id)
      .join('')
  expect(read({})).toBe('1234')
  expect(read({ last: 3 })).toBe('234')
  // The count goes back from `before`, which is itself left out.
  expect(read({ last: 3, before: '3' })).toBe('12')
  expect(read({ after: '2', last: 9 })).toBe('34')
  expect(read({ after: '4' })).toBe('')
  expect(() => read({ after: '5' })).toThrow('There is no message 5')
})

test('a long transcript is read in portions of many short messages or a few long ones', () => {
  addSession('ses_2')
  const model = { providerID: 'test', id: 'small' }
  for (let number = 0; number < 300; number++) {
    const content = [{ type: 'text', text: 'x'.repeat(number < 250 ? 1 : 100_000) }] as const
    transcript.append('ses_2', {
      type: 'assistant',
      id: `a${number}`,
      agent: 'build',
      model,
      content: [...content],
      time,
    })
  }
  const portions = [...transcript.readInPortions('ses_2', { last: 253 })]
  // The messages a47 to a246 reach the limit of 200. Then a247 to a252 go together: one more is
  // taken while those ahead of it have less than 250,000 bytes, and a long part has 100,025. The
  // 47 left make 15 threes and a two.
  expect(portions.map(({ length }) => length)).toEqual([200, 6, ...Array(15).fill(3), 2])
  expect(portions.flat().map(({ id }) => id)).toEqual(Array.from({ length: 253 }, (_, index) => `a${47 + index}`))
})
