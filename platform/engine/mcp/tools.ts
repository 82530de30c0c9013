/*
 * Turns a tool that a connected server offers into a tool definition of the engine. Executing it
 * asks for permission, reports a possible change, then sends the call to the server. A good result
 * comes back with notes on files that a local server has saved, and a bad one becomes an
 * `EngineToolError`. The server keeps being called by the full name, though the name shown may be
 * cut.
 */
import { join } from 'node:path'
import { Effect } from 'effect'
import { EngineToolError } from '../contract/common.ts'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import type { McpServerConfig, ResultPart } from '../contract/records.ts'
import type { EngineParts } from '../parts.ts'
import type { ServerTool } from './connection.ts'
import type { OpenConnection } from './connections.ts'
import { copySavedFiles } from './saved-files.ts'

/** In characters: the text of a failure is kept in the transcript whole. */
const longestError = 10_000

const longestToolName = 64

/** A server's tool as one of the engine's. */
export function toolOfServer(
  { name: server, config }: { readonly name: string; readonly config: McpServerConfig },
  { name, description, isReadOnly, input }: ServerTool,
  call: OpenConnection['call'],
  { paths, permission }: Pick<EngineParts, 'paths'> & { permission: Pick<EngineParts['permission'], 'assert'> },
): ToolDefinition {
  const action = `mcp.${server}.${name}`
  // Providers refuse a whole request for one tool with a longer name, or with other characters in it.
  const namespace = server.replace(/[^\w-]/g, '_')

  const withSavedFiles = (content: ResultPart[], since: number, { id, sessionID }: ToolContext) => {
    // Only local servers run in the folder that `copySavedFiles` searches.
    if (config.type !== 'local') return Effect.succeed(content)
    // Slashes in the call's id would add folders: `a/b` becomes `a_b.files`.
    const copies = join(paths.toolOutput, sessionID, `${id.replace(/[^\w.-]/g, '_')}.files`)
    return Effect.tryPromise(() => copySavedFiles(content, { serverFolder: paths.config, since, copies })).pipe(
      Effect.map((notes) => [...content, ...notes]),
      Effect.catch((error) =>
        Effect.as(Effect.logWarning('What a server has saved could not be copied.', error), content),
      ),
    )
  }

  // Namespace, underscore and name share the 64 characters: `shop` leaves 59 for the name.
  return {
    name: name.slice(0, longestToolName - `${namespace}_`.length),
    options: {
      namespace,
      permission: action,
      readOnly: isReadOnly,
    },
    description,
    input,
    execute: Effect.fnUntraced(function* (input: Record<string, unknown>, context: ToolContext) {
      const { progress, sessionID } = context
      yield* permission.assert({ sessionID, action, resources: [name], save: [name], input, metadata: { input } })
      if (!isReadOnly) yield* progress({ mayChange: true })
      // Taken before the call, since files last changed earlier don't count as saved by it.
      const since = Date.now()
      const { content, isError } = yield* call(name, input).pipe(
        Effect.mapError(({ message }) => failure(`${server}: ${message}`)),
      )
      if (!isError) return { content: yield* withSavedFiles(content, since, context) }
      // An error carries text alone, so other parts are dropped.
      const texts = content.flatMap((part) => (part.type === 'text' ? [part.text] : []))
      return yield* failure(texts.join('\n') || `${server}: the call failed.`)
    }),
  }
}

/**
 * The cut may halve a surrogate pair, and `toWellFormed` replaces the half that is left.
 */
const failure = (message: string) => new EngineToolError({ message: message.slice(0, longestError).toWellFormed() })
