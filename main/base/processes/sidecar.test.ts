/*
 * Boots small Node scripts as HTTP servers through `HttpSidecarSupervisor` and follows them
 * through start, failure, cancelling and stop. The supervisors share one data folder and the run
 * name `echo`, so one finds through the pid and port files what another has started. The tests
 * therefore have to run one after the other, each leaving no program behind.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { findFreeLocalPort } from './free-port.ts'
import { isProcessAlive } from './leftover-process.ts'
import { HttpSidecarSupervisor, type SidecarSpawnRequest } from './sidecar.ts'

const dataFolder = mkdtempSync(path.join(tmpdir(), 'sidecar-'))
const started: HttpSidecarSupervisor<string, string>[] = []
// `splice(0)` empties the list while handing it over, so no supervisor is stopped again after a
// later test.
afterEach(() => Promise.all(started.splice(0).map((sidecar) => sidecar.stop())))
afterAll(() => rmSync(dataFolder, { recursive: true }))

function supervise(timings: { bootTimeoutMs?: number; stopTimeoutMs?: number } = {}) {
  const parseHealth = (answer: unknown) => (answer as { says?: string }).says ?? null
  const sidecar = new HttpSidecarSupervisor<string, string>({
    name: 'echo-serve',
    runName: 'echo',
    healthPollMs: 20,
    dataFolder,
    parseHealth,
    ...timings,
  })
  started.push(sidecar)
  return sidecar
}

const answering = (says: string) =>
  `require('http').createServer((request, response) => response.end('{"says":"${says}"}')).listen(port, '127.0.0.1')`

/** Runs a script as the program; its name stands in the command line as a real one's does. */
function launch(
  sidecar: HttpSidecarSupervisor<string, string>,
  script: string,
  rest: Partial<SidecarSpawnRequest> = {},
) {
  // The script is the key of the boot: the same script joins a boot under way, another one queues
  // behind it.
  return sidecar.runSingleFlight(script, async (signal) => {
    const port = await sidecar.findFreePort()
    const args = ['-e', `/* echo-serve */ const port = ${port}; ${script}`]
    return sidecar.spawnAndWaitForHealth({ command: process.execPath, args, port, ...rest }, signal)
  })
}

test('a program runs until it is stopped, also by the next run of the app', async () => {
  const lines: string[] = []
  const first = supervise()
  // For its first 100 ms the program refuses connections, which the health loop takes as not ready
  // yet. The doubled backslash leaves `\n` to the script, so one write gives two log lines.
  const script = `console.log('Loading\\nLoaded'); setTimeout(() => ${answering('hello')}, 100)`
  expect(await launch(first, script, { onLogLine: (line) => lines.push(line) })).toBe('hello')
  expect(lines).toEqual(['Loading', 'Loaded'])

  // Stands for the next run of the app: it has no child of its own, so id and port come from the
  // files, and `stop` takes the way for leftovers.
  const next = supervise()
  const pid = next.savedPid!
  expect(await next.probeHealth((await next.findSavedPort())!)).toBe('hello')
  await next.stop()
  expect([isProcessAlive(pid), next.savedPid, await next.findSavedPort()]).toEqual([false, null, null])
})

test('a program that ends by itself is missed, and another one that has got its id is left alone', async () => {
  const sidecar = supervise()
  const exit = Promise.withResolvers<unknown>()
  // Signalled past the supervisor, which still holds the child and so reports the exit. The run
  // files are removed before `onExit` is called, so they can be checked right after it.
  const script = `${answering('bye')}; process.on('SIGTERM', () => process.exit(7))`
  await launch(sidecar, script, { onExit: (code) => exit.resolve(code) })
  process.kill(sidecar.savedPid!)
  expect(await exit.promise).toBe(7)
  expect([sidecar.isRunning, sidecar.savedPid]).toEqual([false, null])

  // `sleep` doesn't have `echo-serve` in its command line, so it must survive although the pid
  // file names it. Only the file goes.
  const stranger = spawn('sleep', ['30'])
  writeFileSync(path.join(dataFolder, 'run', 'echo.pid'), `${stranger.pid}\n`)
  await sidecar.stop()
  expect([isProcessAlive(stranger.pid!), sidecar.savedPid]).toEqual([true, null])
  stranger.kill()
})

