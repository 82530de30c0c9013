/*
 * Runs real shell children through `stopChild` and `killProcessTree` and judges by the signal, or
 * by the closed output, how they ended.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { killProcessTree, stopChild } from './process.ts'

/** Runs a shell script and waits for its first output. */
async function start(script: string): Promise<ChildProcess> {
  const child = spawn('sh', ['-c', script], { stdio: ['ignore', 'pipe', 'ignore'] })
  await once(child.stdout, 'data')
  return child
}

test('stops a child, also one that will not end', async () => {
  const polite = await start('echo; exec sleep 30')
  await stopChild(polite, 5000)
  expect(polite.signalCode).toBe('SIGTERM')

  // The shell ignores SIGTERM, so only the SIGKILL after 50 ms ends it. `echo` comes after `trap`,
  // or the signal could arrive before the trap is set.
  const stubborn = await start('trap "" TERM; echo; while true; do sleep 1; done')
  await stopChild(stubborn, 50)
  expect(stubborn.signalCode).toBe('SIGKILL')

  // A child that failed to spawn has no `pid`, so `stopChild` returns at once. Its `error` event
  // needs a listener, or it would be thrown.
  const missing = spawn('/no/such/program')
  missing.on('error', () => {})
  await stopChild(missing, 5000)
})

test('kills a process with its children', async () => {
  const parent = await start('sleep 30 & echo; wait')
  // The output closes when nobody is left who could write into it.
  const closed = once(parent, 'close')
  expect(await killProcessTree(parent.pid!)).toBe(true)
  await closed
  // Refused before any signal: `kill(-1)` would reach far more than one group.
  expect(await killProcessTree(1)).toBe(false)
})
