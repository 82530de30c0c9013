/*
 * Tries the runner through `DetachedRunnerClient`, with real processes and a fresh folder for each
 * test. Several clients on one folder play the program before and after a restart, an update or a
 * crash. Events arrive in their own time, so the checks on them mostly repeat until they hold. The
 * sessions run `sh` and `cat`, which the system must have.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { isProcessAlive } from '../../base/processes/leftover-process.ts'
import { DetachedRunnerClient, type DetachedRunnerOptions } from './detached-runner-client.ts'
import type { RunnerEvent } from './protocol.ts'

let stateRootDir = ''
/**
 * Tries again every 20 ms for up to 10 s, since real processes take their time to start and end.
 */
const patient = { timeout: 10_000, interval: 20 }

beforeEach(() => {
  // `active-runner.json` lies in this folder, so a fresh one keeps a test from finding the runner
  // of another.
  stateRootDir = mkdtempSync(path.join(tmpdir(), 'vantrel-runner-'))
  // As the build makes it, but for the bundling.
  writeFileSync(
    path.join(stateRootDir, 'built.cjs'),
    `import(${JSON.stringify(new URL('./daemon.ts', import.meta.url).href)})`,
  )
})

/** The program, which hears of events until the test ends. */
function startProgram(options: Partial<DetachedRunnerOptions> = {}) {
  const events: RunnerEvent[] = []
  // Kept apart because the shared variable gets a new value before the next test.
  const folder = stateRootDir
  const client = new DetachedRunnerClient({
    version: '1.0.0',
    stateRootDir: folder,
    program: () => path.join(folder, 'built.cjs'),
    onEvent: (event) => events.push(event),
    quitScope: () => 'quit',
    ...options,
  })
  // The pid is asked for before `stop`, after which there may be nobody to ask. The folder goes
  // only when the runner has ended, as it could still write there. A test with two programs does
  // this twice on the same folder, which `force` allows.
  onTestFinished(async () => {
    const pid = (await client.getHealth())?.pid ?? 0
    await client.stop('quit')
    await vi.waitFor(() => expect(isProcessAlive(pid)).toBe(false), patient)
    rmSync(folder, { recursive: true, force: true })
  })
  const told = (kind: string) => events.filter((event) => event.kind === kind).map(({ payload }) => payload)
  const lines = () => told('stdout_line').map(({ line }) => line)
  return { client, events, told, lines }
}

/** A session that says what it reads. */
const echo = { sessionId: 's1', command: 'cat' }
/** Prints a number every few milliseconds. */
const counting = {
  sessionId: 's1',
  command: 'sh',
  args: ['-c', 'i=0; while :; do i=$((i+1)); echo $i; sleep 0.02; done'],
}

test('a command goes on while the program restarts, and not a line is lost', async () => {
  const first = startProgram()
  await first.client.start()
  // `start` alone brings up no runner; the first session does.
  expect(await first.client.getHealth()).toBeUndefined()
  const { pid } = await first.client.spawnSession(counting)
  await vi.waitFor(() => expect(first.lines().length).toBeGreaterThan(5), patient)
  expect(statSync(path.join(stateRootDir, 'active-runner.json')).mode & 0o777).toBe(0o600)
  await first.client.stop('restart')
  // Counted after the stop, so that whatever might still arrive at the first program is left out
  // below.
  const heard = first.lines().length

  const second = startProgram()
  await second.client.start()
  await vi.waitFor(() => expect(second.lines().length).toBeGreaterThan(20), patient)
  expect(await second.client.getSessionLiveStates()).toMatchObject([{ sessionId: 's1', pid, status: 'running' }])
  // The set drops what came twice and keeps the order: 1, 2, 3 and then 3, 4 give 1 to 4. A lost
  // line would show, since 1, 2, 4 isn't the full row up to its largest number.
  const lines = [...first.lines().slice(0, heard), ...second.lines()].map(Number)
  // What was on its way when the first program ended comes again.
  expect([...new Set(lines)]).toEqual(Array.from({ length: Math.max(...lines) }, (_, index) => index + 1))
  second.client.isBusy()
  await vi.waitFor(() => expect(second.client.isBusy()).toBe(true), patient)

  const runner = (await second.client.getHealth())!.pid
  // Unlike `stop('restart')` above, this ends both the runner and its command.
  await second.client.close()
  await vi.waitFor(() => expect([runner, pid!].map(isProcessAlive)).toEqual([false, false]), patient)
})

