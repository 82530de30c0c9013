import type { Json } from '../contract/common.ts'
import { connectionFailure, statusFailure, unreadable } from './failure.ts'
import { eventReader } from './sse.ts'

/** How long a stream may stay open after its last event. */
const lingerMs = 1000

/** Hands on the chunks of an answer as they arrive, until `take` has enough; one that isn't streamed is a single chunk. */
export async function readResponse(response: Response, take: (chunk: Json) => boolean, signal: AbortSignal) {
  if (!response.ok) throw await statusFailure(response)
  const failed = (error: unknown) => Promise.reject(connectionFailure(error, signal))
  if (response.headers.get('content-type')?.startsWith('application/json')) {
    take(parseJson(await response.text().catch(failed)))
    return
  }
  if (!response.body) return

  let done = false
  const readEvents = eventReader((data) => {
    if (data === '[DONE]') done = true
    else done ||= take(parseJson(data))
  })
  const reader = response.body.getReader()
  const decoder = new TextDecoder()
  let lingering: NodeJS.Timeout | undefined
  try {
    for (;;) {
      const next = await reader.read().catch((error) => (done ? { done: true as const } : failed(error)))
      if (next.done) return
      readEvents(decoder.decode(next.value, { stream: true }))
      // Whoever wrapped the body waits for its end, and the connection can be used again after it.
      if (done) lingering ??= setTimeout(() => reader.cancel().catch(() => {}), lingerMs)
    }
  } finally {
    clearTimeout(lingering)
    reader.cancel().catch(() => {})
  }
}

function parseJson(text: string): Json {
  try {
    return JSON.parse(text)
  } catch {
    throw unreadable(text)
  }
}
