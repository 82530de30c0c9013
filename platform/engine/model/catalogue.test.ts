/*
 * Takes one catalogue through two refreshes, with a plugin that throws and another whose offer
 * follows a local array. `Effect.all` runs its effects one after the other here, so the callbacks
 * are registered before the first refresh applies them.
 */
import { Effect, Logger } from 'effect'
import { expect, test } from 'vitest'
import { defaultModel, emptyProvider } from '../contract/plugin.ts'
import { makeCatalogue } from './catalogue.ts'

const quietly = Effect.provide(Logger.layer([]))

test('the catalogue follows what the plugins offer', async () => {
  const catalogue = makeCatalogue()
  const local = [defaultModel('local', 'small')]
  await Effect.runPromise(
    Effect.all([
      catalogue.transformProviders(() => {
        throw new Error('This plugin is broken.')
      }),
      catalogue.transformProviders((providers) => providers.add({ ...emptyProvider('local'), models: [...local] })),
      catalogue.transformDefaults((defaults) => defaults.set('local', 'small')),
      catalogue.refresh().pipe(quietly),
    ]),
  )
  // The provider was offered with a copy of `local`, so both stay unknown until the next refresh
  // runs the callback again. `list` then leaves out the disabled one.
  local.push(defaultModel('local', 'large'), { ...defaultModel('local', 'hidden'), enabled: false })
  const large = { providerID: 'local', id: 'large' }
  expect(await Effect.runPromise(Effect.flip(catalogue.resolve(large)))).toMatchObject({
    message: 'Unknown model local/large.',
  })
  await Effect.runPromise(catalogue.refresh().pipe(quietly))
  expect(await Effect.runPromise(catalogue.resolve(large))).toMatchObject({ model: large })
  expect(catalogue.list().map((model) => model.id)).toEqual(['small', 'large'])
  expect(catalogue.defaultModel()).toEqual({ providerID: 'local', id: 'small' })
})
