import { setTimeout as sleep } from 'node:timers/promises'
import { type Pipe, TargetGone } from '../browser/pipe.ts'
import { answerLimit, type Browser } from '../browser/process.ts'
import type { PausedRequest, ProtocolEvents } from '../browser/protocol.ts'
import { Events } from '../emitter.ts'
import type { Ipc } from '../ipc.ts'
import type { Rect, ShellScreens, ShellWindow, ShellWindows, WindowOptions } from '../types.ts'
import { type Target, Window } from './window.ts'
import type { Worlds } from './worlds.ts'

interface WindowsOptions {
  /** What a window is called until its page has a title. */
  name: string
  browser: Browser
  ipc: Ipc
  worlds: Worlds
  screens: ShellScreens
}

export interface FirstWindowPlace {
  bounds?: Rect
  maximized?: boolean
}

const popupLimit = 10_000 // ms; a page may be busy for ever
const openLimit = 2 * answerLimit // the browser may have to start first

/** Opens the windows, and closes whatever else the browser would like to show. */
export class Windows extends Events<{ created: [ShellWindow]; 'all-closed': [] }> implements ShellWindows {
  readonly #options: WindowsOptions
  readonly #windows = new Set<Window>()
  /** By what a new page is recognised: the mark in its address, or the page that opened it. */
  readonly #expected = new Map<string, PromiseWithResolvers<Target>>()
  /** The window that the browser opened with, until somebody wants it. */
  #first: Promise<Target> | null = null
  #opening: Promise<void> = Promise.resolve()
  /** How often all windows have opened again. */
  #reopenings = 0
  #colorScheme = ''
  #count = 0

  constructor(options: WindowsOptions) {
    super()
    this.#options = options
  }

