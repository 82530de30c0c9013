import { readFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { startTestHarness } from '../harness.fixture.ts'

test('a command that prints without end is killed, and its file stays small', async () => {
  const { ask, event, harness, results } = await startTestHarness({
    config: { maxShellOutputBytes: 8192 },
    answers: [[{ call: 'shell', input: { command: 'while echo 0123456789; do :; done' } }], ['Oh.']],
  })
  await ask('Go.')
  const { info } = await event('shell.created')
  await vi.waitFor(() => expect(harness.diag.shellOutputWatchdogKills).toBe(1))
  const output = await readFile(info.file, 'utf8')
  expect(output).toHaveLength(8192)
  expect(output).toMatch(/capped at 8192 bytes and runaway process terminated\.\]\n$/)
  expect(await results()).toEqual([expect.stringContaining('[exit code: 137]')])
})
