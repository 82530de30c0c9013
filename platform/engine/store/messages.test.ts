import { afterAll, expect, test } from 'vitest'
import { openStore } from './store.ts'

const { close, sessions, transcript } = openStore(':memory:')
afterAll(close)

test('a part of a transcript is read without the rest', () => {
  const time = { created: 1, updated: 1 }
  sessions.add({ id: 'ses_1', title: '', agent: 'build', location: { directory: '/' }, metadata: {}, time })
  for (const id of ['1', '2', '3', '4', '5']) transcript.append('ses_1', { type: 'user', id, text: '', time })
  transcript.deleteFrom('ses_1', '5')
  const read = (part: Parameters<typeof transcript.read>[1]) =>
    transcript
      .read('ses_1', part)
      .map(({ id }) => id)
      .join('')
  expect(read({})).toBe('1234')
  expect(read({ last: 3 })).toBe('234')
  expect(read({ last: 3, before: '3' })).toBe('12')
  expect(read({ after: '2', last: 9 })).toBe('34')
  expect(read({ after: '4' })).toBe('')
  expect(() => read({ after: '5' })).toThrow('There is no message 5')
})
