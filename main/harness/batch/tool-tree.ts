/*
 * Keeps the tools of a script in one list sorted by path, and answers from it what a namespace
 * holds, which tool has a path, and which tools fit a search. Namespaces are not stored but
 * derived from the beginnings of paths. Ranking is left to an index over the whole list, which is
 * built at first need and then reused, so the list must stay as the constructor made it. Paths are
 * held without the `tools` root: `expressionOf` puts it on for the script, and `search` takes it
 * off again. A failed lookup throws a `HostFailure`.
 */
import type { JsonSchema } from '#platform/engine/index.ts'
import { recordOf } from '#shared/json/fields.ts'
import { type IndexedTool, lastName, ToolIndex } from './tool-index.ts'
import { definitionOf, definitionsIn, isIdentifier, typeText } from './type-text.ts'

/** A tool that a script may call. */
export interface CodeModeTool {
  /** With dots between the names of its namespaces. */
  readonly path: string
  readonly description: string
  readonly inputSchema: JsonSchema
  /** What is said of its namespace. */
  readonly about: string
}

/** What a script reads when a call of its doesn't work. */
export class HostFailure extends Error {
  readonly kind: FailureKind
  /**
   * Kept apart from the message, and empty unless given, as for an unknown namespace in `keysOf`.
   */
  readonly hints: readonly string[]
  constructor(kind: FailureKind, message: string, hints: readonly string[] = []) {
    super(message)
    this.kind = kind
    this.hints = hints
  }
}
export type FailureKind =
  'ParseError' | 'UnknownTool' | 'InvalidToolInput' | 'ToolCallLimitExceeded' | 'ToolFailure' | 'ExecutionFailure'

/**
 * Each field may be left out. An empty request gives the first ten of all tools.
 */
export interface SearchRequest {
  readonly query?: string
  readonly namespace?: string
  readonly limit?: number
  readonly offset?: number
}
export interface FoundTools {
  /**
   * `path` is the expression that a script writes, such as `tools.github["get-user"]`, and not the
   * bare path of the tool.
   */
  readonly items: readonly { readonly path: string; readonly description: string; readonly signature: string }[]
  /** How many more there are, and where they begin. */
  readonly remaining: number
  /**
   * The offset to ask for next, or null when nothing remains.
   */
  readonly next: { readonly offset: number } | null
}

/**
 * Adds the parameter names that the constructor reads from the input schema.
 */
type KnownTool = CodeModeTool & IndexedTool
const usualPage = 10
const mostSuggestions = 3
const searchHint = 'Use search to find available tools.'

/** The tools of a script by their paths. */
export class ToolTree {
  /**
   * Sorted by path. `keysOf` takes its order from this, and so do the suggestions of `find` that
   * ranking did not bring up.
   */
  readonly #tools: readonly KnownTool[]
  /**
   * Unset until something has to be ranked. Exact lookups and `keysOf` do without it.
   */
  #index?: ToolIndex<KnownTool>

  constructor(tools: readonly CodeModeTool[]) {
    // `map` makes a new array, so sorting leaves the caller's list in its order.
    this.#tools = tools
      .map((tool) => ({ ...tool, parameters: parametersOf(tool.inputSchema) }))
      .sort((a, b) => (a.path < b.path ? -1 : 1))
    // An empty name would clash with "", which stands for the whole tree. `a..b` splits into "a",
    // "" and "b", and an empty path is refused in the same way.
    const nameless = tools.find(({ path }) => path.split('.').includes(''))
    if (nameless) throw new Error(`Tool name '${nameless.path}' contains an empty segment.`)
  }

  /** Names of what lies directly in a namespace; "" is the whole tree. */
  keysOf(path: string): readonly string[] {
    const inside = this.#inside(path)
    // A tool with nothing below it is no unknown namespace and yields an empty list. So does the
    // root of an empty tree.
    if (inside.length === 0 && path !== '' && !this.#tools.some((tool) => tool.path === path)) {
      throw new HostFailure('UnknownTool', `Unknown tool namespace '${path}'.`)
    }
    // Skips the namespace and its dot. For `github` that is 7, so `github.pulls.merge` leaves
    // `pulls.merge` and the name `pulls`. The Set lists a nested namespace once, however many
    // tools it has.
    const start = path === '' ? 0 : path.length + 1
    return [...new Set(inside.map((tool) => tool.path.slice(start).split('.')[0]!))]
  }

