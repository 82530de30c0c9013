/*
 * Builds the web search of an engine around one map of providers, filled at first with the
 * services listed here. Callers of `transform` change that map and the default, while `list` and
 * `query` look into it when their effects run, so they see earlier changes.
 */
import { Effect } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { EngineDefinition } from '../contract/engine.ts'
import type { WebSearchProvider, WebSearchRegistry } from '../contract/plugin.ts'
import type { WebSearch } from '../parts.ts'
import { exa } from './exa.ts'
import { firecrawl } from './firecrawl.ts'
import { parallel } from './parallel.ts'
import { providerOf, SearchFailure } from './search-service.ts'
import { tavily } from './tavily.ts'
import { tinyfish } from './tinyfish.ts'

/**
 * The first one is what `search` asks as long as no default is set.
 */
export const searchServices = [exa, parallel, tavily, tinyfish, firecrawl]

export function makeWebSearch({ searchKeys = {} }: Pick<EngineDefinition, 'searchKeys'>): WebSearch {
  const providers = new Map<string, WebSearchProvider>()
  const registry: WebSearchRegistry = {
    list: () => [...providers.values()],
    // A known ID replaces its provider but keeps its place in the order.
    add: (provider) => void providers.set(provider.id, provider),
  }
  for (const service of searchServices) registry.add(providerOf(service, searchKeys))

  const query: WebSearch['query'] = ({ providerID, query }) =>
    Effect.suspend(() => {
      const provider = providers.get(providerID)
      if (!provider) return Effect.fail(new SearchFailure({ message: `There is no search provider ${providerID}.` }))
      return Effect.map(provider.execute({ query }), (results) => ({ results }))
    })

  return {
    transform: (change) =>
      Effect.try({
        // The callback works on the live registry, so what it changed before throwing stays.
        try: () => change(registry),
        catch: (cause) =>
          new EngineError({ code: 'invalid', message: `The search providers can't be changed: ${cause}`, cause }),
      }),
    list: () => Effect.sync(() => registry.list().map(({ id, name }) => ({ id, name }))),
    query,
    // The default is read when `search` is called, not when its effect runs. An ID without a
    // provider ends in the `SearchFailure` of `query`.
    search: (text) => query({ providerID: registry.default ?? registry.list()[0]!.id, query: text }),
  }
}
