/*
 * Fetches a web address and gives its text to the model, with HTML converted first. The tool
 * checks the address, then `follow` goes from one redirect to the next itself and asks permission
 * before the first request to each origin. Each step is a `visit`, which runs `fetchText` under a
 * time limit and turns whatever it throws into a refusal. A visit yields either text, which ends
 * the walk, or the next address. Size is limited twice: in bytes while downloading, and in
 * characters at the end.
 */
import { Effect, Schema } from 'effect'
import { EngineToolError } from '../contract/common.ts'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import type { EngineParts } from '../parts.ts'
import { readHtml } from './read-html.ts'
import { refusal } from './refusal.ts'
import { decodeToRead } from './text-encoding.ts'

/**
 * Holds for one visit, its HTML conversion included; after a move the time starts anew.
 */
const timeLimitMs = 30_000
/** In bytes; what follows would be cut from the text anyway. */
const largestPage = 1024 * 1024
/** In characters. */
const longestText = 100_000
/**
 * The loop counts from 0 up to and including this, so up to 11 requests are made, and the eleventh
 * redirect is refused.
 */
const mostMoves = 10
const movedStatuses = [301, 302, 303, 307, 308]
/** How a page says in which encoding it is, and how a feed does. */
const declaration = /(?:charset=|<\?xml[^>]*\sencoding=)["']?([\w-]+)/i
const cutNote = '\n\n(The rest was left out.)'

const isWebAddress = ({ protocol }: URL) => protocol === 'http:' || protocol === 'https:'

const Input = Schema.Struct({ url: Schema.String.annotate({ description: 'Begins with http:// or https://.' }) })

export const webfetchTool = ({ permission }: Pick<EngineParts, 'permission'>): ToolDefinition => ({
  name: 'webfetch',
  description: 'Reads a page of the web as Markdown.',
  options: { readOnly: true },
  input: Input,
  execute: Effect.fnUntraced(function* (input: typeof Input.Type, { sessionID }: ToolContext) {
    const url = URL.parse(input.url)
    if (!url || !isWebAddress(url)) {
      return yield* refusal(`"${input.url}" is no address that begins with http:// or https://.`)
    }
    // The question names the full address, but what may be saved covers the whole origin.
    const ask = ({ href, origin }: URL) =>
      permission.assert({ sessionID, action: 'webfetch', resources: [href], save: [`${origin}/*`] })
    const text = yield* follow(url, ask)
    if (text.length <= longestText) return { content: text, metadata: { truncated: false } }
    // The cut can split a surrogate pair. `toWellFormed` puts one replacement character for the
    // lone half, so the length together with the note stays exactly 100,000.
    const kept = text.slice(0, longestText - cutNote.length).toWellFormed()
    return { content: kept + cutNote, metadata: { truncated: true } }
  }),
})

/** Whoever may read one site may not yet read another that it leads to. */
const follow = Effect.fnUntraced(function* (url: URL, ask: (place: URL) => Effect.Effect<void, EngineToolError>) {
  // An origin is scheme, host and port, so a move from http to https is asked about again.
  const allowed = new Set<string>()
  let place = url
  for (let moves = 0; moves <= mostMoves; moves++) {
    if (!allowed.has(place.origin)) yield* ask(place)
    allowed.add(place.origin)
    const found = yield* visit(url, place)
    if (typeof found === 'string') return found
    place = found
  }
  return yield* refusal(`${url} can't be read: it was moved too often.`)
})

/** The text of the page at `place`, or where it was moved. Errors name the address that the model knows. */
const visit = (url: URL, place: URL): Effect.Effect<string | URL, EngineToolError> =>
  Effect.tryPromise({
    // Stops when the fiber is interrupted or the time is up, whichever comes first.
    try: (signal) => fetchText(url, place, AbortSignal.any([signal, AbortSignal.timeout(timeLimitMs)])),
    // Refusals from `fetchText` already name the address and pass unchanged; others are wrapped.
    catch: (error) => (error instanceof EngineToolError ? error : refusal(`${url} can't be read: ${reason(error)}`)),
  })

async function fetchText(url: URL, place: URL, signal: AbortSignal): Promise<string | URL> {
  const accept = 'text/markdown, text/html;q=0.9, text/plain;q=0.8, */*;q=0.1'
  // With 'manual' a redirect comes back as a response, which leaves `follow` the chance to ask
  // before the next site is contacted.
  const response = await fetch(place, { headers: { accept }, redirect: 'manual', signal })
  const next = response.headers.get('location')
  if (movedStatuses.includes(response.status) && next !== null) {
    await response.body?.cancel()
    // A location may be relative, and then counts from the page that sent it, not from the first
    // address.
    const moved = URL.parse(next, place.href)
    if (moved && isWebAddress(moved)) return moved
    throw refusal(`${url} can't be read: it was moved to "${next}".`)
  }
  if (!response.ok) {
    await response.body?.cancel()
    throw refusal(`${url} can't be read: HTTP ${response.status} ${response.statusText}`.trim())
  }
  const type = response.headers.get('content-type') ?? ''
  const bytes = await firstBytes(response)
  if (bytes.includes(0)) throw refusal(`${url} is no text, but ${type || 'binary data'}.`)
  // Latin-1 makes one character of each byte, so a declaration in ASCII can be found before the
  // encoding is known. The header stands first and wins over the page. An unknown name makes
  // `TextDecoder` throw, which ends as a refusal.
  const [, charset] = declaration.exec(type + bytes.toString('latin1', 0, 1024)) ?? []
  const text = charset ? new TextDecoder(charset).decode(bytes) : decodeToRead(bytes)
  const shown = type.includes('html') ? await readHtml(text, response.url, signal) : text
  return shown || '(The page holds no text.)'
}

async function firstBytes(response: Response): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk)
    size += chunk.length
    // Leaving the loop cancels the rest of the download. The last chunk may go beyond the limit,
    // hence the `subarray` below.
    if (size >= largestPage) break
  }
  return Buffer.concat(chunks).subarray(0, largestPage)
}

/** `fetch` says only that it failed; why is in the cause. */
function reason(error: unknown): string {
  const { cause, message } = error as Error
  return cause instanceof Error && cause.message ? cause.message : message
}
