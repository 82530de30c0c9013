import type { ExternalSubagentAdapter } from '../../delegates/subagent-adapter.ts'
import type { EngineHostContext } from '../context.ts'

/** Takes the place of an adapter for the same ids. Gives the way to unregister it. */
export function registerExternalSubagentAdapter(ctx: EngineHostContext, adapter: ExternalSubagentAdapter): () => void {
  const adapters = ctx.externalSubagentAdapters
  if (!adapter.idPrefix.trim()) throw new Error('ExternalSubagentAdapter.idPrefix must be non-empty.')
  const place = adapters.findIndex(({ idPrefix }) => idPrefix === adapter.idPrefix)
  if (place < 0) adapters.push(adapter)
  else adapters[place] = adapter
  return () => {
    const place = adapters.indexOf(adapter)
    if (place >= 0) adapters.splice(place, 1)
  }
}

/** Whose subagent an id names; none for the engine's own. */
export const findExternalSubagentAdapter = (ctx: EngineHostContext, id: string): ExternalSubagentAdapter | undefined =>
  ctx.externalSubagentAdapters.find(({ idPrefix }) => id.startsWith(idPrefix))