  /** Fails with what the script might have meant. */
  find(path: string): CodeModeTool {
    // Compared as it stands: unlike `search`, this takes no `tools.` off the path.
    const found = this.#tools.find((tool) => tool.path === path)
    if (found) return found
    const inside = this.#inside(path)
    if (inside.length === 0) {
      const best = this.#closest(path)
      const question = best ? ` Did you mean ${expressionOf(best.path)}?` : ''
      throw new HostFailure('UnknownTool', `Unknown tool '${path}'.${question}`, [searchHint])
    }
    // Those that fit the last name come first, and the others follow in path order until there are
    // three. The Set drops a tool that is in both lists.
    const shown = [...new Set([...this.#rank(inside, lastName(path)), ...inside])].slice(0, mostSuggestions)
    const names = new Intl.ListFormat('en', { type: 'disjunction' }).format(
      shown.map((tool) => expressionOf(tool.path)),
    )
    // With four tools in `github` and three shown, one is left, and the hint tells how to list the
    // namespace. With none left the general hint is enough.
    const more = inside.length - shown.length
    const list = `${more} more under '${path}'. Use search({ namespace: ${JSON.stringify(path)} }) to list them.`
    const message = `Tool '${path}' is not callable, it is a namespace. Did you mean ${names}?`
    throw new HostFailure('UnknownTool', message, [more > 0 ? list : searchHint])
  }

  search({ limit = usualPage, namespace = '', offset = 0, query = '' }: SearchRequest): FoundTools {
    // `withoutRoot` needs the dot after `tools`, so the bare root is handled here.
    const within = namespace === 'tools' ? '' : withoutRoot(namespace)
    // A namespace that is itself the path of a tool keeps that tool among the candidates.
    const candidates = this.#tools.filter(({ path }) => path === within || isInside(path, within))
    const asked = query.trim()
    // Accepts the bare path, the path with `tools.` before it, or the bracketed expression. An
    // exact hit replaces the ranking. An empty query can't hit, since the constructor refuses
    // empty paths.
    const exact = candidates.find(({ path }) => path === withoutRoot(asked) || expressionOf(path) === asked)
    const found = exact ? [exact] : this.#rank(candidates, withoutRoot(asked))
    const page = found.slice(offset, offset + limit)
    // An offset past the end would make this negative: with 6 found and offset 10 it is -4, which
    // becomes 0.
    const remaining = Math.max(0, found.length - offset - page.length)
    return {
      items: page.map((tool) => ({
        path: expressionOf(tool.path),
        description: tool.description,
        signature: signatureOf(tool),
      })),
      remaining,
      next: remaining > 0 ? { offset: offset + page.length } : null,
    }
  }

  /** The namespace may be right and only the name wrong. */
  #closest(path: string): KnownTool | undefined {
    // For `github.issues` the root has tools, so only "issues" is ranked, and only among them. For
    // `gitlab.xyz` it has none, so the whole path is ranked among all tools.
    const [root = '', ...names] = path.split('.')
    const inside = names.length > 0 ? this.#inside(root) : []
    return inside.length > 0 ? this.#rank(inside, names.join(' '))[0] : this.#rank(this.#tools, path)[0]
  }

  #inside(path: string): readonly KnownTool[] {
    return this.#tools.filter((tool) => isInside(tool.path, path))
  }

  #rank(candidates: readonly KnownTool[], query: string): readonly KnownTool[] {
    // Built over all tools and not over the candidates, so one index serves later calls with other
    // candidates.
    this.#index ??= new ToolIndex(this.#tools)
    return this.#index.rank(candidates, query)
  }
}

/**
 * The dot keeps `git` from taking in `github.pulls.merge`. A tool does not lie inside its own
 * path.
 */
const isInside = (path: string, namespace: string) => namespace === '' || path.startsWith(`${namespace}.`)
const withoutRoot = (path: string) => path.replace(/^tools\./, '')

/** How a script writes it. */
export const expressionOf = (path: string): string =>
  `tools${path
    .split('.')
    .map((name) => (isIdentifier(name) ? `.${name}` : `[${JSON.stringify(name)}]`))
    .join('')}`

/** What a tool takes. Its answer may be anything. */
export function signatureOf({ inputSchema, path }: CodeModeTool): string {
  // An input without known members is left out, so the call reads `tools.x()`.
  const input = typeText(inputSchema)
  return `${expressionOf(path)}(${input === '{}' ? '' : input}): Promise<any>`
}

function parametersOf(schema: JsonSchema): readonly string[] {
  // A schema that only refers to a definition has its properties there. One reference is followed,
  // not a chain of them.
  const named = definitionOf(schema, definitionsIn(schema))?.schema ?? schema
  return Object.keys(recordOf(named.properties) ?? {})
}
