import { Effect } from 'effect'
import type { RegisteredTool } from '#platform/engine/index.ts'
import { withKeyEnv } from '../../base/env/key-env.ts'
import { orderWebSearchProviders } from '../../tools/web-search.ts'
import type { HarnessPluginContext } from '../context.ts'
import { turnMemory } from '../turn/turn-memory.ts'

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
  const reload = Effect.asVoid(Effect.andThen(engine.tool.reload(), syncDynamicTools(harness)))
  dynamicTools.setReloadHook(() => Effect.runPromise(reload))
})

/** Tells the registry which tools the engine has now, and gives them. With a session it learns of those that it may use. */
export const syncDynamicTools = Effect.fnUntraced(function* (harness: HarnessPluginContext, sessionId?: string) {
  const { cfg, engine, neighbours } = harness
  const tools = yield* engine.tool.list()
  const suppressWebSearch = !(yield* canSearch(harness))
  neighbours.dynamicTools?.syncEngineTools(behindGateway(tools, sessionId), {
    suppressWebSearch,
    suppressEngineSessionSearch: cfg.conversationSearch,
    allowProgrammaticBatchTool: cfg.programmaticBatchTool,
    suppressDelegateTool: sessionId !== undefined && !neighbours.enabledDelegates?.(sessionId).length,
  })
  return tools
})

/** Whether there is a search service for which the person has a key. */
export const canSearch = ({ engine }: HarnessPluginContext) =>
  Effect.map(engine.websearch.list(), (services) => {
    const ids = services.map(({ id }) => id)
    return orderWebSearchProviders(ids, withKeyEnv(process.env)).length > 0
  })

/** In a small window the gateway stands only for tools of MCP servers. */
const behindGateway = (tools: readonly RegisteredTool[], sessionId = '') =>
  turnMemory.peek(sessionId)?.gateway === 'servers'
    ? tools.filter(({ options }) => options?.permission?.startsWith('mcp.'))
    : tools
