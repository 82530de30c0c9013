import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { QuietGate } from './quiet-gate.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** How long a wait of at most 400 ms takes, when the page asks for files at these times. */
async function waited(requests: [start: number, end: number][], closesAt?: number): Promise<number> {
  const gate = new QuietGate()
  const start = Date.now()
  const opened = gate.wait(40, 400).then(() => Date.now() - start)
  for (const [from, to] of requests) {
    setTimeout(() => gate.requestStarted(), from)
    setTimeout(() => gate.requestFinished(), to)
  }
  if (closesAt) setTimeout(() => gate.open(), closesAt)
  await vi.runAllTimersAsync()
  expect(await gate.wait(40, 400)).toBeUndefined()
  return opened
}

test('opens once the page has its files', async () => {
  expect(await waited([])).toBe(40)
  expect(await waited([[10, 60], [50, 90], [100, 110]])).toBe(150) // biome-ignore format: times in one line
  expect(await waited([[10, 1000]])).toBe(400)
  expect(await waited([[10, 1000]], 70)).toBe(70)
})
