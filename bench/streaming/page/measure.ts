import { mount } from '#platform/page/index.ts'
import type { StreamingFigures } from '../figures.ts'
import { type Message, Msg, Transcript } from './transcript.tsx'

declare global {
  /** Streams a reply of 100 deltas a second into 2,000 messages. */
  var measureStreaming: (seconds: number) => Promise<StreamingFigures>
}

const DELTA_MS = 10

const prompt = 'How do I keep the list in order when a row is renamed?'
const answer = `Sort it by the key that **doesn't** change:

1. give every row an \`id\`
2. sort by \`id\`, then by name
3. keep the [selection](https://example.com) by \`id\`

\`\`\`ts
rows.toSorted((a, b) => a.id - b.id || a.name.localeCompare(b.name))
\`\`\`

The order then survives a new name.`

const messages: ReadonlyArray<Message> = Array.from({ length: 2000 }, (_, id) =>
  id % 2 === 0 ? { id, role: 'user', text: prompt } : { id, role: 'assistant', text: id === 1999 ? '' : answer },
)

globalThis.measureStreaming = async (seconds) => {
  const before = performance.now()
  const { send, unmount } = mount(Transcript, document.body, { messages })
  await new Promise(requestAnimationFrame)
  const mountMs = performance.now() - before

  const work = new FrameWork()
  const words = `${answer}\n\n`.split(/(?<=\s)/)
  let sent = 0
  const start = performance.now()
  const timer = setInterval(() => {
    // A late timer makes up for what it missed.
    for (const due = (performance.now() - start) / DELTA_MS; sent < due; sent++) {
      work.count(() => send(Msg.Delta({ text: words[sent % words.length] ?? '' })))
    }
  }, DELTA_MS)
  await new Promise((resolve) => setTimeout(resolve, seconds * 1000))
  clearInterval(timer)
  const { frames, works } = work.end()
  await unmount()
  return { mountMs, frameMs: portion(frames, 0.5), workMs: portion(works, 0.5), slowWorkMs: portion(works, 0.95) }
}

/** Measures frames, each from its first callback until it is painted, with what was counted since the one before. */
class FrameWork {
  readonly #frames: Array<number> = []
  readonly #works: Array<number> = []
  readonly #painted = new MessageChannel()
  #start = 0
  #countedMs = 0
  // Asked for within the frame before, so it comes ahead of the page's own callbacks.
  #next = requestAnimationFrame(() => this.#frame())

  constructor() {
    this.#painted.port1.onmessage = () => {
      this.#works.push(performance.now() - this.#start + this.#countedMs)
      this.#countedMs = 0
    }
  }

  count(run: () => void) {
    const before = performance.now()
    run()
    this.#countedMs += performance.now() - before
  }

  #frame() {
    const now = performance.now()
    if (this.#start) this.#frames.push(now - this.#start)
    this.#start = now
    this.#next = requestAnimationFrame(() => this.#frame())
    this.#painted.port2.postMessage(null)
  }

  end() {
    cancelAnimationFrame(this.#next)
    this.#painted.port1.close()
    return { frames: this.#frames, works: this.#works }
  }
}

const portion = (times: ReadonlyArray<number>, part: number) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * part)] ?? Number.NaN
