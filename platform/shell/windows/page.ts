/*
 * Drives what one window shows, through whichever browser target it is attached to. Commands await
 * a session promise that `attach` resolves and `detach` renews, so those given while no browser
 * runs reach the next target. What documents say arrives through a binding, is sorted by its first
 * letter and goes to the ipc or to the world of the shell's script. Answers and pushes leave
 * through an outbox that lasts from the start of the shell's script in a main document until that
 * document is left.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { type Session, TargetGone } from '../browser/pipe.ts'
import type { Commands } from '../browser/protocol.ts'
import { Events } from '../emitter.ts'
import type { Ipc } from '../ipc.ts'
import { isolatedHalf, pageHalf, type WindowReport } from '../page/functions.js'
import type { ContextMenuRequest, ShellFrame, ShellPage, WindowOptions } from '../types.ts'
import { toAppUrl } from '../urls.ts'
import { findDroppedPaths } from './dropped-files.ts'
import { evaluate } from './evaluate.ts'
import { type Frame, Frames, shellWorld } from './frames.ts'
import { Navigation, type NavigationEvents } from './navigation.ts'
import { Outbox } from './outbox.ts'
import type { Target } from './window.ts'
import type { World } from './worlds.ts'

type PageEvents = NavigationEvents & { 'context-menu': [ContextMenuRequest]; crashed: [] }

type InputCommand = 'Input.dispatchDragEvent' | 'Input.dispatchKeyEvent' | 'Input.dispatchMouseEvent'

const binding = '__vxShell'
/**
 * In milliseconds. A crash within this time of the one before it isn't followed by another load.
 */
const crashLoop = 10_000
/**
 * In milliseconds, after which `capture` gives an empty array instead of waiting on.
 */
const captureLimit = 5000

/** What a window shows. It outlives the browser: after a restart it attaches to a new target with the same address. */
export class Page extends Events<PageEvents> implements ShellPage {
  readonly id: number
  readonly navigation = new Navigation(this.emit.bind(this) as Events<NavigationEvents>['emit'])
  readonly #ipc: Ipc
  readonly #world: World
  readonly #options: Pick<WindowOptions, 'title' | 'bridge'>
  #target: Target | null = null
  /** Commands wait for it. */
  #session = Promise.withResolvers<Session>()
  /** Resolves when the browser knows all that a document of this page needs. Until then none is shown. */
  prepared: Promise<unknown> = Promise.resolve()
  #frames: Frames | null = null
  #outbox: Outbox | null = null
  /** What has come so far of a long message. */
  #begun = ''
  #newWindow: (url: string) => void = () => {}
  #colorScheme = ''
  #isVisible = true
  #isThrottled = true
  #isDestroyed = false
  #lastCrash = Number.NEGATIVE_INFINITY

