import { Effect } from 'effect'
import type { McpServerStatus } from '#platform/engine/index.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { startEngine } from '../start.ts'
import { engineOr, outcomeOf, Refusal } from './outcome.ts'

export interface McpServerEntry {
  readonly name: string
  readonly status: string
  /** Why it failed, or "". */
  readonly error: string
}

export const listMcpServers = (ctx: EngineHostContext): Effect.Effect<readonly McpServerEntry[]> =>
  startEngine(ctx).pipe(
    Effect.flatMap((engine) => engine.mcp.list({ location: { directory: ctx.cwd } })),
    reportFailure('list-mcp-servers'),
    Effect.map((servers) => servers?.data.map(entryOf) ?? []),
  )

const entryOf = ({ name, status }: McpServerStatus): McpServerEntry =>
  typeof status === 'string' ? { name, status, error: '' } : { name, status: status.type, error: status.error }

/** Done when the server is connected or gone. */
export const toggleMcpServer = Effect.fnUntraced(function* (ctx: EngineHostContext, name: string, connect: boolean) {
  if (!name.trim()) return yield* new Refusal({ message: 'MCP server name required.' })
  const { mcp } = yield* engineOr(ctx, 'Engine not started.')
  yield* (connect ? mcp.connect : mcp.disconnect)({ name: name.trim(), location: { directory: ctx.cwd } })
  return {}
}, outcomeOf)
