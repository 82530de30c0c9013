/*
 * Lets the watchdog cut real files back, first inside a whole harness with an endless shell
 * command, then alone. It looks at intervals of its own, so both tests poll for the outcome.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTestHarness } from '../harness.fixture.ts'
import { OutputWatchdog } from './shell-output-watchdog.ts'

test('a command that prints without end is killed, and its file stays small', async () => {
  const { ask, event, harness, results } = await startTestHarness({
    config: { maxShellOutputBytes: 8192 },
    answers: [[{ call: 'shell', input: { command: 'while echo 0123456789; do :; done' } }], ['Oh.']],
  })
  await ask('Go.')
  const { info } = await event('shell.created')
  await vi.waitFor(() => expect(harness.diag.shellOutputWatchdogKills).toBe(1))
  const output = await readFile(info.file, 'utf8')
  // Exact, because the file is cut to 8192 less the length of the note, and then the note is
  // added.
  expect(output).toHaveLength(8192)
  expect(output).toMatch(/capped at 8192 bytes and runaway process terminated\.\]\n$/)
  expect(await results()).toEqual([expect.stringContaining('[exit code: 137]')])
})

test('what can’t be removed keeps no output from being cut back', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-outputs-'))
  const watchdog = new OutputWatchdog(4096)
  onTestFinished(async () => {
    watchdog.close()
    await rm(folder, { recursive: true })
  })
  // A folder in place of a file: reading it gives no process number, and `rm` without `recursive`
  // fails. The second output must still be cut.
  watchdog.registerPidFile(folder)
  for (const name of ['first', 'second']) {
    const file = path.join(folder, name)
    await writeFile(file, 'x'.repeat(5000))
    watchdog.registerOutputFile(file)
    await vi.waitFor(async () => expect((await stat(file)).size).toBe(4096))
  }
})