  constructor(id: number, ipc: Ipc, world: World, options: Pick<WindowOptions, 'title' | 'bridge'>) {
    super()
    this.id = id
    this.#ipc = ipc
    this.#world = world
    this.#options = options
    world.on('window', (report) => {
      this.#isVisible = (report as WindowReport).visible
    })
    world.on('new-window', (url) => this.#newWindow(toAppUrl(url as string)))
    world.on('leaving', (url) => this.navigation.guard(toAppUrl(url as string)))
    world.on('context-menu', (payload) => {
      const request = payload as ContextMenuRequest
      this.emit('context-menu', { ...request, linkUrl: toAppUrl(request.linkUrl) })
    })
    world.on('files', (names) => this.#findPaths(names as string[]))
  }

  get url(): string {
    return this.navigation.url
  }

  get mainFrame(): ShellFrame | null {
    return this.#frames?.main ?? null
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  isLoading(): boolean {
    return this.navigation.isLoading
  }

  load(url: string): void {
    this.navigation.load(url)
  }

  reload(): void {
    this.navigation.reload()
  }

  canGoBack(): boolean {
    return this.navigation.canGo(-1)
  }

  canGoForward(): boolean {
    return this.navigation.canGo(1)
  }

  goBack(): void {
    this.navigation.go(-1)
  }

  goForward(): void {
    this.navigation.go(1)
  }

  setNavigationGuard(guard: (url: string) => boolean): void {
    this.navigation.guard = guard
  }

  setNewWindowHandler(handler: (url: string) => void): void {
    this.#newWindow = handler
  }

  send(channel: string, payload?: unknown): void {
    if (!this.#options.bridge?.channels.push.includes(channel)) return
    // Without a document the message is dropped, not kept. An undefined payload is left out, since
    // JSON would turn it into `null`.
    this.#outbox?.post(payload === undefined ? [0, channel] : [0, channel, payload])
  }

  edit(command: Parameters<ShellPage['edit']>[0]): void {
    this.#tell((session) => session.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }))
  }

  bringToFront(): void {
    this.#tell((session) => session.tell('Page.bringToFront'))
  }

  openInspector(): void {
    this.#tell((session) => session.browser.tell('Target.openDevTools', { targetId: this.#target!.targetId }))
  }

  setBackgroundThrottling(on: boolean): void {
    this.#isThrottled = on
    if (this.#target) this.#applySettings(this.#target.session)
  }

  /** "light" or "dark", or "" for what the desktop prefers. */
  setColorScheme(scheme: string): void {
    this.#colorScheme = scheme
    if (this.#target) this.#applySettings(this.#target.session)
  }

  async run<T>(script: string, options?: { userGesture?: boolean }): Promise<T> {
    // The session comes first, because `attach` may load the address again and so renew `parsed`.
    // Read earlier, that could be the promise of a document from before a crash, long since
    // resolved.
    const session = await this.#session.promise
    await this.navigation.parsed
    return evaluate(session, script, options)
  }

  /** A key or the mouse, as if the user had moved it. */
  async input<M extends InputCommand>(method: M, event: Parameters<Commands[M]>[0]): Promise<void> {
    const session = await this.#session.promise
    await session.send(method, ...([event] as Parameters<Commands[M]>))
  }

  async capture(): Promise<Uint8Array> {
    const session = await this.#session.promise
    await this.navigation.parsed
    if (!this.#isVisible || !this.#world.document) return new Uint8Array()
    // A window that is minimised just now has no picture before it is restored.
    const picture = session.send('Page.captureScreenshot', { format: 'png' })
    const { data } = await Promise.race([picture, sleep(captureLimit, { data: '' })])
    return Buffer.from(data, 'base64')
  }

  /** Joins a new, still empty page of the browser. */
  attach(target: Target): void {
    const { session, targetId } = target
    const frames = new Frames(session, targetId)
    this.#frames = frames
    this.#target = target
    frames.on('committed', () => this.#leaveDocument())
    // Follows `committed`, for a context counts only once its frame is known. So the outbox closed
    // there is the old document's and this one the new document's.
    frames.on('ready', (contextId) => {
      this.#outbox = new Outbox(session, contextId)
      this.#world.enter(session, contextId)
    })
    session.on('Runtime.bindingCalled', ({ payload, executionContextId }) =>
      this.#hear(frames.speaker(executionContextId), payload),
    )
    session.on('Page.windowOpen', ({ url }) => this.#newWindow(toAppUrl(url)))
    session.on('Inspector.targetCrashed', () => this.#crash())

    const { title, bridge } = this.#options
    const port = { args: bridge?.args ?? [], platform: process.platform }
    // Both halves travel as source text and can't reach variables here, so their settings go along
    // as JSON.
    const shellScript = `(${isolatedHalf})(${JSON.stringify({ title })})`
    // The bridge's script runs only if the page half returns a port. The line break after it keeps
    // a line comment at its end from swallowing the closing brackets.
    const pageScript = `(shellPort => {\nif (!shellPort) return\n${bridge?.script ?? ''}\n})((${pageHalf})(${JSON.stringify(port)}))`
    // These are sent at once, ahead of any load that `navigation.attach` requests below. Failures
    // are swallowed, so whoever waits for `prepared` goes on either way.
    this.prepared = Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: binding, executionContextName: shellWorld }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: shellScript, worldName: shellWorld }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript }),
    ]).catch(() => {}) // it has gone again
    this.#applySettings(session)
    this.navigation.attach(session, frames, targetId)
    this.#session.resolve(session)
  }

  /** The browser has ended. Commands wait for the next one. */
  detach(): void {
    this.#leaveDocument()
    this.#frames = null
    // Only a promise that `attach` has resolved is replaced. A page that never had a target keeps
    // its pending one, because commands may already wait for it and nothing would settle it after
    // a swap.
    if (this.#target) this.#session = Promise.withResolvers()
    this.#target = null
  }

  destroy(): void {
    // A resolved promise can't be rejected any more, so `detach` has to put a pending one in its
    // place first.
    this.detach()
    this.#isDestroyed = true
    this.navigation.stop()
    // Without a handler the rejection would count as unhandled when no command is waiting.
    this.#session.promise.catch(() => {})
    this.#session.reject(new TargetGone('The window has been closed.'))
  }

  #applySettings(session: Session): void {
    const features = [{ name: 'prefers-color-scheme', value: this.#colorScheme }]
    session.tell('Emulation.setEmulatedMedia', { features })
    session.tell('Emulation.setFocusEmulationEnabled', { enabled: !this.#isThrottled })
  }

  /** The first letter: `s` for the shell's own code, `p` for the page half of the bridge, `b` for the begin of what that says. */
  #hear(frame: Frame | null, message: string): void {
    const text = message.slice(1)
    if (message.startsWith('b')) {
      // One buffer serves the whole page: `b["a",` followed by `p1]` is read as `["a",1]`.
      this.#begun += text
    } else if (message.startsWith('p')) {
      const said = readList(this.#begun + text)
      this.#begun = ''
      const channels = this.#options.bridge?.channels
      if (channels && this.#outbox) void this.#ipc.receive({ sender: this, frame }, said, channels, this.#outbox)
    } else {
      const [name, payload] = readList(text)
      // A message that isn't a list arrives as an empty one, so `name` is undefined and nothing
      // happens.
      if (frame?.isMain && typeof name === 'string') this.#world.hear(name, payload)
    }
  }

  async #findPaths(names: string[]): Promise<void> {
    // Held across the wait, so that the paths can't reach a later document: once its own is left,
    // this outbox is closed and sends nothing more.
    const outbox = this.#outbox
    const { document } = this.#world
    if (document) outbox?.post([3, await findDroppedPaths(document, names)])
  }

  #leaveDocument(): void {
    this.#outbox?.close()
    this.#outbox = null
    // The rest of a half-sent message won't come, and its beginning would spoil the next
    // document's first one.
    this.#begun = ''
    this.#world.leave()
  }

  #crash(): void {
    this.#leaveDocument()
    this.emit('crashed')
    // Measured from the previous crash, so it has to be read before that time is overwritten. With
    // crashes at 0, 4 and 15 seconds the first loads again, the second stops, and the third, 11
    // seconds after the second, loads again.
    const isFirst = Date.now() - this.#lastCrash > crashLoop
    this.#lastCrash = Date.now()
    if (isFirst) this.navigation.loadAgain()
    else this.navigation.stop()
  }

  #tell(act: (session: Session) => void): void {
    this.#session.promise.then(act, () => {}) // the window has been closed
  }
}

/** What a page says is a list. A page that has been taken over may say anything. */
function readList(text: string): unknown[] {
  try {
    const value: unknown = JSON.parse(text)
    return Array.isArray(value) ? value : []
  } catch {
    return []
  }
}
