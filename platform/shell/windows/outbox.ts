import type { Session } from '../browser/pipe.ts'

/** A message for the page half of the bridge; `page/port.ts` names the kinds. */
export type PageMessage = [kind: number, ...rest: unknown[]]

const longestBatch = 512 * 1024
const longestWholeReply = 1024 * 1024
const mostUnanswered = 8

/**
 * The messages on their way to one document. They arrive in order, with one exception: a long reply is cut into pieces
 * that travel between the others, so that it never holds up a stream.
 */
export class Outbox {
  readonly #session: Session
  readonly #contextId: string
  /** As JSON. */
  #messages: string[] = []
  /** Each is a script that hands over its part of a long reply. */
  #pieces: string[] = []
  #unanswered = 0
  #isScheduled = false
  #isClosed = false

  constructor(session: Session, contextId: string) {
    this.#session = session
    this.#contextId = contextId
  }

  post(message: PageMessage): void {
    this.#messages.push(JSON.stringify(message))
    this.#schedule()
  }

  reply(id: number, result: unknown): void {
    const text = JSON.stringify(result)
    if (text === undefined) this.#messages.push(`[1,${id}]`)
    else if (text.length <= longestWholeReply) this.#messages.push(`[1,${id},${text}]`)
    else
      this.#pieces.push(...cut(text).map((piece, n, all) => `vxPiece(${id},${quote(piece)},${n === all.length - 1})`))
    this.#schedule()
  }

  refuse(id: number, message: string): void {
    this.post([2, id, message])
  }

  /** The document has gone, and with it everything it was waiting for. */
  close(): void {
    this.#isClosed = true
    this.#messages = []
    this.#pieces = []
  }

  /** What one turn of the event loop has to say goes out together. */
  #schedule(): void {
    if (this.#isScheduled || this.#isClosed) return
    this.#isScheduled = true
    setImmediate(() => {
      this.#isScheduled = false
      this.#flush()
    })
  }

  #flush(): void {
    while (this.#unanswered < mostUnanswered && (this.#messages.length > 0 || this.#pieces.length > 0)) {
      this.#unanswered++
      this.#session.send('Runtime.evaluate', { expression: this.#nextScript(), uniqueContextId: this.#contextId }).then(
        () => {
          this.#unanswered--
          this.#flush()
        },
        () => this.close(),
      )
    }
  }

  #nextScript(): string {
    let length = 0
    let count = 0
    while (count < this.#messages.length && (count === 0 || length + this.#messages[count]!.length <= longestBatch)) {
      length += this.#messages[count++]!.length
    }
    const batch = this.#messages.splice(0, count)
    const script = count > 0 ? `vxDeliver(${quote(`[${batch.join()}]`)});` : ''
    return length < longestBatch ? script + (this.#pieces.shift() ?? '') : script
  }
}

/** Pieces of JSON text that end neither within an escape sequence nor within a character. */
function cut(text: string): string[] {
  const pieces: string[] = []
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = Math.min(start + longestBatch, text.length)
    while (text[end - 1] === '\\' || /[\udc00-\udfff]/.test(text[end] ?? '')) end++
    pieces.push(text.slice(start, end))
  }
  return pieces
}

/** JSON text as a JavaScript text. A raw template needs no second layer of escapes, which would double the way's cost. */
function quote(json: string): string {
  return `String.raw\`${json.replaceAll('`', '\\u0060').replaceAll('${', '\\u0024{')}\``
}