  create(options: WindowOptions): ShellWindow {
    const window = new Window(++this.#count, options, this.#placeFor(options), this.#options)
    window.page.setColorScheme(this.#colorScheme)
    this.#windows.add(window)
    this.emit('created', window)
    this.#open(window)
    return window
  }

  all(): ShellWindow[] {
    return [...this.#windows]
  }

  focused(): ShellWindow | null {
    return this.all().find((window) => window.isFocused()) ?? null
  }

  /** "light" or "dark" for all pages, or "" for what the desktop prefers. */
  setColorScheme(scheme: string): void {
    this.#colorScheme = scheme
    for (const window of this.#windows) window.page.setColorScheme(scheme)
  }

  /** Starts the browser, at once with a first window where a place for it is given. */
  async start(place?: FirstWindowPlace): Promise<void> {
    const { browser } = this.#options
    if (!place || browser.isHeadless) return browser.start()
    const { url, target } = this.#expectPage(this.#options.name)
    this.#first = target
    await browser.start({ url, ...place })
  }

  /** Meets the pages of a browser that has just been started. */
  connect(pipe: Pipe): Promise<unknown> {
    const { browser } = pipe
    browser.on('Target.attachedToTarget', (page) => this.#meet(pipe, page))
    browser.on('Target.detachedFromTarget', ({ targetId }) => {
      const window = this.#find(targetId)
      if (window) this.#remove(window)
    })
    const filter = [{ type: 'page' }]
    return browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    })
  }

  /** Whether a frame may get the document that it asks for. */
  admits(request: PausedRequest): boolean {
    return this.#find(request.frameId)?.page.navigation.admits(request) ?? true
  }

  /** Resolves when a frame's next document may run. */
  async prepared(frameId: string): Promise<void> {
    await this.#find(frameId)?.page.prepared
  }

  /** Notes the HTTP status of a document that a frame is about to get. */
  answered(frameId: string, url: string, status: number): void {
    this.#find(frameId)?.page.navigation.answered(url, status)
  }

  /** Closes all windows. Their pages get a moment for what they have to say last. */
  async sayGoodbye(limit: number): Promise<void> {
    if (this.#windows.size === 0 || !this.#options.browser.isRunning) return this.closeAll()
    const closed = new Promise<void>((resolve) => this.on('all-closed', resolve))
    for (const window of this.#windows) window.close()
    await Promise.race([closed, sleep(limit)])
    this.closeAll()
  }

  /** The browser has ended by itself: its windows close too. */
  closeAll(): void {
    for (const window of this.#windows) this.#remove(window)
  }

  /**
   * The browser has crashed, or `end` closes it: the same windows open again in the next one, each with its address and
   * place.
   */
  async reopen(end?: () => Promise<void>): Promise<void> {
    this.#reopenings++
    this.#first = null
    for (const { reject } of this.#expected.values()) reject(new TargetGone('The browser has ended.'))
    for (const window of this.#windows) window.detach() // else they would count as closed
    this.#opening = this.#opening.then(end)
    for (const window of this.#windows) this.#open(window)
    await this.#opening
  }

  #find(targetId: string): Window | undefined {
    return [...this.#windows].find((window) => window.targetId === targetId)
  }

  #remove(window: Window): void {
    if (!this.#windows.delete(window)) return
    window.destroy()
    if (this.#windows.size === 0) this.emit('all-closed')
  }

  /** One after the other, so that they lie above each other in their order. */
  #open(window: Window): void {
    this.#opening = this.#opening.then(async () => {
      if (window.isDestroyed()) return
      const reopenings = this.#reopenings
      try {
        const first = this.#first
        this.#first = null
        await window.attach(await (first ?? this.#request(window)))
      } catch (error) {
        if (error instanceof TargetGone || reopenings !== this.#reopenings) return // closed at once, or it opens again
        console.error(`A window could not be opened. ${error instanceof Error ? error.message : error}`)
        this.#remove(window)
      }
    })
  }

  async #request(window: Window): Promise<Target> {
    const { browser } = this.#options
    const popup = browser.isHeadless ? null : await this.#openFromPage(window)
    if (popup) return popup
    const { url, target } = this.#expectPage(window.title)
    if (browser.isHeadless) {
      await browser.start()
      // It takes no requests from other processes.
      browser.root.tell('Target.createTarget', { url, newWindow: true })
    } else if (browser.isRunning) {
      browser.openWindow(url)
    } else {
      await browser.start({ url, bounds: window.normalBounds(), maximized: window.isMaximized() })
    }
    return target
  }

  /**
   * A window that a page opens stands in its place at once. One that the browser opens by itself is large and grey at
   * first, with an address for a title, and comes later. Null when no page can do it.
   */
  async #openFromPage(window: Window): Promise<Target | null> {
    const opener = this.#options.worlds.best()
    const openerId = [...this.#windows].find((other) => other === opener?.window)?.targetId
    if (!opener || !openerId) return null
    const { x, y, width, height } = window.normalBounds()
    const place = `left=${x},top=${y},width=${width},height=${height}`
    const target = this.#expect(openerId, popupLimit)
    const asked = opener.run(`void open('about:blank', '', 'popup,noopener,${place}')`, { userGesture: true })
    return Promise.race([target, asked.then(() => target)]).catch(() => null)
  }

  #expectPage(title: string): { url: string; target: Promise<Target> } {
    const mark = `window-${++this.#count}`
    return { url: `${emptyPage(title)}#${mark}`, target: this.#expect(mark, openLimit) }
  }

  #expect(mark: string, patience: number): Promise<Target> {
    const expected = Promise.withResolvers<Target>()
    const limit = setTimeout(() => expected.reject(new Error('The browser did not open it.')), patience)
    const forget = () => {
      clearTimeout(limit)
      this.#expected.delete(mark)
    }
    expected.promise.then(forget, forget)
    this.#expected.set(mark, expected)
    return expected.promise
  }

  #meet(pipe: Pipe, { sessionId, targetInfo, waitingForDebugger }: ProtocolEvents['Target.attachedToTarget'][0]): void {
    const { targetId, type, url, openerId = '', canAccessOpener } = targetInfo
    const session = pipe.session(sessionId)
    const popup = canAccessOpener === false ? this.#expected.get(openerId) : undefined
    const found = popup ?? this.#expected.get(url.slice(url.indexOf('#') + 1))
    if (type === 'page' && !found && !url.startsWith('devtools:')) {
      pipe.browser.tell('Target.closeTarget', { targetId }) // a tab or a popup, opened past the shell
      return
    }
    if (this.#options.browser.isHeadless) {
      // Nobody could answer a page's `confirm`, and the page would wait.
      session.on('Page.javascriptDialogOpening', () => session.tell('Page.handleJavaScriptDialog', { accept: true }))
    }
    const isHeld = waitingForDebugger && popup !== undefined
    if (waitingForDebugger && !isHeld) session.tell('Runtime.runIfWaitingForDebugger')
    found?.resolve({ session, targetId, isHeld })
  }

  /** Centred on the main display where the caller leaves the place open, and never larger than that display. */
  #placeFor({ x, y, ...wanted }: WindowOptions): Rect {
    const screens = this.#options.screens.all()
    const main = screens.find((screen) => screen.primary) ?? screens[0]
    const area = main?.workArea ?? { x: 0, y: 0, ...wanted }
    const width = Math.min(wanted.width, area.width)
    const height = Math.min(wanted.height, area.height)
    return {
      x: x ?? area.x + Math.round((area.width - width) / 2),
      y: y ?? area.y + Math.round((area.height - height) / 2),
      width,
      height,
    }
  }
}

/** Black and empty, with a title. Until the page is there the title bar shows its address, up to the question mark. */
function emptyPage(title: string): string {
  const head = '<meta charset="utf-8"><meta name="color-scheme" content="dark"><style>html { background: #000 }</style>'
  const page = `${head}<title>${title.replaceAll('<', '&lt;')}</title>`
  return `data:text/html,${encodeURIComponent(title)}?${encodeURIComponent(page)}`
}
