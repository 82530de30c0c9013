import type { Session } from '../browser/pipe.ts'
import type { WindowBounds, WindowState } from '../browser/protocol.ts'
import { Events } from '../emitter.ts'
import type { Ipc } from '../ipc.ts'
import type { WindowReport } from '../page/functions.js'
import type { Rect, ShellWindow, WindowOptions } from '../types.ts'
import { Page } from './page.ts'
import type { Worlds } from './worlds.ts'

type WindowEvents = {
  focus: []
  blur: []
  moved: []
  resized: []
  'full-screen': [on: boolean]
  closed: []
}

/** The browser's side of a window; a restarted browser makes a new one. */
export interface WindowTarget {
  session: Session
  targetId: string
}

const settling = 300

/** A window of the desktop. The browser has no events for it, so its page reports when something may have changed. */
export class Window extends Events<WindowEvents> implements ShellWindow {
  readonly id: number
  readonly title: string
  readonly page: Page
  /** The browser's name for the page that this window shows. */
  targetId = ''
  readonly #minimum: { width: number; height: number }
  #target = Promise.withResolvers<{ session: Session; windowId: number }>()
  #bounds: Rect
  #normalBounds: Rect
  #state: WindowState = 'normal'
  #isFocused = false
  #isDestroyed = false
  #background: string
  #soon: NodeJS.Timeout | undefined

  constructor(id: number, options: WindowOptions, bounds: Rect, { ipc, worlds }: { ipc: Ipc; worlds: Worlds }) {
    super()
    this.id = id
    this.title = options.title
    this.#minimum = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 }
    this.#background = options.backgroundColor ?? ''
    this.#bounds = bounds
    this.#normalBounds = bounds
    const world = worlds.create(this)
    world.on('window', (report) => this.#hear(report as WindowReport))
    this.page = new Page(id, ipc, world, options)
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  isFocused(): boolean {
    return this.#isFocused
  }

  isMinimized(): boolean {
    return this.#state === 'minimized'
  }

  isMaximized(): boolean {
    return this.#state === 'maximized'
  }

  isFullScreen(): boolean {
    return this.#state === 'fullscreen'
  }

  bounds(): Rect {
    return { ...this.#bounds }
  }

  normalBounds(): Rect {
    return { ...this.#normalBounds }
  }

  setBounds({ x, y, width, height }: Partial<Rect>): void {
    this.#change({ left: x, top: y, width, height })
  }

  setContentSize(width: number, height: number): void {
    this.#tell(({ session, windowId }) => session.tell('Browser.setContentsSize', { windowId, width, height }))
  }

  show(): void {
    this.focus()
  }

  focus(): void {
    this.#tell(({ session }) => session.tell('Page.bringToFront'))
  }

  restore(): void {
    this.#change({ windowState: 'normal' })
  }

  minimize(): void {
    this.#change({ windowState: 'minimized' })
  }

  maximize(): void {
    this.#change({ windowState: 'maximized' })
  }

  unmaximize(): void {
    if (this.isMaximized()) this.#change({ windowState: 'normal' })
  }

  setFullScreen(on: boolean): void {
    if (on !== this.isFullScreen()) this.#change({ windowState: on ? 'fullscreen' : 'normal' })
  }

  setBackgroundColor(color: string): void {
    this.#background = color
    this.#tell(({ session }) => this.#paintBackground(session))
  }

  close(): void {
    this.#tell(({ session }) => session.tell('Target.closeTarget', { targetId: this.targetId }))
  }

  /** Joins a new window of the browser and gives it this one's place. */
  async attach({ session, targetId }: WindowTarget): Promise<void> {
    this.targetId = targetId
    this.#paintBackground(session)
    this.page.attach(session, targetId)
    const { windowId, bounds } = await session.send('Browser.getWindowForTarget', {})
    const { x: left, y: top, width, height } = this.#normalBounds
    const isInPlace = bounds.left === left && bounds.top === top && bounds.width === width && bounds.height === height
    if (bounds.windowState === 'normal' && !isInPlace) {
      session.tell('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
    }
    this.#target.resolve({ session, windowId })
    this.#lookSoon()
  }

  /** The browser has ended. Commands wait until the window is there again. */
  detach(): void {
    this.page.detach()
    this.#target = Promise.withResolvers()
    if (this.#state !== 'normal') {
      const windowState = this.#state
      this.#tell((target) =>
        target.session.tell('Browser.setWindowBounds', { windowId: target.windowId, bounds: { windowState } }),
      )
    }
  }

  destroy(): void {
    clearTimeout(this.#soon)
    this.page.destroy()
    this.#isDestroyed = true
    this.#isFocused = false
    this.emit('closed')
  }

  #hear({ focused }: WindowReport): void {
    if (focused !== this.#isFocused) {
      this.#isFocused = focused
      this.emit(focused ? 'focus' : 'blur')
    }
    void this.#look()
    this.#lookSoon()
  }

  /** A size fits only the normal state, and the other states follow one another only by way of it. */
  #change(wish: WindowBounds): void {
    if (wish.windowState === this.#state) return
    const steps: WindowBounds[] = this.#state === 'normal' ? [wish] : [{ windowState: 'normal' }, wish]
    this.#learn({ windowState: 'normal', ...wish })
    this.#tell(({ session, windowId }) => {
      for (const bounds of steps) session.tell('Browser.setWindowBounds', { windowId, bounds })
    })
    this.#lookSoon() // the desktop may have decided otherwise
  }

  #lookSoon(): void {
    clearTimeout(this.#soon)
    this.#soon = setTimeout(() => this.#settle(), settling)
  }

  async #settle(): Promise<void> {
    await this.#look()
    const { width, height } = this.#bounds
    const enough = { width: Math.max(width, this.#minimum.width), height: Math.max(height, this.#minimum.height) }
    if (this.#state === 'normal' && (enough.width > width || enough.height > height)) this.setBounds(enough)
  }

  async #look(): Promise<void> {
    const { session, windowId } = await this.#target.promise
    const answer = await session.send('Browser.getWindowBounds', { windowId }).catch(() => null)
    if (answer && !this.#isDestroyed) this.#learn(answer.bounds)
  }

  #learn({ left, top, width, height, windowState = this.#state }: WindowBounds): void {
    const before = { ...this.#bounds, state: this.#state }
    const now = {
      x: left ?? before.x,
      y: top ?? before.y,
      width: width ?? before.width,
      height: height ?? before.height,
    }
    this.#bounds = now
    this.#state = windowState
    if (windowState === 'normal') this.#normalBounds = now
    if (now.x !== before.x || now.y !== before.y) this.emit('moved')
    if (now.width !== before.width || now.height !== before.height || windowState !== before.state) this.emit('resized')
    const isFull = windowState === 'fullscreen'
    if (isFull !== (before.state === 'fullscreen')) this.emit('full-screen', isFull)
  }

  #paintBackground(session: Session): void {
    const [, r, g, b] = /^#(..)(..)(..)$/.exec(this.#background) ?? []
    if (!r || !g || !b) return
    const color = { r: Number.parseInt(r, 16), g: Number.parseInt(g, 16), b: Number.parseInt(b, 16), a: 1 }
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color })
  }

  #tell(act: (target: { session: Session; windowId: number }) => void): void {
    void this.#target.promise.then(act)
  }
}
