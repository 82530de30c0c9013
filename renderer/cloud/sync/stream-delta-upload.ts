import type { StreamDelta } from './app-convex-sync.ts'

const FLUSH_CHARS = 2048
const FLUSH_MS = 750

type Kind = StreamDelta['kind']

interface Batch {
  readonly turnId: string
  readonly texts: Record<Kind, string>
  /** Begins with the time: a page that was loaded again goes on after what it has sent of the turn before. */
  nextDeltaSeq: number
  timer: ReturnType<typeof setTimeout> | undefined
}

/** Gathers the pieces of a reply while it arrives here, and sends them in batches for the account's other devices. */
export class StreamDeltaUpload {
  readonly #send: (delta: StreamDelta) => void
  /** The turn that runs in each conversation. */
  readonly #batches = new Map<string, Batch>()

  constructor(send: (delta: StreamDelta) => void) {
    this.#send = send
  }

  buffer(conversationId: string, turnId: string, kind: Kind, text: string): void {
    if (!conversationId || !turnId || !text) return
    const batch = this.#batchOf(conversationId, turnId)
    batch.texts[kind] += text
    if (batch.texts.thinking_delta.length + batch.texts.text_delta.length >= FLUSH_CHARS) {
      this.#flush(conversationId, batch)
    } else batch.timer ??= setTimeout(() => this.#flush(conversationId, batch), FLUSH_MS)
  }

  /** Forgets what isn't sent yet, without an id of all conversations. */
  drop(conversationId?: string): void {
    for (const id of conversationId ? [conversationId] : [...this.#batches.keys()]) {
      clearTimeout(this.#batches.get(id)?.timer)
      this.#batches.delete(id)
    }
  }

  #batchOf(conversationId: string, turnId: string): Batch {
    const known = this.#batches.get(conversationId)
    if (known?.turnId === turnId) return known
    this.drop(conversationId)
    const batch: Batch = {
      turnId,
      texts: { thinking_delta: '', text_delta: '' },
      nextDeltaSeq: Date.now(),
      timer: undefined,
    }
    this.#batches.set(conversationId, batch)
    return batch
  }

  #flush(conversationId: string, batch: Batch) {
    clearTimeout(batch.timer)
    batch.timer = undefined
    for (const kind of ['thinking_delta', 'text_delta'] as const) {
      const text = batch.texts[kind]
      batch.texts[kind] = ''
      if (text) this.#send({ conversationId, turnId: batch.turnId, kind, text, deltaSeq: batch.nextDeltaSeq++ })
    }
  }
}
