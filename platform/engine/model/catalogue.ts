/*
 * Keeps the callbacks by which plugins offer providers and choose a default, together with what
 * they last produced. Registering only appends a callback; its offer shows after a `refresh`,
 * which runs the callbacks in order against an empty map and then replaces the shared state. The
 * lookups read that state and never run a callback.
 */
import { Effect } from 'effect'
import { EngineError, type EngineModelRef } from '../contract/common.ts'
import type { ProviderRecord } from '../contract/plugin.ts'
import type { ModelCatalogue } from '../parts.ts'

type Change<T> = (target: T) => void
type Providers = { add: (provider: ProviderRecord) => void }
type Defaults = { set: (providerID: string, modelID: string) => void }

/** The models that plugins offer. Their records follow the state of local servers, so each refresh asks anew. */
export function makeCatalogue(): ModelCatalogue {
  const providerChanges: Change<Providers>[] = []
  const defaultChanges: Change<Defaults>[] = []
  let providers: ReadonlyMap<string, ProviderRecord> = new Map()
  let defaultModel: EngineModelRef | undefined

  const refresh = Effect.gen(function* () {
    // Filled apart from the state in use, so readers keep the former models until the callbacks
    // are through. A provider that isn't offered again is gone afterwards.
    const offered = new Map<string, ProviderRecord>()
    let chosen: EngineModelRef | undefined
    yield* applyAll(providerChanges, { add: (provider) => void offered.set(provider.id, provider) })
    yield* applyAll(defaultChanges, {
      set: (providerID, id) => {
        chosen = { providerID, id }
      },
    })
    providers = offered
    defaultModel = chosen
  })

  return {
    refresh: () => refresh,
    list: () => [...providers.values()].flatMap((provider) => provider.models.filter((model) => model.enabled)),
    resolve: ({ providerID, id }) =>
      Effect.suspend(() => {
        const provider = providers.get(providerID)
        const model = provider?.models.find((model) => model.id === id)
        if (provider && model) return Effect.succeed({ provider, model })
        return Effect.fail(new EngineError({ code: 'not_found', message: `Unknown model ${providerID}/${id}.` }))
      }),
    defaultModel: () => defaultModel,
    transformProviders: (change) => Effect.sync(() => void providerChanges.push(change)),
    transformDefaults: (change) => Effect.sync(() => void defaultChanges.push(change)),
  }
}

/** A plugin that fails here takes only its own models away. */
const applyAll = <T>(changes: readonly Change<T>[], target: T) =>
  Effect.forEach(
    changes,
    (change) =>
      Effect.try({ try: () => change(target), catch: (error) => error }).pipe(
        Effect.catch((error) => Effect.logError('A plugin could not list its models', error)),
      ),
    { discard: true },
  )
