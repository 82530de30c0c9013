/*
 * Checks that a process with an unanswered file request still gets ended, by a signal from
 * outside.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'

test.skipIf(process.platform === 'win32')('a process ends while a drive is silent', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vantrel-own-process-'))
  // Whoever opens a pipe that nobody writes to waits as for such a drive.
  const silent = join(folder, 'silent')
  execFileSync('mkfifo', [silent])
  // Runs in a child, as `exit` would end the test's own process; with `-e`, `process.argv[1]` is
  // the pipe's path.
  const script = `
    const { ownProcess } = await import('${new URL('./own-process.ts', import.meta.url).href}')
    const { open } = await import('node:fs/promises')
    void open(process.argv[1])
    ownProcess.exit(0)`
  const asking = spawn(process.execPath, ['--input-type=module', '-e', script, silent])
  await once(asking, 'exit')
  rmSync(folder, { recursive: true })
  // A process that ended by itself would have no signal here.
  expect(asking.signalCode).toBe('SIGKILL')
})
