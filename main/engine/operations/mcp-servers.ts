import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { engineNames, type McpServerStatus } from '#platform/engine/index.ts'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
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

/** Where people configure the engine by hand. A file that isn't there yet is made, with what can be filled in. */
export async function getConfigFilePath({ paths, selectedModel }: EngineHostContext): Promise<string> {
  const file = path.join(paths.config, engineNames.configFile)
  const { providerID, id } = toEngineModelRef(selectedModel)
  const content = `${JSON.stringify({ model: `${providerID}/${id}`, mcp: {} }, null, 2)}\n`
  try {
    await mkdir(paths.config, { recursive: true })
    await writeFile(file, content, { flag: 'wx' })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') logNonFatalError('engine', error, 'config-file')
  }
  return file
}
