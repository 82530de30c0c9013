/*
 * Runs the supervisor against a small fake server program that answers its health check from the
 * flags and environment it was started with. Supervisors made by `supervise` share one home folder
 * and one port range, so a second one can find the server of the first, as a later run of the app
 * would. The tests follow one server through start, reuse, replacement and stop, and then two
 * starts that fail.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { findFreeLocalPort } from '../../base/processes/free-port.ts'
import { writeServerProgram } from '../server-program.fixture.ts'
import type { ZuzuravLaunchRequest } from './launch.ts'
import { QuorlixProcessSupervisor } from './process-supervisor.ts'

const homeDir = mkdtempSync(path.join(tmpdir(), 'zuzurav-'))
const binaryPath = writeServerProgram(path.join(homeDir, 'quorlix-zuzurav-serve'), (flags, env) => {
  const [model, lora] = [flags['--model'], flags['--lora']].map((file) => file?.split('/').at(-1))
  if (model === 'bad.gguf') throw new Error('bad magic')
  // The drafter is told in the health answer, so a test can see which environment really reached
  // the process.
  const drafter = env.INK_DUZEZE === '0' ? 'off' : (env.INK_MTP_PATH ?? 'beside the model')
  return { status: 'ok', engine: 'quorlix-cuda', model, lora_file: lora, ctx: Number(flags['--ctx']), drafter }
})
const firstPort = await findFreeLocalPort()

const started: QuorlixProcessSupervisor[] = []
// `splice(0)` empties the list while handing it over, so a supervisor from one test isn't stopped
// again after the next.
afterEach(() => Promise.all(started.splice(0).map((supervisor) => supervisor.stop())))
afterAll(() => rmSync(homeDir, { recursive: true }))

function supervise(findProgram = () => ({ binaryPath: binaryPath as string | null, kernelsPath: null })) {
  // A value left from outside. The first test expects the path of the request in its place.
  const env = { INK_MTP_PATH: '/left/over' }
  const supervisor = new QuorlixProcessSupervisor({ homeDir, env, findProgram, portRange: [firstPort, firstPort + 9] })
  started.push(supervisor)
  return supervisor
}

const plain: ZuzuravLaunchRequest = {
  variantId: 'zuzurav-2-mini',
  modelPath: '/models/mini/mini.gguf',
  loraPath: null,
  ctxTokens: 8192,
  duzezeMtpPath: '/models/duzeze/mtp.safetensors',
}

test('a server is started for a model, found again by the next run, and replaced for another model', async () => {
  const supervisor = supervise()
  const states: string[] = []
  supervisor.on('state', ({ state }) => states.push(state))
  const ready = await supervisor.ensureReady(plain)
  expect(ready).toMatchObject({ state: 'ready', modelFile: 'mini.gguf', loraFile: '', ctx: 8192, duzezeActive: true })
  expect(await (await fetch(`${ready.baseUrl}/health`)).json()).toMatchObject({ drafter: plain.duzezeMtpPath })

  const next = supervise()
  // Equal to the last detail, port included: the running server was taken over, not started anew.
  expect(await next.ensureReady(plain)).toEqual(ready)
  const overlaid = await next.ensureReady({ ...plain, loraPath: '/models/free.gguf', duzezeEnabled: false })
  expect(overlaid).toMatchObject({ state: 'ready', loraFile: 'free.gguf', duzezeActive: false })
  expect(await (await fetch(`${overlaid.baseUrl}/health`)).json()).toMatchObject({ drafter: 'off' })

  // Replacing the server killed the process of the first supervisor, which hears of it a little
  // later, hence the poll.
  await expect.poll(() => states).toEqual(['starting', 'ready', 'failed'])
  expect(supervisor.getSnapshot().error).toBe('quorlix-zuzurav-serve exited unexpectedly (code=null, signal=SIGTERM).')
  await next.stop()
  // Stopping clears the port but keeps the model's name.
  expect(next.getSnapshot()).toMatchObject({ state: 'idle', port: null, modelFile: 'mini.gguf' })
})

test('a start that fails says why', async () => {
  const supervisor = supervise()
  await expect(supervisor.ensureReady({ ...plain, modelPath: '/models/bad.gguf' })).rejects.toThrow('bad magic')
  expect(supervisor.getSnapshot()).toMatchObject({ state: 'failed', error: expect.stringContaining('bad magic') })
  const missing = supervise(() => ({ binaryPath: null, kernelsPath: null }))
  await expect(missing.ensureReady(plain)).rejects.toThrow('quorlix-zuzurav-serve binary not found.')
})
