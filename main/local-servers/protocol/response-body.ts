/** What a response's text goes through on its way. Characters are never cut. */
export interface TextFilter {
  /** Gives what is passed on in its place. */
  take(text: string): string
  /** Gives what is left at the end. */
  end(): string
}

/** The same response with another text. */
export function filterText(response: Response, filter: TextFilter): Response {
  if (!response.body) return response
  const decoder = new TextDecoder()
  const encoder = new TextEncoder()
  const pass = (text: string, out: TransformStreamDefaultController<Uint8Array>) => {
    if (text) out.enqueue(encoder.encode(text))
  }
  const body = response.body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform: (chunk, out) => pass(filter.take(decoder.decode(chunk, { stream: true })), out),
      flush: (out) => pass(filter.take(decoder.decode()) + filter.end(), out),
    }),
  )
  return withBody(response, body)
}

/** What looks at a response's text as it passes. */
export interface TextWatcher {
  take?(text: string): void
  /** The body has ended, or nobody wants to read on, or it has broken off. Comes once. */
  end(): void
}

/** The same response, byte for byte. */
export function watchText(response: Response, watcher: TextWatcher): Response {
  if (!response.body) return response
  const decoder = new TextDecoder()
  const body = response.body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform: (chunk, out) => {
        out.enqueue(chunk)
        watcher.take?.(decoder.decode(chunk, { stream: true }))
      },
      flush: () => watcher.end(),
      cancel: () => watcher.end(),
    }),
  )
  return withBody(response, body)
}

/** Status and headers stay, but for the length. */
export function withBody({ status, statusText, headers }: Response, body: ReadableStream | string | null): Response {
  const kept = new Headers(headers)
  kept.delete('content-length')
  return new Response(body, { status, statusText, headers: kept })
}

export const isEventStream = (response: Response) => contentType(response).includes('text/event-stream')
export const isJson = (response: Response) => contentType(response).includes('application/json')

const contentType = ({ headers }: Response) => headers.get('content-type')?.toLowerCase() ?? ''

/** Cuts a stream of server-sent events into its events, without the blank lines between them. */
export class EventSplitter {
  #begun = ''

  /** The events that are complete now. */
  take(text: string): string[] {
    // A line end may be cut in two.
    const arrived = this.#begun + text
    const whole = arrived.endsWith('\r') ? arrived.slice(0, -1) : arrived
    const events = whole.replaceAll('\r\n', '\n').split('\n\n')
    this.#begun = events.pop()! + arrived.slice(whole.length)
    return events
  }

  /** What the stream's end has cut off. */
  end(): string {
    const rest = this.#begun
    this.#begun = ''
    return rest
  }
}

/** The data of an event, or undefined when it has none. */
export function eventData(event: string): string | undefined {
  const data = event
    .split('\n')
    .filter((line) => line.startsWith('data:'))
    .map((line) => line.slice(5).trim())
  return data.length > 0 ? data.join('\n') : undefined
}
