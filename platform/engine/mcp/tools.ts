import { Effect } from 'effect'
import { EngineToolError } from '../contract/common.ts'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import type { EngineParts } from '../parts.ts'
import type { ServerTool } from './connection.ts'
import type { OpenConnection } from './connections.ts'

/** In characters: the text of a failure is kept in the transcript whole. */
const longestError = 10_000

const longestToolName = 64

/** A server's tool as one of the engine's. */
export function toolOfServer(
  server: string,
  { name, description, isReadOnly, input }: ServerTool,
  call: OpenConnection['call'],
  permission: Pick<EngineParts['permission'], 'assert'>,
): ToolDefinition {
  const action = `mcp.${server}.${name}`
  // Providers refuse a whole request for one tool with a longer name, or with other characters in it.
  const namespace = server.replace(/[^\w-]/g, '_')
  return {
    name: name.slice(0, longestToolName - `${namespace}_`.length),
    options: {
      namespace,
      permission: action,
      readOnly: isReadOnly,
    },
    description,
    input,
    execute: Effect.fnUntraced(function* (input: Record<string, unknown>, { progress, sessionID }: ToolContext) {
      yield* permission.assert({ sessionID, action, resources: [name], save: [name], input, metadata: { input } })
      if (!isReadOnly) yield* progress({ mayChange: true })
      const { content, isError } = yield* call(name, input).pipe(
        Effect.mapError(({ message }) => failure(`${server}: ${message}`)),
      )
      if (!isError) return { content }
      const texts = content.flatMap((part) => (part.type === 'text' ? [part.text] : []))
      return yield* failure(texts.join('\n') || `${server}: the call failed.`)
    }),
  }
}

const failure = (message: string) => new EngineToolError({ message: message.slice(0, longestError).toWellFormed() })
