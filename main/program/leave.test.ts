/*
 * Tests the question before quitting with a fake app, dialogs and windows: trying again after a
 * window that never showed its page, and a second wish to leave while the question is open.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { leaving } from './leave.ts'

const bringForward = vi.fn()

afterEach(() => void vi.useRealTimers())

test('where no window can open, the program looks for a screen now and then while an agent works', async () => {
  vi.useFakeTimers()
  const quit = vi.fn()
  const show = vi.fn()
  const work = vi.fn(() => 'agent' as 'agent' | null)
  const dialogs = { message: async () => 0, bringForward }
  const leave = leaving({ app: { quit }, dialogs, work, primaryWindow: () => null, show })
  await leave()
  for (const tries of [1, 2]) {
    // The message answers 0, so the call before opened a window, and no page ever loads. This call
    // finds it still opening and only sets the ten-second timer.
    await leave() // the window has closed at once
    vi.advanceTimersByTime(9_999)
    expect(show).toHaveBeenCalledTimes(tries)
    vi.advanceTimersByTime(1)
  }
  // With no work left the program quits at once, though a window still counts as opening.
  work.mockReturnValue(null)
  await leave()
  expect(quit).toHaveBeenCalled()
})

test('who leaves again gets the same question in front', async () => {
  const answer = Promise.withResolvers<number>()
  const dialogs = { message: vi.fn(() => answer.promise), bringForward }
  const quit = vi.fn()
  const leave = leaving({ app: { quit }, dialogs, work: () => 'agent', primaryWindow: () => null, show: () => {} })
  const first = leave()
  await leave()
  expect(bringForward).toHaveBeenCalledExactlyOnceWith(null, answer.promise)
  answer.resolve(1)
  await first
  expect([dialogs.message.mock.calls.length, quit.mock.calls.length]).toEqual([1, 1])
})
