/*
 * Runs a plugin's effect with a handle put together from the engine's parts. Much of the handle
 * passes the parts' own functions on as they are, while hooks and storage are bound to the
 * plugin's ID, which the plugin itself therefore never hands over. Whatever goes wrong at the
 * start comes out as one `unavailable` error that names the plugin.
 */
import { Cause, Effect } from 'effect'
import { EngineError } from './contract/common.ts'
import type { EnginePlugin, HookInto, PluginHandle } from './contract/plugin.ts'
import type { EngineHooks, EngineParts } from './parts.ts'
import { storeOp } from './store/database.ts'
import { openPath } from './tools/file-access.ts'

type Needs = Omit<EngineParts, 'jobs' | 'mcp' | 'shells'>

/** Starts one plugin. What it acquires is released with the scope. */
export const startPlugin = (parts: Needs, plugin: EnginePlugin) =>
  plugin.effect(handleFor(parts, plugin.id)).pipe(
    Effect.catchCause((cause) => {
      // A cause can also hold a defect or an interruption. Squashing picks one value from it, and
      // that may be anything that was thrown, hence the `String` below.
      const error = Cause.squash(cause)
      const reason = error instanceof Error ? error.message : String(error)
      return new EngineError({
        code: 'unavailable',
        message: `Plugin ${plugin.id} failed to start: ${reason}`,
        cause: error,
      })
    }),
  )

function handleFor(parts: Needs, pluginID: string): PluginHandle {
  const { agents, catalogue, events, hooks, permission, sessions, store, tools, websearch } = parts
  const hook: HookInto<EngineHooks> = (name, handler, options) =>
    hooks.register(pluginID, name, handler, options?.providerID)
  return {
    session: {
      hook,
      get: sessions.get,
      context: sessions.context,
      synthetic: sessions.synthetic,
      move: sessions.move,
    },
    tool: {
      hook,
      transform: tools.transform,
      // The list is read when the effect runs, not when it is made.
      list: () => Effect.sync(tools.list),
      reload: tools.reload,
    },
    permission: {
      hook,
      restrict: permission.restrict,
      assert: permission.assert,
      openPath: (context, action, path) => openPath(parts, context, action, path),
    },
    shell: { hook },
    agent: { transform: agents.transform },
    provider: { transform: catalogue.transformProviders },
    model: { transform: catalogue.transformDefaults },
    websearch,
    events: { subscribe: events.subscribe },
    storage: {
      // The ID goes along with the key, so plugins needn't agree on their keys.
      get: (key) => storeOp(() => store.pluginStorage.get(pluginID, key)),
      set: (key, value) => storeOp(() => store.pluginStorage.set(pluginID, key, value)),
    },
  }
}
