import { afterEach, expect, test, vi } from 'vitest'
import { leaving } from './leave.ts'

afterEach(() => void vi.useRealTimers())

test('where no window can open, the program looks for a screen now and then while an agent works', async () => {
  vi.useFakeTimers()
  const quit = vi.fn()
  const show = vi.fn()
  const work = vi.fn(() => 'agent' as 'agent' | null)
  const leave = leaving({ app: { quit }, dialogs: { message: async () => 0 }, work, primaryWindow: () => null, show })
  await leave()
  for (const tries of [1, 2]) {
    await leave() // the window has closed at once
    vi.advanceTimersByTime(9_999)
    expect(show).toHaveBeenCalledTimes(tries)
    vi.advanceTimersByTime(1)
  }
  work.mockReturnValue(null)
  await leave()
  expect(quit).toHaveBeenCalled()
})
