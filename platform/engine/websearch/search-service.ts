import { Data, Effect, Schema } from 'effect'
import type { EngineDefinition } from '../contract/engine.ts'
import type { WebSearchAnswer, WebSearchProvider } from '../contract/plugin.ts'

/** An outside search service with an HTTP interface. */
export interface SearchService {
  readonly id: string
  readonly name: string
  readonly url: string
  readonly request: (url: string, query: string, key: string) => Request
  /** Takes the results from the answer's JSON; throws when it doesn't look as expected. */
  readonly read: (answer: unknown) => WebSearchAnswer['results']
}

/** How many results a service is asked for. */
export const resultCount = 8
/** How long, in characters, the text of each may be. */
export const textLength = 2000

const timeLimitMs = 30_000

export class SearchFailure extends Data.TaggedError('SearchFailure')<{
  readonly message: string
  /** Whoever asks several services sees here which one is to be left alone for a while. */
  readonly response?: { readonly status: number; readonly headers: Readonly<Record<string, string>> }
  readonly cause?: unknown
}> {}

/** By the variable that usually holds it, such as `EXA_API_KEY`. */
export type SearchKeys = NonNullable<EngineDefinition['searchKeys']>

export const providerOf = (service: SearchService, keys: SearchKeys): WebSearchProvider => ({
  id: service.id,
  name: service.name,
  execute: ({ query }) =>
    Effect.tryPromise({
      try: (signal) => search(service, query, keys, signal),
      catch: (cause) =>
        cause instanceof SearchFailure
          ? cause
          : new SearchFailure({ message: `${service.name} can't be asked: ${(cause as Error).message}`, cause }),
    }),
})

async function search(
  { id, name, url, request, read }: SearchService,
  query: string,
  keys: SearchKeys,
  signal: AbortSignal,
) {
  const variable = `${id.toUpperCase()}_API_KEY`
  const key = keys[variable]?.trim()
  if (!key) {
    throw new SearchFailure({ message: `${name} needs a key in ${variable}.`, response: { status: 401, headers: {} } })
  }
  const response = await fetch(request(url, query, key), {
    signal: AbortSignal.any([signal, AbortSignal.timeout(timeLimitMs)]),
    // The key must not travel on to another address.
    redirect: 'error',
  })
  const text = await response.text()
  if (!response.ok) {
    const { status, headers } = response
    const message = `${name} answered with HTTP ${status}: ${text.slice(0, 300)}`
    throw new SearchFailure({ message, response: { status, headers: Object.fromEntries(headers) } })
  }
  return read(JSON.parse(text))
}

export const post = (url: string, headers: Readonly<Record<string, string>>, body: object) =>
  new Request(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify(body),
  })

export const reader = <A>(answer: Schema.Decoder<A>, results: (answer: A) => WebSearchAnswer['results']) => {
  const decode = Schema.decodeUnknownSync(answer)
  return (json: unknown) => results(decode(json))
}
