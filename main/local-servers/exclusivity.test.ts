/*
 * Checks the order of stops and starts with fake servers that only write down what was asked of
 * them. The first test covers stops that fail and the refusal while a remote host is active, the
 * second a request that is overtaken by a later one.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import {
  createLocalSidecarExclusivity,
  createStopOtherServers,
  type LocalServer,
  type ServerOnDemand,
} from './exclusivity.ts'

test('a server starts after the others have stopped, whether or not they would', async () => {
  const steps: string[] = []
  const stop = (name: string) => async () => {
    steps.push(`stop ${name}`)
    // Noted first, then rejected: the start has to follow all the same.
    throw new Error(`${name} hangs`)
  }
  const server = (name: string): ServerOnDemand => ({
    // `push` returns the new length, so the "address" is just a number as text; only the noted
    // step matters.
    ensureServerBaseUrl: async () => `${steps.push(`start ${name}`)}`,
    restartServerBaseUrl: async () => `${steps.push(`restart ${name}`)}`,
  })
  let isRemote = false
  const facade = createLocalSidecarExclusivity({
    zuzurav: server('zuzurav'),
    ergo: server('ergo'),
    qwen4: server('qwen4'),
    stopOthers: createStopOtherServers({ zuzurav: stop('zuzurav'), ergo: stop('ergo'), qwen4: stop('qwen4') }),
    isRemoteQwen4Active: () => isRemote,
  })
  await facade.ensureQwen4ServerBaseUrl()
  await facade.restartErgoLocalServer()
  // `splice(0)` also empties the list, so the checks below see only later steps.
  expect(steps.splice(0)).toEqual([
    'stop zuzurav',
    'stop ergo',
    'start qwen4',
    'stop zuzurav',
    'stop qwen4',
    'restart ergo',
  ])

  // A turn that has found its way here runs here; a prewarm for the other computer would be for nothing.
  isRemote = true
  await expect(facade.ensureQwen4ServerBaseUrl()).rejects.toThrow('bypassed while remote Tailscale inference host')
  // The refusal comes before anything is stopped, so a useless prewarm doesn't cost another server
  // its place.
  expect(steps).toEqual([])
  await facade.ensureQwen4ServerBaseUrl('ses_1')
  expect(steps.at(-1)).toBe('start qwen4')
})

test('a model that another one was chosen over, while it waited for its place, does not start', async () => {
  // Zuzurav takes 20 ms to stop, so the Qwen4 start is still waiting when Zuzurav is asked for.
  // That later wish wins, and the earlier start fails once its wait is over.
  const stopOthers = createStopOtherServers({ zuzurav: () => wait(20), ergo: async () => {}, qwen4: async () => {} })
  const started: string[] = []
  const start = (name: LocalServer) => stopOthers(name).then(() => started.push(name))
  const [first] = await Promise.allSettled([start('qwen4'), start('zuzurav')])
  expect(first).toMatchObject({ reason: { message: expect.stringContaining('Another local model') } })
  expect(started).toEqual(['zuzurav'])
})
