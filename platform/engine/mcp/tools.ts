import { Effect } from 'effect'
import type { ContentBlock, Tool } from 'effect/ai/McpSchema'
import { EngineToolError } from '../contract/common.ts'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import type { ResultPart } from '../contract/records.ts'
import type { EngineParts } from '../parts.ts'
import type { McpConnection } from './connection.ts'

/** In characters: the text of a failure is kept in the transcript whole. */
const longestError = 10_000

const longestToolName = 64

/** A server's tool as one of the engine's. */
export function toolOfServer(
  server: string,
  tool: Tool,
  call: McpConnection['call'],
  permission: Pick<EngineParts['permission'], 'assert'>,
): ToolDefinition {
  const { name, annotations, description, title, inputSchema } = tool
  const action = `mcp.${server}.${name}`
  // Providers refuse a whole request for one tool with a longer name, or with other characters in it.
  const namespace = server.replace(/[^\w-]/g, '_')
  return {
    name: name.slice(0, longestToolName - `${namespace}_`.length),
    options: {
      namespace,
      permission: action,
      readOnly: annotations?.readOnlyHint === true,
    },
    description: description ?? title ?? name,
    input: inputSchema,
    execute: Effect.fnUntraced(function* (input: Record<string, unknown>, { sessionID }: ToolContext) {
      yield* permission.assert({ sessionID, action, resources: [name], save: [name] })
      const result = yield* call(tool, input).pipe(Effect.mapError(({ message }) => failure(`${server}: ${message}`)))
      const content = result.content.map((block) => partOf(block, name))
      if (content.length === 0 && result.structuredContent !== undefined) {
        content.push({ type: 'text', text: JSON.stringify(result.structuredContent) })
      }
      if (!result.isError) return { content }
      const texts = content.flatMap((part) => (part.type === 'text' ? [part.text] : []))
      return yield* failure(texts.join('\n') || `${server}: the call failed.`)
    }),
  }
}

const failure = (message: string) => new EngineToolError({ message: message.slice(0, longestError).toWellFormed() })

function partOf(block: ContentBlock, name: string): ResultPart {
  switch (block.type) {
    case 'text':
      return { type: 'text', text: block.text }
    case 'image':
    case 'audio':
      return fileOf(block.data, block.mimeType, name)
    case 'resource_link':
      return {
        type: 'text',
        text: [block.title ?? block.name, block.uri, block.description].filter(Boolean).join('\n'),
      }
    case 'resource': {
      const { resource } = block
      if ('text' in resource) return { type: 'text', text: resource.text }
      return fileOf(resource.blob, resource.mimeType ?? 'application/octet-stream', resource.uri)
    }
  }
}

const fileOf = (data: Uint8Array, mime: string, name: string): ResultPart => ({
  type: 'file',
  uri: `data:${mime};base64,${Buffer.from(data).toString('base64')}`,
  mime,
  name,
})
