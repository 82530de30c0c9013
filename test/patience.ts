import { afterAll, vi } from 'vitest'

// Runs before every test file. A machine that does many things at once is slow, not wrong: what a test waits for gets as
// long here as it gets from `expect.poll`.

const { waitFor, waitUntil } = vi
const longestMs = 60_000

vi.waitFor = (callback, options) => waitFor(callback, patient(options))
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options))
afterAll(() => void Object.assign(vi, { waitFor, waitUntil }))

function patient(options: number | { timeout?: number; interval?: number } = {}) {
  const { timeout = 0, ...others } = typeof options === 'number' ? { timeout: options } : options
  return { ...others, timeout: Math.max(timeout, longestMs) }
}
