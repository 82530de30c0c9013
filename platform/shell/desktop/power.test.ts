/*
 * Runs the power code against small shell scripts that take the place of the desktop's tools. A
 * file named held shows from outside whether a block is active, and in the second test it carries
 * a process id instead. The last test needs no tools, just a fake clock.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createPower } from './power.ts'

// Stand-ins for the desktop's tools: one holds a block while its file exists, the other reports the coming sleep.
const folder = mkdtempSync(join(tmpdir(), 'vantrel-power-'))
const held = join(folder, 'held')
const env = { PATH: `${folder}:${process.env.PATH}` }
function tool(name: string, script: string) {
  writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`)
  chmodSync(join(folder, name), 0o755)
}
beforeAll(() => {
  // The loop leaves the last argument in $last, here cat. It runs until its input closes, and then
  // the file goes away.
  tool('systemd-inhibit', `touch ${held}; for last; do :; done; "$last"; rm ${held}`)
  tool('gdbus', `echo "/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (true,)"; exec sleep 60`)
})
afterAll(() => rmSync(folder, { recursive: true }))

test.runIf(process.platform === 'linux')(
  'blocks last until they are given back; the coming sleep is reported',
  async () => {
    const power = createPower(env)
    const id = power.block()
    await vi.waitUntil(() => existsSync(held))
    expect(power.isBlocked(id)).toBe(true)
    power.unblock(id)
    expect(power.isBlocked(id)).toBe(false)
    await vi.waitUntil(() => !existsSync(held))
    await new Promise<void>((done) => power.on('suspend', done))

    // A program that can't be started reports this after block() has returned, so the id counts as
    // blocked for a moment.
    const missing = createPower({ PATH: '/nowhere' })
    const never = missing.block()
    await vi.waitUntil(() => !missing.isBlocked(never))
  },
)

test.runIf(process.platform === 'linux')('the one who waits for the sleep ends with a killed program', async () => {
  // The id is written before exec, which keeps it, so the file names the very process that must
  // end.
  tool('gdbus', `echo $$ > ${held}; echo "PrepareForSleep (true,)"; exec sleep 60`)
  const module = new URL('./power.ts', import.meta.url).href
  const script = `const { createPower } = await import('${module}'); createPower(process.env).on('suspend', () => console.log())`
  const program = spawn(process.execPath, ['--input-type=module', '-e', script], { env })
  await once(program.stdout, 'data')
  const monitor = Number(readFileSync(held, 'utf8'))
  expect(isRunning(monitor)).toBe(true)
  // SIGKILL leaves the program no chance to clean up, so the closing of its pipes has to end the
  // monitor.
  program.kill('SIGKILL')
  await vi.waitUntil(() => !isRunning(monitor))
  rmSync(held)
})

function isRunning(pid: number): boolean {
  try {
    // Signal 0 only asks whether the process exists, and throws when it doesn't.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

test('a clock that jumped means that the system has slept', () => {
  vi.useFakeTimers()
  const resumed = vi.fn()
  createPower({}).on('resume', resumed)
  vi.advanceTimersByTime(60_000)
  expect(resumed).not.toHaveBeenCalled()
  // The next tick sees 60,000 + 5000 ms since the last one, above the limit of 20,000.
  vi.setSystemTime(Date.now() + 60_000)
  vi.advanceTimersByTime(5000)
  expect(resumed).toHaveBeenCalledOnce()
  vi.useRealTimers()
})
