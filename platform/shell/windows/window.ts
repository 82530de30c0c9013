import type { Session } from '../browser/pipe.ts'
import type { Browser } from '../browser/process.ts'
import { Events } from '../emitter.ts'
import type { Ipc } from '../ipc.ts'
import type { WindowReport } from '../page/functions.js'
import type { Rect, ShellWindow, WindowOptions } from '../types.ts'
import { evaluate } from './evaluate.ts'
import { Page } from './page.ts'
import { Placement, type PlacementEvents } from './placement.ts'
import type { Worlds } from './worlds.ts'

type WindowEvents = PlacementEvents & { focus: []; blur: []; closed: [] }

/** A page of the browser. A restarted browser has new ones for the same windows. */
export interface Target {
  session: Session
  targetId: string
  /** It waits, so that it can be given its looks before it is first painted. */
  isHeld: boolean
}

interface WindowSurroundings {
  browser: Pick<Browser, 'isOnWayland'>
  ipc: Ipc
  worlds: Worlds
}

/** A window of the desktop. The browser has no events for it, so its page reports when something may have changed. */
export class Window extends Events<WindowEvents> implements ShellWindow {
  readonly id: number
  readonly title: string
  readonly page: Page
  readonly #placement: Placement
  readonly #browser: Pick<Browser, 'isOnWayland'>
  #target: Target | null = null
  #background: string
  #isFocused = false
  #isDestroyed = false
  #isClosing = false

  constructor(id: number, options: WindowOptions, bounds: Rect, { browser, ipc, worlds }: WindowSurroundings) {
    super()
    const { title, minWidth = 0, minHeight = 0, backgroundColor = '' } = options
    this.id = id
    this.title = title
    this.#background = backgroundColor
    this.#browser = browser
    const emit = this.emit.bind(this) as Events<PlacementEvents>['emit']
    // A small display leaves less than what is good to work in.
    const minimum = { width: Math.min(minWidth, bounds.width), height: Math.min(minHeight, bounds.height) }
    this.#placement = new Placement(bounds, minimum, emit)
    const world = worlds.create(this)
    world.on('window', (report) => this.#hear(report as WindowReport))
    this.page = new Page(id, ipc, world, options)
    // The browser forgets that it should close a page when another document takes the place of the old one just then.
    for (const event of ['navigated', 'load-failed'] as const) {
      this.page.on(event, () => {
        if (this.#isClosing) this.close()
      })
    }
  }

  /** The browser's name for the main frame of the page. */
  get targetId(): string | undefined {
    return this.#target?.targetId
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  isFocused(): boolean {
    return this.#isFocused
  }

  isMinimized(): boolean {
    return this.#placement.state === 'minimized'
  }

  isMaximized(): boolean {
    return this.#placement.state === 'maximized'
  }

  isFullScreen(): boolean {
    return this.#placement.state === 'fullscreen'
  }

  bounds(): Rect {
    return { ...this.#placement.bounds }
  }

  normalBounds(): Rect {
    return { ...this.#placement.normalBounds }
  }

  setBounds(bounds: Partial<Rect>): void {
    this.#placement.moveTo(bounds)
  }

  setContentSize(width: number, height: number): void {
    this.#placement.setContentSize(width, height)
  }

  show(): void {
    this.focus()
  }

  focus(): void {
    this.page.bringToFront()
  }

  restore(): void {
    this.#placement.restore()
  }

  minimize(): void {
    this.#placement.enter('minimized')
  }

  maximize(): void {
    this.#placement.enter('maximized')
  }

  unmaximize(): void {
    if (this.isMaximized()) this.#placement.enter('normal')
  }

  setFullScreen(on: boolean): void {
    if (on) this.#placement.enter('fullscreen')
    else if (this.isFullScreen()) this.#placement.restore()
  }

  setBackgroundColor(color: string): void {
    this.#background = color
    if (this.#target) this.#paintBackground(this.#target.session)
  }

  close(): void {
    this.#isClosing = true
    const { session, targetId } = this.#target ?? {}
    if (session && targetId) session.tell('Target.closeTarget', { targetId })
  }

  /** Joins a new, still empty window of the browser. */
  async attach(target: Target): Promise<void> {
    this.#target = target
    this.#paintBackground(target.session)
    if (target.isHeld) await this.#release(target.session)
    if (this.#target !== target) return // closed meanwhile
    this.page.attach(target)
    await this.#placement.attach(target.session, this.#browser.isOnWayland)
    if (this.#isClosing) this.close()
  }

  /** The browser has ended. Wishes wait until the window is there again. */
  detach(): void {
    this.#target = null
    this.#isFocused = false
    this.page.detach()
    this.#placement.detach()
  }

  destroy(): void {
    this.detach()
    this.page.destroy()
    this.#isDestroyed = true
    this.emit('closed')
  }

  #hear({ focused }: WindowReport): void {
    if (focused !== this.#isFocused) {
      this.#isFocused = focused
      this.emit(focused ? 'focus' : 'blur')
    }
    void this.#placement.look()
  }

  /** Resolves when the empty page is there: a page that goes elsewhere before that takes no commands. */
  async #release(session: Session): Promise<void> {
    session.tell('Runtime.runIfWaitingForDebugger')
    const [title, background] = [this.title, this.#background].map((text) => JSON.stringify(text))
    // The browser shows this page's own colour until the next one is painted.
    await evaluate(session, `document.title = ${title}; document.documentElement.style.background = ${background}`)
  }

  #paintBackground(session: Session): void {
    const [, ...parts] = /^#(..)(..)(..)$/.exec(this.#background) ?? []
    const [r, g, b] = parts.map((part) => Number.parseInt(part, 16))
    if (r === undefined || g === undefined || b === undefined) return
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: 1 } })
  }
}
