import { Clock, Data, Effect, Result } from 'effect'
import { define, type EnginePlugin, type PluginHandle } from '#platform/engine/index.ts'
import { searchKeys, withKeyEnv } from '../base/env/key-env.ts'
import { extractWebSearchErrorInfo, webSearchCooldownFor } from './search-failure.ts'

const keyVariables = new Map(Object.entries(searchKeys))

const ownId = 'vantrel'
const mostAttempts = 3
const attemptMs = 8000
/** For all attempts together. */
const searchMs = 15_000
/** With less time left nobody else is asked. */
const shortestAttemptMs = 250

export class WebSearchError extends Data.TaggedError('WebSearchError')<{ readonly message: string }> {}

/**
 * The search provider that agents use: it owns no search of its own, but asks the services that a person has keys for, one
 * after the other, and leaves those alone for a while that have just failed.
 */
export const webSearchPlugin = (env: NodeJS.ProcessEnv = withKeyEnv(process.env)): EnginePlugin =>
  define({
    id: 'vantrel.websearch',
    effect: ({ websearch }) =>
      websearch.transform((providers) => {
        providers.add({ id: ownId, name: 'Vantrel', execute: searchOneByOne(websearch, env) })
        providers.default ??= ownId
      }),
  })

function searchOneByOne(websearch: PluginHandle['websearch'], env: NodeJS.ProcessEnv) {
  /** Until when, by provider. */
  const resting = new Map<string, number>()

  const attempt = (providerID: string, query: string, limitMs: number) =>
    websearch.query({ providerID, query }).pipe(
      Effect.timeoutOrElse({
        duration: limitMs,
        orElse: () =>
          Effect.fail(
            new WebSearchError({ message: `Web search provider "${providerID}" timed out after ${limitMs}ms` }),
          ),
      }),
      Effect.result,
    )

  return Effect.fnUntraced(function* ({ query }: { readonly query: string }) {
    const known = yield* websearch.list()
    const usable = orderWebSearchProviders(
      known.map(({ id }) => id),
      env,
    )
    if (usable.length === 0) {
      const variables = [...keyVariables.values()].join(', ')
      return yield* new WebSearchError({ message: `Web search needs a key in one of these variables: ${variables}.` })
    }
    const start = yield* Clock.currentTimeMillis
    const restLeft = (id: string) => Math.max(0, (resting.get(id) ?? 0) - start)
    const candidates = usable.toSorted((a, b) => restLeft(a) - restLeft(b)).slice(0, mostAttempts)

    const failures: { readonly error: unknown; readonly told: string }[] = []
    for (const id of candidates) {
      const timeLeft = start + searchMs - (yield* Clock.currentTimeMillis)
      if (timeLeft < shortestAttemptMs) break
      const answer = yield* attempt(id, query, Math.min(attemptMs, timeLeft))
      if (Result.isSuccess(answer)) {
        resting.delete(id)
        return answer.success.results
      }
      const now = yield* Clock.currentTimeMillis
      const { restMs, reason } = webSearchCooldownFor(extractWebSearchErrorInfo(answer.failure), now)
      resting.set(id, now + restMs)
      failures.push({ error: answer.failure, told: `${id}: ${reason}` })
    }
    if (failures.length === 1) return yield* Effect.fail(failures[0]?.error)
    const told = failures.map((failure) => failure.told).join('; ')
    return yield* new WebSearchError({ message: `Web search failed across ${failures.length} providers (${told})` })
  })
}

/**
 * Those that can answer, the best first: services with a key, then whatever plugins have brought. A service without its
 * key would only refuse.
 */
export function orderWebSearchProviders(ids: readonly string[], env: NodeJS.ProcessEnv): string[] {
  const preferred = [...keyVariables.keys()]
  const place = (id: string) => (preferred.includes(id) ? preferred.indexOf(id) : preferred.length)
  return ids
    .filter((id) => id !== ownId && (!keyVariables.has(id) || env[keyVariables.get(id) ?? '']?.trim()))
    .toSorted((a, b) => place(a) - place(b) || a.localeCompare(b))
}
