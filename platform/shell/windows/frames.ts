import type { Session } from '../browser/pipe.ts'
import type { ExecutionContext } from '../browser/protocol.ts'
import { Events } from '../emitter.ts'
import type { ShellFrame } from '../types.ts'
import { toAppUrl } from '../urls.ts'

/** One document in a frame. The next document of the same frame is another one. */
export class Frame implements ShellFrame {
  url: string
  readonly isMain: boolean

  constructor(url: string, isMain: boolean) {
    this.url = toAppUrl(url)
    this.isMain = isMain
  }
}

export interface MainDocument {
  frame: Frame
  /** Set when the document is the browser's own page about an address that it couldn't load. */
  unreachableUrl?: string
}

/** The script world of the shell's own code in pages. */
export const shellWorld = 'vx-shell'

/** Keeps track of the documents of a page and of the script contexts that speak for them. */
export class Frames extends Events<{
  committed: [MainDocument]
  moved: [Frame]
  /** The shell's own code has started in the main document. */
  ready: [contextId: string, frame: Frame]
}> {
  readonly #frames = new Map<string, Frame>()
  readonly #speakers = new Map<number, Frame>()
  readonly #mainId: string

  constructor(session: Session, mainId: string) {
    super()
    this.#mainId = mainId
    session.on('Page.frameNavigated', ({ frame: { id, url, urlFragment = '', unreachableUrl } }) => {
      if (id === mainId && url.startsWith('data:')) return // the empty page that a window opens with
      const frame = new Frame(url + urlFragment, id === mainId)
      this.#frames.set(id, frame)
      if (frame.isMain) this.emit('committed', { frame, unreachableUrl })
    })
    session.on('Page.frameDetached', ({ frameId }) => this.#frames.delete(frameId))
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = this.#frames.get(frameId)
      if (!frame) return
      frame.url = toAppUrl(url)
      if (frame.isMain) this.emit('moved', frame)
    })
    session.on('Runtime.executionContextCreated', ({ context }) => this.#contextCreated(context))
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
      this.#speakers.delete(executionContextId),
    )
    session.on('Runtime.executionContextsCleared', () => this.#speakers.clear())
  }

  get main(): Frame | null {
    return this.#frames.get(this.#mainId) ?? null
  }

  /** Who speaks in a script context; null when its document has been left. */
  speaker(contextId: number): Frame | null {
    return this.#speakers.get(contextId) ?? null
  }

  #contextCreated({ id, uniqueId, name, auxData }: ExecutionContext): void {
    const frame = this.#frames.get(auxData.frameId)
    if (name !== shellWorld || !frame) return
    this.#speakers.set(id, frame)
    if (frame.isMain) this.emit('ready', uniqueId, frame)
  }
}