test('a session reads, asks and ends', async () => {
  const { client, told, lines } = startProgram()
  // U+2028 counts as a line end in some readers, but here it must stay inside the one line that
  // `cat` gives back.
  await client.spawnSession({ ...echo, env: { A: 'b' }, initialStdin: 'ö\u2028x\n', messageId: 'm0' })
  expect(await client.spawnSession({ ...echo, messageId: 'm0' })).toMatchObject({ deduplicated: true })
  // Sent twice under one id, yet `once` shows up a single time in the lines below.
  for (const _ of [1, 2]) await client.sendSessionInput({ sessionId: 's1', data: 'once\n', messageId: 'm1' })
  const { requestId } = await client.registerPendingRequest({ sessionId: 's1', kind: 'question' })
  expect(await client.getSessionLiveStates()).toMatchObject([
    { status: 'waiting_question', acceptedMessageIds: ['m0', 'm1'], pendingRequestIds: [requestId] },
  ])
  const answer = { requestId, decision: 'allow', stdinReply: 'yes\n' }
  expect(await client.resolvePendingRequest(answer)).toEqual({ resolved: true, sessionId: 's1' })
  // The first answer has removed the request, so `yes` isn't written a second time either.
  expect(await client.resolvePendingRequest(answer)).toEqual({ resolved: false })
  await vi.waitFor(() => expect(lines()).toEqual(['ö\u2028x', 'once', 'yes']), patient)
  expect(await client.cancelSession('s1')).toBe(true)
  await vi.waitFor(
    () => expect(told('session_exited')).toMatchObject([{ status: 'stopped', signal: 'SIGTERM' }]),
    patient,
  )

  // A program that doesn't exist doesn't make the spawn reject; it is told as an exit. The `{}`
  // below stands for the exit of `s1`, which came first.
  await client.spawnSession({ sessionId: 's2', command: '/no/such/program' })
  await vi.waitFor(() => expect(told('session_exited')).toMatchObject([{}, { status: 'failed' }]), patient)
  await expect(client.sendSessionInput({ sessionId: 's2', data: '' })).rejects.toThrow('process is not running: s2')
})

test('idle processes are kept, but not many', async () => {
  const { client, told } = startProgram({ maxWarmProcesses: 1 })
  for (const sessionId of ['a', 'b']) {
    await client.spawnSession({ ...echo, sessionId })
    await client.sendSessionInput({ sessionId, data: '', markIdle: true })
  }
  // Two idle processes against a maximum of 1: `a` has been idle longer, so it is the one to go.
  await vi.waitFor(() => expect(told('session_exited')).toMatchObject([{ signal: 'SIGTERM' }]), patient)
  const states = await client.getSessionLiveStates()
  // `a` was ended by a signal and so has no exit code, which is recorded as `failed`.
  expect(states.map(({ sessionId, status }) => [sessionId, status])).toEqual([
    ['a', 'failed'],
    ['b', 'idle'],
  ])
})

test('another version takes over, and nothing waits for ever', async () => {
  const old = startProgram()
  await old.client.spawnSession(echo)
  // This makes the session wait, so the old runner has something to deny and a process to stop
  // when the new version arrives.
  const { requestId } = await old.client.registerPendingRequest({ sessionId: 's1' })
  const before = (await old.client.getHealth())!
  await old.client.stop('restart')

  const updated = startProgram({ version: '1.0.1' })
  await updated.client.start()
  await vi.waitFor(() => expect(isProcessAlive(before.pid)).toBe(false), patient)
  await updated.client.spawnSession({ ...echo, sessionId: 's2' })
  // The only exit is that of `s1`, which ran under the old runner; the new one tells it.
  await vi.waitFor(() => expect(updated.told('session_exited')).toMatchObject([{ status: 'stopped' }]), patient)
  expect(updated.told('stale_request_denied')).toMatchObject([{ requestId, decision: 'deny' }])
  // Events taken over are numbered in one row with the new runner's own: 1, 2, 3 and so on,
  // without a gap.
  expect(updated.events.map(({ seq }) => seq)).toEqual(updated.events.map((_, index) => index + 1))
})

test('after a crash the next runner tells what the last one could not', async () => {
  const crashed = startProgram()
  await crashed.client.spawnSession(echo)
  const { requestId } = await crashed.client.registerPendingRequest({ sessionId: 's1' })
  // SIGKILL leaves the runner no moment to deny the request, so the next one must find it on disk.
  process.kill((await crashed.client.getHealth())!.pid, 'SIGKILL')
  const next = startProgram()
  await vi.waitFor(async () => expect(await next.client.getHealth()).toBeUndefined(), patient)
  // Brings up the next runner, which then tells of the request left behind.
  await next.client.spawnSession(echo)
  await vi.waitFor(() => expect(next.told('stale_request_denied')).toMatchObject([{ requestId }]), patient)
})

test('the runner speaks only with those who know its secret', async () => {
  const { client } = startProgram()
  await client.spawnSession(echo)
  const { descriptor, bearerToken } = JSON.parse(readFileSync(path.join(stateRootDir, 'active-runner.json'), 'utf8'))
  const ask = async (route: string, token: string, method = 'GET') => {
    const headers = { authorization: `Bearer ${token}` }
    return (await fetch(`http://127.0.0.1:${descriptor.httpPort}${route}`, { method, headers })).status
  }
  // One character too many is enough to be refused.
  expect(await ask('/v1/health', `${bearerToken}x`)).toBe(401)
  expect(await ask('/v1/health', bearerToken)).toBe(200)
  // The secret is right, but the method is part of a route's name, so this one isn't found.
  expect(await ask('/v1/health', bearerToken, 'POST')).toBe(404)
  const stranger = startProgram()
  // With a wrong secret in the record, the client reports no runner instead of throwing.
  writeFileSync(path.join(stateRootDir, 'active-runner.json'), JSON.stringify({ descriptor, bearerToken: 'wrong' }))
  expect(await stranger.client.getHealth()).toBeUndefined()
})
