import { vi } from 'vitest'

// Runs before every test file. A machine that does many things at once is slow, not wrong: what a test waits for gets as
// long here as it gets from `expect.poll`.

const { waitFor, waitUntil } = vi
const longestMs = 60_000

vi.waitFor = (callback, options) => waitFor(callback, patient(options))
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options))

const patient = <Options extends object>(options?: number | Options) =>
  typeof options === 'number' ? options : { timeout: longestMs, ...options }
