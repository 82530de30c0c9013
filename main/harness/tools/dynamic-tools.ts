import { Effect } from 'effect'
import type { HarnessPluginContext } from '../context.ts'

/**
 * Keeps the registry of tools behind the gateway and the engine's own list the same, and brings the language servers into
 * the registry.
 */
export const connectDynamicTools = Effect.fnUntraced(function* (harness: HarnessPluginContext) {
  const { cfg, engine, neighbours } = harness
  const { dynamicTools, lsp } = neighbours
  if (lsp) yield* Effect.addFinalizer(() => Effect.promise(async () => lsp.dispose()))
  if (!dynamicTools) return
  if (lsp && cfg.lspTools && cfg.dynamicTools) {
    yield* Effect.promise(() => dynamicTools.connectNamespace(lsp.namespace))
  }
  const reload = Effect.andThen(engine.tool.reload(), syncDynamicTools(harness))
  dynamicTools.setReloadHook(() => Effect.runPromise(reload))
})

/** Tells the registry which tools the engine has now. */
export const syncDynamicTools = ({ cfg, engine, neighbours }: HarnessPluginContext) =>
  Effect.map(engine.tool.list(), (tools) =>
    neighbours.dynamicTools?.syncEngineTools(tools, {
      suppressEngineSessionSearch: cfg.conversationSearch,
      allowProgrammaticBatchTool: cfg.programmaticBatchTool,
    }),
  )