test('a start that fails tells why and leaves nothing behind', async () => {
  const sidecar = supervise()
  // The log is appended to by all these tests, but the tail starts at the size it had before this
  // spawn. Of `No`, an empty line and `memory`, the empty one is dropped.
  await expect(launch(sidecar, `console.error('No\\n\\nmemory'); process.exit(3)`)).rejects.toMatchObject({
    _tag: 'SidecarEarlyExitError',
    message: 'echo-serve failed during startup (exited with code=3, signal=none).\nLast log lines:\nNo\nmemory',
  })
  await expect(launch(sidecar, '', { command: '/no/such/program' })).rejects.toMatchObject({
    _tag: 'SidecarSpawnError',
    message: 'Failed to spawn echo-serve: spawn /no/such/program ENOENT',
  })
  // It ignores SIGTERM, so the stop after the boot timeout needs SIGKILL, 100 ms later. It writes
  // nothing, so the message has no log tail.
  const stubborn = `process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)`
  await expect(launch(supervise({ bootTimeoutMs: 300, stopTimeoutMs: 100 }), stubborn)).rejects.toMatchObject({
    _tag: 'SidecarHealthTimeoutError',
    message: 'echo-serve did not become healthy within 300 ms.',
  })
  expect([sidecar.isRunning, sidecar.savedPid]).toEqual([false, null])
})

test('a start that reports progress may take longer than one that says nothing', async () => {
  // The answer comes at 2500 ms, past the limit of 2000, but each numbered line is new and starts
  // the limit afresh. The same line repeated wouldn't.
  const script = `let part = 0; setInterval(() => console.log('Loading part ' + ++part), 50); setTimeout(() => ${answering('at last')}, 2500)`
  expect(await launch(supervise({ bootTimeoutMs: 2000 }), script)).toBe('at last')
})

test('whoever waits for a start that is stopped gets the next one, if there is one', async () => {
  const sidecar = supervise()
  const loading = 'setInterval(() => {}, 1000)'
  const overtaken = launch(sidecar, loading)
  await expect.poll(() => sidecar.isRunning).toBe(true)
  void sidecar.stop()
  // The second launch has to follow in the same tick, while the stopped boot is still the current
  // one: so it becomes its `next`, and the first caller gets `anew` too.
  expect(await Promise.all([overtaken, launch(sidecar, answering('anew'))])).toEqual(['anew', 'anew'])

  const cancelled = launch(sidecar, loading)
  // Queued before the stop, it shares the aborted signal, so its script never starts and both
  // callers get the same reason.
  const waiting = launch(sidecar, answering('never'))
  await expect.poll(() => sidecar.isRunning).toBe(true)
  // Listens before the stop, so that no rejection goes unhandled.
  const both = Promise.allSettled([cancelled, waiting])
  await sidecar.stop()
  for (const { reason } of (await both) as PromiseRejectedResult[]) {
    expect(reason.message).toBe('echo-serve startup cancelled by dispose().')
  }
  expect(sidecar.isRunning).toBe(false)

  await sidecar.close()
  // After `close`, a further `stop` must not put a fresh controller in place of the aborted one,
  // or the next launch would run.
  void sidecar.stop()
  await expect(launch(sidecar, answering('too late'))).rejects.toThrow('cancelled')
})

test('a port that is taken is passed over', async () => {
  const taken = createServer().listen(0, '127.0.0.1')
  await once(taken, 'listening')
  const { port } = taken.address() as { port: number }
  expect(await findFreeLocalPort({ preferredPort: port })).not.toBe(port)
  // A range of one port, which is taken, leaves nothing to pass on to.
  await expect(findFreeLocalPort({ preferredPort: port, range: [port, port], label: 'echo' })).rejects.toThrow(
    `No free localhost port available in range ${port}..${port} for echo.`,
  )
  taken.close()
})
