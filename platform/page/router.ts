import { Effect } from 'effect'
import { command } from './command.ts'
import { subscription } from './subscription.ts'

/** A path such as `/chat/:id` or `/settings/*`, and the search parameters that it reads: `/login?next&error`. */
type Pattern = `/${string}`

export interface Site<Table extends Readonly<Record<string, Pattern>>> {
  /** The first route of the table that fits an address, or null. */
  readonly match: (address: string) => RouteIn<Table> | null
  /** The address of a route. */
  readonly href: (route: RouteIn<Table>) => string
}

/** The routes of a site as tagged records: `{ _tag: 'Conversation', id: string } | …` */
export type RouteOf<S> = S extends Site<infer Table> ? RouteIn<Table> : never

type RouteIn<Table> = { [Tag in keyof Table]: { readonly _tag: Tag } & Parameters<Table[Tag]> }[keyof Table]

type Parameters<P> = P extends `${infer Path}?${infer Search}`
  ? { readonly [Name in PathNames<Path>]: string } & { readonly [Name in SearchNames<Search>]?: string }
  : { readonly [Name in PathNames<P>]: string }

type PathNames<P> = P extends `${infer Segment}/${infer Rest}`
  ? PathNames<Segment> | PathNames<Rest>
  : P extends `:${infer Name}`
    ? Name
    : never

type SearchNames<P> = P extends `${infer Name}&${infer Rest}` ? Name | SearchNames<Rest> : P

export function routes<const Table extends Readonly<Record<string, Pattern>>>(table: Table): Site<Table> {
  const parsed = Object.entries(table).map(([tag, pattern]) => {
    const [path = '', search] = pattern.split('?')
    return { tag, path: segments(path), search: search?.split('&') ?? [] }
  })
  return {
    match: (address) => {
      // The base only completes addresses that have no host.
      const url = new URL(address, 'http://page')
      const given = segments(url.pathname).map(decode)
      for (const { tag, path, search } of parsed) {
        const found = matchPath(path, given)
        if (!found) continue
        for (const name of search) {
          const value = url.searchParams.get(name)
          if (value !== null) found[name] = value
        }
        return { _tag: tag, ...found } as RouteIn<Table>
      }
      return null
    },
    href: (route) => {
      const values = route as unknown as Readonly<Record<string, string | undefined>>
      const { path, search } = parsed.find(({ tag }) => tag === route._tag)!
      const written = path
        .filter((segment) => segment !== '*')
        .map((segment) => (segment.startsWith(':') ? encodeURIComponent(values[segment.slice(1)] ?? '') : segment))
      const query = new URLSearchParams(
        search.flatMap((name) => (values[name] === undefined ? [] : [[name, values[name]]])),
      )
      return `/${written.join('/')}${query.size > 0 ? `?${query}` : ''}`
    },
  }
}

const segments = (path: string) => path.split('/').filter((segment) => segment !== '')

function decode(segment: string) {
  try {
    return decodeURIComponent(segment)
  } catch {
    return segment
  }
}

function matchPath(path: ReadonlyArray<string>, given: ReadonlyArray<string>) {
  const found: Record<string, string> = {}
  for (const [index, segment] of path.entries()) {
    if (segment === '*') return found
    const value = given[index]
    if (value === undefined) return null
    if (segment.startsWith(':')) found[segment.slice(1)] = value
    else if (segment !== value) return null
  }
  return path.length === given.length ? found : null
}

const listeners = new Set<() => void>()

/** Changes the address without loading the page. */
export const navigate = command('page/Navigate', ({ href, replace = false }: { href: string; replace?: boolean }) =>
  Effect.sync(() => {
    const target = new URL(href, location.href).href
    // As with a link, going where one is already adds no step to the history.
    if (replace || target === location.href) history.replaceState(null, '', target)
    else history.pushState(null, '', target)
    for (const listener of [...listeners]) listener()
  }),
)

/** The address (path, search and fragment) now and after every navigation. */
export const address = subscription<string>('page/Address', (emit) => {
  const tell = () => emit(location.pathname + location.search + location.hash)
  tell()
  listeners.add(tell)
  window.addEventListener('popstate', tell)
  return () => {
    listeners.delete(tell)
    window.removeEventListener('popstate', tell)
  }
})
