/** What a response's text goes through on its way. Characters are never cut. */
export interface TextFilter {
  /** Gives what is passed on in the text's place. */
  take?(text: string): string
  /** Gives what is left when the body has ended. */
  end?(): string
  /** Nothing more comes: the body has ended or broken off, or nobody wants to read on. Comes once. */
  stop?(): void
  /** Set to break the body off: gives the answer whose text goes on in its place, but not through what came so far. */
  continueWith?: () => Promise<Response>
}

/** The same response with another text. The given one can't be read any more. */
export function filterText(response: Response, filter: TextFilter): Response {
  if (!response.body) return response
  const { source, filters } = partsOf(response)
  return new FilteredResponse(response, source, [...filters, filter])
}

type Source = ReadableStreamDefaultReader<Uint8Array>

/**
 * In characters. Filters keep a line until it is complete, and put what arrives behind what they have: one that never ends
 * would take all the memory and time there is.
 */
const longestLine = 2_000_000

/** All filters of a response share one stream: one around the other would cost more than reading the answer itself. */
class FilteredResponse extends Response {
  readonly source: Source
  readonly filters: readonly TextFilter[]

  constructor(response: Response, source: Source, filters: readonly TextFilter[]) {
    super(
      new ReadableStream(new FilteredBody(source, filters, isEventStream(response)), { highWaterMark: 0 }),
      headOf(response),
    )
    this.source = source
    this.filters = filters
  }
}

/** Only for responses with a body. */
function partsOf(response: Response): { readonly source: Source; readonly filters: readonly TextFilter[] } {
  return response instanceof FilteredResponse ? response : { source: response.body!.getReader(), filters: [] }
}

class FilteredBody {
  readonly #encoder = new TextEncoder()
  #decoder = new TextDecoder()
  #source: Source
  #filters: readonly TextFilter[]
  /** No character has begun whose rest is still to come. */
  #isWhole = true
  #isOver = false
  readonly #isEventStream: boolean
  #lineLength = 0

  constructor(source: Source, filters: readonly TextFilter[], isEventStream: boolean) {
    this.#source = source
    this.#filters = filters
    this.#isEventStream = isEventStream
  }

  async pull(out: ReadableStreamDefaultController<Uint8Array>): Promise<void> {
    try {
      for (;;) {
        const { done, value } = await this.#source.read()
        if (this.#isOver) return
        const bytes = done ? this.#encoder.encode(this.#end()) : this.#pass(value)
        if (bytes.length > 0) out.enqueue(bytes)
        if (done) {
          out.close()
          this.#stop()
        }
        const breaking = this.#filters.findIndex(({ continueWith }) => continueWith)
        if (breaking >= 0) await this.#continueAfter(breaking)
        if (done || bytes.length > 0) return
      }
    } catch (error) {
      this.#stop()
      this.#source.cancel().catch(() => {})
      throw error
    }
  }

  cancel(reason: unknown): Promise<void> {
    this.#stop()
    return this.#source.cancel(reason)
  }

  /** What nobody has changed goes on as it came. */
  #pass(bytes: Uint8Array): Uint8Array {
    const text = this.#decoder.decode(bytes, { stream: true })
    const lineEnd = text.lastIndexOf('\n')
    this.#lineLength = lineEnd < 0 ? this.#lineLength + text.length : text.length - lineEnd
    if (this.#isEventStream && this.#lineLength > longestLine) throw new Error('The answer is a line without an end.')
    const passed = this.#filters.reduce((left, filter) => filter.take?.(left) ?? left, text)
    const wasWhole = this.#isWhole
    this.#isWhole = bytes.at(-1)! < 0x80
    return this.#isWhole && wasWhole && passed === text ? bytes : this.#encoder.encode(passed)
  }

  #end(): string {
    return this.#filters.reduce(
      (left, filter) => (filter.take?.(left) ?? left) + (filter.end?.() ?? ''),
      this.#decoder.decode(),
    )
  }

  /** What stands behind the filter that has broken the body off goes on with the next one. */
  async #continueAfter(index: number) {
    const [passed, others] = [this.#filters.slice(0, index + 1), this.#filters.slice(index + 1)]
    // A server with a single slot takes the next request only when this one has ended.
    this.#source.cancel().catch(() => {})
    for (const filter of passed) filter.stop?.()
    this.#filters = others
    const { source, filters } = partsOf(await passed[index]!.continueWith!())
    this.#source = source
    this.#filters = [...filters, ...others]
    this.#decoder = new TextDecoder()
    this.#isWhole = true
    if (!this.#isOver) return
    for (const filter of filters) filter.stop?.()
    await source.cancel()
  }

  #stop() {
    if (this.#isOver) return
    this.#isOver = true
    for (const filter of this.#filters) filter.stop?.()
  }
}

/** Status and headers, but for the length. */
function headOf({ status, statusText, headers }: Response): ResponseInit {
  const kept = new Headers(headers)
  kept.delete('content-length')
  return { status, statusText, headers: kept }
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
