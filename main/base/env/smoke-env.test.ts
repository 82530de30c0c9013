/*
 * Checks how switches are read from a given environment and from the process's own, where stubs
 * are undone after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { getSmokeEnv, isSmokeExit, takeSmokeEnv } from './smoke-env.ts'

afterEach(() => vi.unstubAllEnvs())

test('switches are on when they are "1", and leave the environment, misspelt ones too', () => {
  const env = {
    VX_SMOKE_EXIT: '1',
    VX_SMOKE_VOICE: 'true',
    VX_SMOKE_TBENCH_TASK: ' fix-git ',
    VX_SMOKE_SPLIT_HOST: ' ',
    VX_SMOKE_VOICES: '1',
    PATH: '/bin',
  }
  // Only exactly "1" counts as on, so 'true' gives false. A blank text becomes undefined.
  const smoke = takeSmokeEnv(env)
  expect(smoke).toMatchObject({ exit: true, voice: false, tbenchTask: 'fix-git', splitHost: undefined })
  expect(env).toEqual({ PATH: '/bin' })
})

test('a scenario can set the switches again', () => {
  expect(isSmokeExit()).toBe(false)
  // Without this switch the others wouldn't count: `getSmokeEnv` would answer with what it read at
  // the start.
  vi.stubEnv('VX_SMOKE_EXIT', '1')
  vi.stubEnv('VX_SMOKE_TBENCH', '1')
  expect(getSmokeEnv()).toMatchObject({ exit: true, tbench: true })
})
