import { Effect } from 'effect'
import { define, type EnginePlugin } from '#platform/engine/index.ts'
import { registerToolExecuteHooks } from './calls/register-tool-hooks.ts'
import type { HarnessPluginOptions } from './context.ts'
import { resolveHarnessConfig } from './core/harness-config.ts'
import { createHarnessContext } from './create-context.ts'
import { registerPermissionHook } from './permission/permission-hook.ts'
import { registerShellHook } from './permission/shell-hook.ts'
import { registerSessionHooks } from './session/register-session-hooks.ts'
import { connectDynamicTools } from './tools/dynamic-tools.ts'
import { registerHarnessTools } from './tools/register-tools.ts'
import { registerTurnHooks } from './turn/register-turn-hooks.ts'

/** In this order: a hook sees what the ones before it have changed. */
const registrars = [
  connectDynamicTools,
  registerSessionHooks,
  registerPermissionHook,
  registerShellHook,
  registerHarnessTools,
  registerToolExecuteHooks,
  registerTurnHooks,
]

/** What makes an agent behave: its tools, and the guards around its calls, prompts and compactions. */
export const createHarnessPlugin = (options: HarnessPluginOptions): EnginePlugin =>
  define({
    id: 'vantrel.worker.harness',
    effect: Effect.fnUntraced(function* (engine) {
      const config = resolveHarnessConfig(options.config)
      if (!config.enabled) return
      const harness = createHarnessContext(engine, options, config)
      for (const register of registrars) {
        yield* register(harness)
        yield* Effect.yieldNow // pages are answered meanwhile
      }
      options.onStart?.(harness)
    }),
  })
