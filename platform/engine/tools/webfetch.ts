import { Effect, Schema } from 'effect'
import { EngineToolError } from '../contract/common.ts'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import type { EngineParts } from '../parts.ts'
import { readHtml } from './read-html.ts'
import { refusal } from './refusal.ts'

const timeLimitMs = 30_000
/** In bytes; what follows would be cut from the text anyway. */
const largestPage = 1024 * 1024
/** In characters. */
const longestText = 100_000
const cutNote = '\n\n(The rest was left out.)'

const Input = Schema.Struct({ url: Schema.String.annotate({ description: 'Begins with http:// or https://.' }) })

export const webfetchTool = ({ permission }: Pick<EngineParts, 'permission'>): ToolDefinition => ({
  name: 'webfetch',
  description: 'Reads a page of the web as Markdown.',
  options: { readOnly: true },
  input: Input,
  execute: Effect.fnUntraced(function* (input: typeof Input.Type, { sessionID }: ToolContext) {
    const url = URL.parse(input.url)
    if (!url || !/^https?:$/.test(url.protocol)) {
      return yield* refusal(`"${input.url}" is no address that begins with http:// or https://.`)
    }
    const save = [`${url.origin}/*`]
    yield* permission.assert({ sessionID, action: 'webfetch', resources: [url.href], save })
    const text = yield* Effect.tryPromise({
      try: (signal) => fetchText(url, AbortSignal.any([signal, AbortSignal.timeout(timeLimitMs)])),
      catch: (error) => (error instanceof EngineToolError ? error : refusal(`${url} can't be read: ${reason(error)}`)),
    })
    if (text.length <= longestText) return { content: text, metadata: { truncated: false } }
    const kept = text.slice(0, longestText - cutNote.length).toWellFormed()
    return { content: kept + cutNote, metadata: { truncated: true } }
  }),
})

async function fetchText(url: URL, signal: AbortSignal): Promise<string> {
  const accept = 'text/markdown, text/html;q=0.9, text/plain;q=0.8, */*;q=0.1'
  const response = await fetch(url, { headers: { accept }, signal })
  if (!response.ok) {
    await response.body?.cancel()
    throw refusal(`${url} can't be read: HTTP ${response.status} ${response.statusText}`.trim())
  }
  const type = response.headers.get('content-type') ?? ''
  const bytes = await firstBytes(response)
  if (bytes.includes(0)) throw refusal(`${url} is no text, but ${type || 'binary data'}.`)
  const charset = /charset=["']?([\w-]+)/i.exec(type + bytes.toString('latin1', 0, 1024))?.[1]
  const text = new TextDecoder(charset).decode(bytes)
  const shown = type.includes('html') ? await readHtml(text, response.url, signal) : text
  return shown || '(The page holds no text.)'
}

async function firstBytes(response: Response): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk)
    size += chunk.length
    if (size >= largestPage) break
  }
  return Buffer.concat(chunks).subarray(0, largestPage)
}

/** `fetch` says only that it failed; why is in the cause. */
function reason(error: unknown): string {
  const { cause, message } = error as Error
  return cause instanceof Error && cause.message ? cause.message : message
}
