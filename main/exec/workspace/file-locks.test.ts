/*
 * Checks in what order locks are granted, and what remains when a waiting request is stopped. The
 * helper notes a request's name when its lock comes and the error's message when it fails, so one
 * array shows order and outcome. Requests that have to wait are started without `await`.
 */
import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { FileOperationLockManager } from './file-locks.ts'

/** Notes in which order requests are granted, and how each gives its lock back. */
function locks() {
  const manager = new FileOperationLockManager()
  const granted: string[] = []
  const releases = new Map<string, () => void>()
  const note = (name: string, lock: Promise<() => void>) =>
    lock.then(
      (release) => {
        granted.push(name)
        releases.set(name, release)
      },
      ({ message }) => granted.push(message),
    )
  return {
    manager,
    granted,
    file: (name: string, file: string, signal?: AbortSignal) => note(name, manager.acquireFileLock(file, signal)),
    all: (name: string, signal?: AbortSignal) => note(name, manager.acquireExclusiveLock(signal)),
    async release(name: string) {
      releases.get(name)!()
      // A grant reaches `granted` through promise callbacks, and one turn of the event loop lets
      // them run before the test looks.
      await setImmediate()
    },
  }
}

test('one at a time for each file, in the order of the requests', async () => {
  const { manager, granted, file, release } = locks()
  await Promise.all([file('a1', '/a'), file('b1', '/b')])
  void file('a2', '/a')
  // Resolves to `/a`, so it queues behind a2.
  void file('a3', '/x/../a')
  void file('b2', '/b')
  // Two paths are locked, `/a` and `/b`; a2, a3 and b2 had to wait.
  expect([manager.activeFileCount, manager.contentionWaits]).toEqual([2, 3])

  await release('b1')
  await release('a1')
  // By now a2 holds `/a`. If this second call counted, it would free the path under a2 and let a3
  // in too early.
  await release('a1')
  expect(granted).toEqual(['a1', 'b1', 'b2', 'a2'])
  await release('a2')
  expect(granted.at(-1)).toBe('a3')
})

test('the lock for all waits for everyone before it, and everyone after it waits', async () => {
  const { granted, file, all, release } = locks()
  await file('a', '/a')
  void all('all')
  // `/b` is free, but the request for all stands before it in the queue.
  void file('b', '/b')
  void all('all again')
  await setImmediate()
  expect(granted).toEqual(['a'])
  await release('a')
  expect(granted).toEqual(['a', 'all'])
  await release('all')
  expect(granted).toEqual(['a', 'all', 'b'])
  await release('b')
  expect(granted.at(-1)).toBe('all again')
})

test('who is stopped while waiting holds up nobody', async () => {
  const { manager, granted, file, all, release } = locks()
  const stop = new AbortController()
  await file('a', '/a')
  void file('a2', '/a', stop.signal)
  void all('all', stop.signal)
  void file('b', '/b')
  stop.abort()
  await setImmediate()
  expect(granted.toSorted()).toEqual([
    'Exclusive file lock aborted while waiting.',
    'File operation lock aborted while waiting for /a.',
    'a',
    'b',
  ])
  // `/c` is free too: a signal that is already aborted fails the request before it enters the
  // queue.
  await file('late', '/c', stop.signal)
  expect(granted.at(-1)).toBe('File operation lock acquisition aborted.')
  await release('a')
  await release('b')
  expect(manager.activeFileCount).toBe(0)
})

test('a lock that comes in the moment of the stop is given back', async () => {
  const { manager, granted, file } = locks()
  const stop = new AbortController()
  const release = await manager.acquireFileLock('/a')
  const waiting = file('a2', '/a', stop.signal)
  // Grants `/a` to a2 at once, but a2's code goes on only after the abort in the next line. So it
  // already holds the lock when it sees the stop.
  release()
  stop.abort()
  await waiting
  expect(granted).toEqual(['File operation lock aborted while waiting for /a.'])
  expect(manager.activeFileCount).toBe(0)
})
