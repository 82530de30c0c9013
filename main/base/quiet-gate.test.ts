import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { QuietGate } from './quiet-gate.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** How long a wait of at most 400 ms takes, when the page asks for files at these times, the first of which is itself. */
async function waited(requests: [start: number, end: number][], closesAt?: number): Promise<number> {
  const gate = new QuietGate()
  const start = Date.now()
  const opened = gate.wait(40, 400).then(() => Date.now() - start)
  for (const [place, [from, to]] of requests.entries()) {
    setTimeout(() => gate.requestStarted({ isScript: place > 0 }), from)
    setTimeout(() => gate.requestFinished(), to)
  }
  if (closesAt) setTimeout(() => gate.open(), closesAt)
  await vi.runAllTimersAsync()
  expect(await gate.wait(40, 400)).toBeUndefined()
  return opened
}

test('opens once the page has its files', async () => {
  expect(await waited([[0, 5], [10, 60], [50, 90], [100, 110]])).toBe(150) // biome-ignore format: times in one line
  expect(await waited([[0, 5], [200, 210]])).toBe(250) // biome-ignore format: times in one line
  expect(await waited([[0, 5], [10, 1000]])).toBe(400) // biome-ignore format: times in one line
  expect(await waited([[0, 5], [10, 1000]], 70)).toBe(70) // biome-ignore format: times in one line
})
