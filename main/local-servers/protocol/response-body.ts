/** What a response's text goes through on its way. Characters are never cut. */
export interface TextFilter {
  /** Gives what is passed on in its place. */
  take(text: string): string
  /** Gives what is left at the end. */
  end(): string
}

const lineFeed = 10

/** The same response with another text. */
export function filterText(response: Response, filter: TextFilter): Response {
  const decoder = new TextDecoder()
  const encoder = new TextEncoder()
  /** No character has begun whose rest is still to come. */
  let isWhole = true
  return passThrough(response, {
    take(bytes) {
      const text = decoder.decode(bytes, { stream: true })
      const passed = filter.take(text)
      const wasWhole = isWhole
      isWhole = bytes.at(-1) === lineFeed
      return isWhole && wasWhole && passed === text ? bytes : encoder.encode(passed)
    },
    end: () => encoder.encode(filter.take(decoder.decode()) + filter.end()),
  })
}

/** What looks at a response's text as it passes. */
export interface TextWatcher {
  take?(text: string): void
  /** The body has ended, or nobody wants to read on, or it has broken off. Comes once. */
  end(): void
}

/** The same response, byte for byte. */
export function watchText(response: Response, watcher: TextWatcher): Response {
  const decoder = new TextDecoder()
  return passThrough(response, {
    take(bytes) {
      watcher.take?.(decoder.decode(bytes, { stream: true }))
      return bytes
    },
    stop: () => watcher.end(),
  })
}

interface Passage {
  take(bytes: Uint8Array): Uint8Array
  /** Gives what is left when the body has ended. */
  end?(): Uint8Array
  /** Nothing more comes, for whatever reason. */
  stop?(): void
}

/** A plain stream instead of a `TransformStream`, which would cost as much as reading the answer itself. */
function passThrough(response: Response, { take, end, stop }: Passage): Response {
  if (!response.body) return response
  const reader = response.body.getReader()
  const read = async () => {
    for (;;) {
      const { done, value } = await reader.read()
      const bytes = done ? end?.() : take(value)
      if (done || bytes?.length) return { done, bytes }
    }
  }
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(out) {
        try {
          const { done, bytes } = await read()
          if (bytes?.length) out.enqueue(bytes)
          if (!done) return
          out.close()
          stop?.()
        } catch (error) {
          stop?.()
          throw error
        }
      },
      cancel(reason) {
        stop?.()
        return reader.cancel(reason)
      },
    },
    { highWaterMark: 0 },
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

  get hasBegun(): boolean {
    return this.#begun !== ''
  }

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
