/*
 * Runs the functions of the fixture in real threads and checks what reaches the caller: answers,
 * failures, and the reasons for which a call was stopped. `call` starts a thread for each call,
 * while `count` in the last test keeps one.
 */
import { expect, test } from 'vitest'
import { runInThread } from './thread.ts'

const call = runInThread<typeof import('./thread.fixture.ts')>(new URL('./thread.fixture.ts', import.meta.url))

test('a function of a module answers from a thread', async () => {
  expect(await call('add', [2, 3])).toBe(5)
})

test('whatever keeps a thread from answering is a failure', async () => {
  await expect(call('fail', [])).rejects.toMatchObject({ message: 'No such thing.', code: 'ENOENT' })
  await expect(call('leave', [])).rejects.toThrow('ended without an answer (3)')
  await expect(call('uncopyable', [])).rejects.toThrow('could not be cloned')
})

test('work that takes too long, or that nobody wants any more, is ended', async () => {
  await expect(call('workForEver', [], { withinMs: 50 })).rejects.toThrow('timeout')
  const stop = new AbortController()
  const working = call('workForEver', [], { signal: stop.signal })
  // The call has begun listening to the signal by the time it returns its promise, so an abort
  // right after it isn't missed.
  stop.abort(new Error('Stopped.'))
  await expect(working).rejects.toThrow('Stopped.')
  // A signal that is already aborted fails the call before any thread starts.
  await expect(call('add', [1, 1], { signal: stop.signal })).rejects.toThrow('Stopped.')
})

test('a kept thread remembers, serves calls side by side, and is a new one after a call was stopped', async () => {
  const count = runInThread<typeof import('./thread.fixture.ts')>(new URL('./thread.fixture.ts', import.meta.url), {
    isKept: true,
  })
  expect(await Promise.all([count('countCalls', []), count('countCalls', [])])).toEqual([1, 2])
  await expect(count('fail', [])).rejects.toThrow('No such thing.')
  // A failed call leaves the kept thread running, so its counter goes on from 2.
  expect(await count('countCalls', [])).toBe(3)
  await expect(count('workForEver', [], { withinMs: 50 })).rejects.toThrow('timeout')
  // The timeout closed the thread, and the new one loads the module afresh.
  expect(await count('countCalls', [])).toBe(1)
})
