/*
 * Routes what a page says along two paths: one-way messages go to the channel's listeners, and
 * requests go to its single handler, whose result or error returns under the request's id.
 * `receive` drives both and checks the channel against the caller's table first, so a registered
 * handler stays out of reach of a page whose table omits it.
 */
import { Events } from './emitter.ts'
import type { ChannelTable, IpcEvent, Off, ShellIpc } from './types.ts'

type Handler = (event: IpcEvent, payload: unknown) => unknown

/** Where the answers to a document's requests go. */
interface Answers {
  reply(id: number, result: unknown): void
  refuse(id: number, message: string): void
}

/** Hands the messages of pages to those who listen. */
export class Ipc implements ShellIpc {
  readonly #heard = new Events<Record<string, [event: IpcEvent, payload: unknown]>>()
  readonly #handlers = new Map<string, Handler>()

  on(channel: string, listener: (event: IpcEvent, payload: unknown) => void): Off {
    return this.#heard.on(channel, listener)
  }

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) throw new Error(`The channel ${channel} already has a handler.`)
    this.#handlers.set(channel, handler)
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel)
  }

  /** Takes what the page half said: `[0, channel, 0, payload]` wants no answer, `[1, channel, id, payload]` does. */
  async receive(event: IpcEvent, said: unknown[], channels: ChannelTable, answers: Answers): Promise<void> {
    const [kind, channel, id, payload] = said
    // Dropped without a refusal, since a refusal needs a usable id.
    if (typeof channel !== 'string' || typeof id !== 'number') return
    if (kind === 0) {
      if (channels.send.includes(channel)) this.#heard.emit(channel, event, payload)
      return
    }
    const handler = channels.invoke.includes(channel) ? this.#handlers.get(channel) : undefined
    if (!handler) return answers.refuse(id, `Nobody answers on the channel ${channel}.`)
    try {
      // Awaited inside the `try`, so a rejected promise is refused just like a handler that throws
      // at once.
      answers.reply(id, await handler(event, payload))
    } catch (error) {
      answers.refuse(id, error instanceof Error ? error.message : String(error))
    }
  }
}
