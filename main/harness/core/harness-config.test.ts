import { expect, test } from 'vitest'
import { resolveHarnessConfig } from './harness-config.ts'

test.each([
  [{ VX_HARNESS_DISABLE_ALL: 'yes' }, {}, { enabled: false }],
  [{ VX_HARNESS_DISABLE_ALL: 'yes' }, { enabled: true }, { enabled: true }],
  [{ VX_EXP_OBS_MASK: 'maybe', VX_MEMORY_TOOLS: 'OFF ' }, {}, { obsMask: true, memoryTools: false }],
  [{ VX_HARNESS_MAX_TURN_STEPS: ' 12b' }, {}, { maxTurnSteps: 12 }],
  [{ VX_HARNESS_MAX_TURN_STEPS: 'abc' }, {}, { maxTurnSteps: 80 }],
  [{ VX_BREVLET_SIDECAR_MODE: 'active' }, {}, { brevletSidecarMode: 'shadow' }],
  [{ VX_BREVLET_SIDECAR_MODE: ' Off ' }, {}, { brevletSidecarMode: 'off' }],
  [{}, { tavikEpochPressureRatio: 0.96 }, { tavikEpochPressureRatio: 0.75 }],
  [{ VX_FAST_MODEL_ID: ' small ' }, {}, { fastModelId: 'small' }],
  [{ VX_FAST_MODEL_ID: 'small' }, { fastModelId: '' }, { fastModelId: '' }],
])('%j with %j', (environment, options, expected) => {
  const config = resolveHarnessConfig(options, environment)
  expect(config).toMatchObject(expected)
  expect(resolveHarnessConfig(config, {})).toEqual(config)
})

test('a fast model is only there when somebody names one', () => {
  expect(resolveHarnessConfig({}, { VX_FAST_MODEL_ID: '  ' })).not.toHaveProperty('fastModelId')
})
