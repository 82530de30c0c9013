import { setTimeout as sleep } from 'node:timers/promises'
import { type Session, TargetGone } from '../browser/pipe.ts'
import type { PausedRequest } from '../browser/protocol.ts'
import type { Events } from '../emitter.ts'
import { toAppUrl, toBrowserUrl } from '../urls.ts'
import type { Frames, MainDocument } from './frames.ts'

export type NavigationEvents = {
  'load-finished': []
  'load-failed': [url: string]
  navigated: [url: string, httpStatus: number]
  'navigated-in-page': [url: string]
}

const historyAttempts = 100

/** Where a page is, how it got there and where it may go. */
export class Navigation {
  guard: (url: string) => boolean = () => true
  url = ''
  isLoading = false
  readonly #emit: Events<NavigationEvents>['emit']
  #session: Session | null = null
  /** What the window is meant to show, also while it shows something about a failure. */
  #address = ''
  #history: { ids: number[]; index: number } = { ids: [], index: 0 }
  /** The load that the shell began last, until its document is there. `requestId` is set once it has been asked for. */
  #ownLoad: { url: string; requestId?: string } | null = null
  /** Whether the page itself wants to go on. Reloading and the history are the user's or the shell's. */
  #isPagesWish = true
  #answer = { url: '', status: 200 }
  #parsed = Promise.withResolvers<void>()
  #committed: Promise<void> = Promise.resolve()
  /** False while the window still shows its first, empty page, or the browser's words about a failure. */
  #hasDocument = false

  constructor(emit: Events<NavigationEvents>['emit']) {
    this.#emit = emit
  }

  /** Resolves when the current document, or the one that is being loaded, has been read to its end. */
  get parsed(): Promise<void> {
    return this.#parsed.promise
  }

  attach(session: Session, frames: Frames, targetId: string): void {
    this.#session = session
    this.#history = { ids: [], index: 0 }
    frames.on('committed', (document) => {
      this.#committed = this.#commit(document)
    })
    frames.on('moved', async ({ url }) => {
      this.url = url
      this.#address = url
      await this.#readHistory()
      this.#emit('navigated-in-page', url)
    })
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId === targetId) this.#isPagesWish = navigationType === 'differentDocument'
    })
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === targetId) this.isLoading = true
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === targetId && !this.#ownLoad) this.isLoading = false
    })
    session.on('Page.domContentEventFired', () => {
      if (!this.#ownLoad) this.#parsed.resolve()
    })
    session.on('Page.loadEventFired', async () => {
      await this.#committed
      if (this.#hasDocument) this.#emit('load-finished')
    })
    this.loadAgain()
  }

  /** After a crash of the page or the browser. */
  loadAgain(): void {
    if (this.#address) this.load(this.#address)
  }

  load(url: string): void {
    const load = { url }
    this.#address = url
    this.#ownLoad = load
    this.isLoading = true
    this.#expectDocument()
    this.#session?.send('Page.navigate', { url: toBrowserUrl(url) }).then(
      ({ loaderId, errorText, isDownload }) => {
        // Nothing takes the place of the old document; without a loader only the fragment has changed.
        if (!loaderId || errorText === 'net::ERR_ABORTED' || isDownload) this.#giveUp(load)
      },
      (error) => {
        this.#giveUp(load)
        if (!(error instanceof TargetGone)) this.#emit('load-failed', url) // no valid address
      },
    )
  }

  /** No document will come. Scripts that wait for one run in whatever is there. */
  stop(): void {
    this.#ownLoad = null
    this.isLoading = false
    this.#parsed.resolve()
  }

  reload(): void {
    this.#session?.tell('Page.reload')
  }

  canGo(offset: -1 | 1): boolean {
    return this.#history.ids[this.#history.index + offset] !== undefined
  }

  go(offset: -1 | 1): void {
    const entryId = this.#history.ids[this.#history.index + offset]
    if (entryId !== undefined) this.#session?.tell('Page.navigateToHistoryEntry', { entryId })
  }

  /** Decides about the request for a new main document. */
  admits({ requestId, redirectedRequestId, request }: PausedRequest): boolean {
    const own = this.#ownLoad
    if (own && !own.requestId && withoutFragment(URL.parse(toBrowserUrl(own.url))?.href ?? '') === request.url) {
      own.requestId = requestId
      return true
    }
    if (own?.requestId && own.requestId === redirectedRequestId) {
      own.requestId = requestId
      return true
    }
    return !this.#isPagesWish || this.guard(toAppUrl(request.url))
  }

  /** Notes the HTTP status of a main document that is about to appear. */
  answered(url: string, status: number): void {
    this.#answer = { url: toAppUrl(url), status }
  }

  async #commit({ frame, unreachableUrl }: MainDocument): Promise<void> {
    const own = this.#ownLoad
    if (own?.requestId || own?.url === frame.url) this.#ownLoad = null
    else if (!own) this.#expectDocument()
    this.url = frame.url
    this.#address = unreachableUrl === undefined ? frame.url : toAppUrl(unreachableUrl)
    this.#hasDocument = unreachableUrl === undefined
    await this.#readHistory()
    if (!this.#hasDocument) {
      this.isLoading = false
      this.#emit('load-failed', this.#address)
      return
    }
    const { url, status } = this.#answer
    this.#emit('navigated', frame.url, url === withoutFragment(frame.url) ? status : 200)
  }

  async #readHistory(): Promise<void> {
    const session = this.#session
    // The page tells of a new document a moment before the browser itself is done with it.
    for (let attempt = 0; attempt < historyAttempts && session === this.#session; attempt++) {
      const history = await session?.send('Page.getNavigationHistory').catch(() => null)
      if (history && history.currentIndex > 0 && /^(about|data):/.test(history.entries[0]!.url)) {
        // Nobody goes back to the empty page that the window opened with.
        await session?.send('Page.resetNavigationHistory').catch(() => {})
      } else if (history) {
        this.#history = { ids: history.entries.map((entry) => entry.id), index: history.currentIndex }
        return
      }
      await sleep(5)
    }
  }

  /** Whoever waits for the old document from now on waits for the next one. */
  #expectDocument(): void {
    const before = this.#parsed
    this.#parsed = Promise.withResolvers()
    before.resolve(this.#parsed.promise)
  }

  #giveUp(load: { url: string }): void {
    if (this.#ownLoad === load) this.stop()
  }
}

function withoutFragment(url: string): string {
  return url.replace(/#.*/s, '')
}
