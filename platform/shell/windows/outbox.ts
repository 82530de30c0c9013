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
  #waiting: string[] = []
  #pieces: string[] = []
  #unanswered = 0
  #scheduled = false
  #closed = false

  constructor(session: Session, contextId: string) {
    this.#session = session
    this.#contextId = contextId
  }

  post(message: PageMessage): void {
    this.#waiting.push(JSON.stringify(message))
    this.#schedule()
  }

  reply(id: number, result: unknown): void {
    const text = JSON.stringify(result)
    if (text === undefined || text.length <= longestWholeReply) {
      this.#waiting.push(text === undefined ? `[1,${id}]` : `[1,${id},${text}]`)
    } else {
      for (let start = 0; start < text.length; start += longestBatch) {
        const end = start + longestBatch
        this.#pieces.push(JSON.stringify([3, id, text.slice(start, end), end >= text.length]))
      }
    }
    this.#schedule()
  }

  refuse(id: number, message: string): void {
    this.post([2, id, message])
  }

  /** The document has gone, and with it everything it was waiting for. */
  close(): void {
    this.#closed = true
    this.#waiting = []
    this.#pieces = []
  }

  /** What one turn of the event loop has to say goes out together. */
  #schedule(): void {
    if (this.#scheduled || this.#closed) return
    this.#scheduled = true
    setImmediate(() => {
      this.#scheduled = false
      this.#flush()
    })
  }

  #flush(): void {
    while (this.#unanswered < mostUnanswered && (this.#waiting.length > 0 || this.#pieces.length > 0)) {
      const batch = this.#nextBatch()
      this.#unanswered++
      this.#session
        .send('Runtime.evaluate', {
          expression: `vxDeliver(${quote(`[${batch.join()}]`)})`,
          uniqueContextId: this.#contextId,
        })
        .then(
          () => {
            this.#unanswered--
            this.#flush()
          },
          () => this.close(),
        )
    }
  }

  #nextBatch(): string[] {
    let length = 0
    let count = 0
    while (count < this.#waiting.length && (count === 0 || length + this.#waiting[count]!.length <= longestBatch)) {
      length += this.#waiting[count++]!.length
    }
    const batch = this.#waiting.splice(0, count)
    if (length < longestBatch && this.#pieces.length > 0) batch.push(this.#pieces.shift()!)
    return batch
  }
}

/** JSON text as a JavaScript text. A raw template needs no second layer of escapes, which would double the way's cost. */
function quote(json: string): string {
  return `String.raw\`${json.replaceAll('`', '\\u0060').replaceAll('${', '\\u0024{')}\``
}
