import type { ShellPort } from '../types.ts'

export interface PageHalfOptions {
  args: string[]
  platform: string
}

/** What the main process says: a push, an invoke's result or error, the paths of files. */
type Incoming =
  | [kind: 0, channel: string, payload?: unknown]
  | [kind: 1, id: number, result?: unknown]
  | [kind: 2, id: number, message: string]
  | [kind: 3, paths: Record<string, string>]

/**
 * The half of the bridge that lives among the page's scripts and runs before them. It is sent to the page as text, so it
 * uses nothing from outside itself. Scripts of the page may replace any built-in later; what is needed then is kept now.
 */
export function pageHalf(options: PageHalfOptions): ShellPort | null {
  if (window !== window.top) return null

  const { parse, stringify } = JSON
  const { apply, ownKeys } = Reflect
  const { dispatchEvent } = EventTarget.prototype
  const { create, freeze } = Object
  const dataOf = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data')!.get!
  const [KeptPromise, KeptError, KeptMessage, KeptString] = [Promise, Error, MessageEvent, String]
  const report = reportError

  // Both halves hold this port and call each other with events on it. They are synchronous and carry only text.
  const port = new MessageChannel().port1
  const post = (type: string, data: string) => {
    apply(dispatchEvent, port, [new KeptMessage(type, { __proto__: null, data } as MessageEventInit)])
  }

  interface Call {
    resolve(result: unknown): void
    reject(error: Error): void
  }
  const calls: Record<number, Call> = create(null)
  const listeners: Record<string, Record<number, (payload: unknown) => void>> = create(null)
  let paths: Record<string, string> = create(null)
  let lastId = 0

  const say = (kind: 0 | 1, channel: string, id: number, payload: unknown) => {
    const name = KeptString(channel)
    post('out', stringify(payload === undefined ? [kind, name, id] : [kind, name, id, payload]))
  }
  const finish = (id: number): Call | undefined => {
    const call = calls[id]
    delete calls[id]
    return call
  }
  const hear = (message: Incoming) => {
    if (message[0] === 0) {
      const own = listeners[message[1]]
      if (!own) return
      const ids = ownKeys(own)
      for (let i = 0; i < ids.length; i++) {
        try {
          own[ids[i] as unknown as number]?.(message[2])
        } catch (error) {
          report(error)
        }
      }
    } else if (message[0] === 1) finish(message[1])?.resolve(message[2])
    else if (message[0] === 2) finish(message[1])?.reject(new KeptError(message[2]))
    else paths = message[1]
  }

  port.addEventListener('in', (event) => {
    const messages: Incoming[] = parse(apply(dataOf, event, []))
    for (let i = 0; i < messages.length; i++) hear(messages[i]!)
  })
  window.open = (url = '') => {
    post('open', KeptString(url))
    return null
  }
  window.dispatchEvent(new MessageEvent('vx-shell-port', { ports: [port] }))

  return freeze<ShellPort>({
    isMainFrame: true,
    args: freeze(options.args),
    platform: options.platform,
    send: (channel, payload) => say(0, channel, 0, payload),
    invoke: (channel, payload) =>
      new KeptPromise((resolve, reject) => {
        const id = ++lastId
        say(1, channel, id, payload)
        calls[id] = { resolve, reject }
      }),
    on(channel, listener) {
      const id = ++lastId
      const own: Record<number, typeof listener> = listeners[channel] ?? create(null)
      listeners[channel] = own
      own[id] = listener
      return () => {
        delete own[id]
      }
    },
    pathForFile: (file) => paths[`${file.size} ${file.lastModified} ${file.name}`] ?? '',
  })
}
