import type { CallToolResult, ContentBlock } from 'effect/ai/McpSchema'
import type { ResultPart } from '../contract/records.ts'

/** What a tool of a server gave, as the engine keeps it. */
export interface ServerResult {
  readonly content: ResultPart[]
  /** The content says why it didn't work. */
  readonly isError: boolean
}

export function serverResult({ content, isError, structuredContent }: CallToolResult, tool: string): ServerResult {
  const parts = content.map((block) => partOf(block, tool))
  if (parts.length === 0 && structuredContent !== undefined) {
    parts.push({ type: 'text', text: JSON.stringify(structuredContent) })
  }
  return { content: parts, isError: isError === true }
}

function partOf(block: ContentBlock, tool: string): ResultPart {
  switch (block.type) {
    case 'text':
      return { type: 'text', text: block.text }
    case 'image':
    case 'audio':
      return fileOf(block.data, block.mimeType, tool)
    case 'resource_link':
      return {
        type: 'text',
        text: [block.title ?? block.name, block.uri, block.description].filter(Boolean).join('\n'),
      }
    case 'resource': {
      const { resource } = block
      if ('text' in resource) return { type: 'text', text: resource.text }
      const mime = resource.mimeType ?? 'application/octet-stream'
      const text = isTextType(mime) ? decoded(resource.blob) : undefined
      return text === undefined ? fileOf(resource.blob, mime, resource.uri) : { type: 'text', text }
    }
  }
}

/** Many texts don't say so in the first half of their type. */
const isTextType = (mime: string) =>
  /^text\/|[/+](x-)?(json|ndjson|xml|yaml|toml|javascript|typescript|sql|sh|graphql)\b/i.test(mime)

/** Undefined when it is no UTF-8, whatever the server says. */
function decoded(bytes: Uint8Array): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return undefined
  }
}

const fileOf = (data: Uint8Array, mime: string, name: string): ResultPart => ({
  type: 'file',
  uri: `data:${mime};base64,${Buffer.from(data).toString('base64')}`,
  mime,
  name,
})
