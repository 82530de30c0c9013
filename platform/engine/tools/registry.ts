/*
 * Keeps the tools that a model can call, made up of sources and of changes by plugins. Both are
 * remembered, and `reload` plays them through in the order they were registered: first the
 * sources, then the changes. `registryOf` is the view through which a change works on a map, be it
 * the current one or one being built.
 */
import { Effect } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { EngineToolRegistry, RegisteredTool, ToolDefinition } from '../contract/plugin.ts'
import type { EngineParts, ToolRegistry } from '../parts.ts'
import { foldArguments, foldToolName } from './aliases.ts'
import { boundResult } from './bound-result.ts'

type Tools = Map<string, RegisteredTool>

export function makeToolRegistry({ paths }: Pick<EngineParts, 'paths'>): ToolRegistry {
  const sources: (() => readonly ToolDefinition[])[] = []
  const changes: ((registry: EngineToolRegistry) => void)[] = []
  let tools: Tools = new Map()

  return {
    // Only remembered here; its tools appear with the next `reload`.
    source: (source) => void sources.push(source),
    transform: (change) =>
      Effect.try({
        try: () => {
          change(registryOf(tools))
          // Reached only if the change didn't throw, so one that failed isn't repeated at reloads.
          changes.push(change)
        },
        catch: (cause) => new EngineError({ code: 'invalid', message: `The tools can't be changed: ${cause}`, cause }),
      }),
    reload: () =>
      Effect.gen(function* () {
        // Built apart from the current map, so `list` and `get` give the old tools until the new
        // ones are complete.
        const loaded: Tools = new Map()
        const registry = registryOf(loaded)
        for (const source of sources) source().forEach(registry.add)
        for (const change of changes) {
          // A change that fails is logged, and the others still run.
          yield* Effect.try({ try: () => change(registry), catch: (error) => error }).pipe(
            Effect.catch((error) => Effect.logError("A plugin's change of the tools failed.", error)),
          )
        }
        tools = loaded
      }),
    list: () => [...tools.values()],
    get: (id) => tools.get(id),
    foldArguments,
    foldToolName,
    bound: (call, result) => boundResult(paths.toolOutput, call, result),
  }
}

const registryOf = (tools: Tools): EngineToolRegistry => ({
  list: () => [...tools.values()],
  // An id goes before a name. Names may occur in several namespaces, and then the first tool added
  // wins.
  get: (idOrName) => tools.get(idOrName) ?? tools.values().find(({ name }) => name === idOrName),
  add(tool) {
    const id = toolID(tool)
    // A tool with the same id replaces the earlier one, in its place.
    tools.set(id, { ...tool, id })
  },
  remove: (id) => void tools.delete(id),
  update(id, change) {
    const tool = tools.get(id)
    // Plugins may change a tool that isn't there at the moment; that is no error.
    if (!tool) return
    // Calls that already run keep the tool they began with.
    const changed = { ...tool }
    change(changed)
    tools.set(id, changed)
  },
  // Models see tools one by one, so there is no place for what a namespace is about.
  namespace: () => {},
})

/**
 * "go to definition" in "lsp.ts" becomes "lsp_ts_go_to_definition". Without a namespace the name
 * is the id, unchanged.
 */
const toolID = ({ name, options }: ToolDefinition) =>
  options?.namespace ? `${options.namespace.replaceAll('.', '_')}_${name.replace(/[^\w-]/g, '_')}` : name
