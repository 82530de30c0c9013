/*
 * Runs a small HTTP server on the loopback address that answers chat completions with an echo of
 * the last user text. The server is started once and its address shared. Each request is parsed,
 * its prompt turned into a reply, and the reply sent either as one JSON object or as a stream of
 * events, with made-up token counts.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type JsonRecord, listOf, parseRecord, recordOf } from '#shared/json/fields.ts'
import { messageText } from '../kit/chat-title.ts'

/** An echo in a model's place, for tests that only need an answer. */

let starting: Promise<string> | undefined

/** Where requests go; one server is enough for all. */
export function ensureTavikScaffoldUrl(): Promise<string> {
  // The promise is kept, not the address, so callers that come during the start share one server.
  // A failed start is forgotten, and the next call tries again.
  starting ??= startTavikLoopbackServer().catch((error) => {
    starting = undefined
    throw error
  })
  return starting
}

/** Nothing waits for it when the process ends. */
export async function startTavikLoopbackServer(): Promise<string> {
  const server = createServer(async (request, response) => {
    const body = parseRecord(Buffer.concat(await request.toArray()).toString()) ?? {}
    const { chunks, whole } = completionOf(body)
    // Only an explicit false gets the whole object. A request that leaves the field out gets a
    // stream.
    if (body.stream === false) {
      response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(whole))
      return
    }
    response.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-cache' })
    response.end(
      [...chunks.map((chunk) => JSON.stringify(chunk)), '[DONE]'].map((data) => `data: ${data}\n\n`).join(''),
    )
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  server.unref()
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/chat/completions`
}

function completionOf(body: JsonRecord) {
  const prompt = lastUserText(body)
  const content = scaffoldReplyFor(prompt)
  // Four characters count as a token, rounded up and at least one: "pong" is 1, "pong: hello" with
  // its 11 characters is 3.
  const tokens = (text: string) => Math.max(1, Math.ceil(text.length / 4))
  const [prompt_tokens, completion_tokens] = [tokens(prompt), tokens(content)]
  const usage = { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens }
  const now = Date.now()
  const about = { id: `chatcmpl-agent-tavik-${now}`, created: Math.floor(now / 1000), model: 'agent-tavik' }
  const message = { role: 'assistant', content }
  const part = { ...about, object: 'chat.completion.chunk' }
  return {
    whole: { ...about, object: 'chat.completion', choices: [{ index: 0, message, finish_reason: 'stop' }], usage },
    chunks: [
      { ...part, choices: [{ index: 0, delta: message, finish_reason: null }] },
      { ...part, choices: [{ index: 0, delta: {}, finish_reason: 'stop' }], usage },
    ],
  }
}

function lastUserText({ messages }: JsonRecord): string {
  const said = listOf(messages, recordOf).filter(({ role }) => role === 'user')
  // User messages that are blank are passed over, so the echo goes back to the last one with words
  // in it. Without one the prompt is empty.
  return said.map((message) => messageText(message).trim()).findLast(Boolean) ?? ''
}

const longestEcho = 240
/**
 * The back reference makes a block end at the closing tag of its own name.
 */
const ownNotes = /<(step_zero_briefing|context_delta)\b[^>]*>[\s\S]*?<\/\1>/g

export function scaffoldReplyFor(userText: string): string {
  const text = userText.replace(ownNotes, '').trim()
  // The whole group is optional, so empty text, such as a message of nothing but notes, gets a
  // pong as well.
  if (/^(?:ping[.!?]*)?$/i.test(text)) return 'pong'
  if (/^pong[.!?]*$/i.test(text)) return 'ping'
  return `pong: ${text.length > longestEcho ? `${text.slice(0, longestEcho)}…` : text}`
}
