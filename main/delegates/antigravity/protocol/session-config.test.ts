/*
 * Pins down how session options become models, efforts and modes, and which effort is taken when
 * the one asked for isn't supported. Both tests are pure calls with literal input.
 */
import { expect, test } from 'vitest'
import { parseAcpConfigOptions, pickSupportedEffort } from './session-config.ts'

test('reads models, efforts and modes from what an agent lets us set', () => {
  const select = (id: string, currentValue: string, options: object[]) => ({
    id,
    type: 'select',
    currentValue,
    options,
  })
  // `Default` must vanish, the group must be flattened, and `deep` has no name, so its id becomes
  // its label. `turbo` is no known effort and is dropped.
  const models = [
    { value: 'Default', name: 'Default' },
    {
      name: 'Fast ones',
      options: [{ value: 'fast', name: 'Fast', _meta: { supportedThoughtLevels: ['High', 'turbo'] } }],
    },
    { value: 'deep' },
    { value: 'x', name: 'Orchestrator Pro' },
  ]
  // The mode is told twice: the option says `plan`, the state says `auto`. The state wins, while
  // the option's modes come first in the list.
  const config = parseAcpConfigOptions(
    [
      select('model', 'deep', models),
      select('thought_level', 'Medium', [{ value: 'low' }, { value: 'medium' }]),
      select('mode', 'plan', [{ value: 'plan' }]),
    ],
    { currentModeId: 'auto', availableModes: [{ id: 'auto' }, { id: 'plan' }] },
  )
  expect(config).toEqual({
    models: [
      { id: 'fast', label: 'Fast', supportedEfforts: ['high'] },
      { id: 'deep', label: 'deep', supportedEfforts: ['low', 'medium'], defaultEffort: 'medium' },
      { id: 'x', label: 'Orchestrator Pro', supportedEfforts: [] },
    ],
    currentModel: 'deep',
    supportedEfforts: ['low', 'medium'],
    currentEffort: 'medium',
    modes: ['plan', 'auto'],
    currentMode: 'auto',
  })
})

// `xhigh` steps down to `high`; nothing supported lies at or below `low`, so the first supported
// effort is taken.
test.each([
  ['xhigh', 'high'],
  ['low', 'medium'],
  ['turbo', undefined],
])('for the effort %s takes %s', (asked, taken) => {
  expect(pickSupportedEffort(asked, ['medium', 'high'])).toBe(taken)
})
