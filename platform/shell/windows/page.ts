import type { Session } from '../browser/pipe.ts'
import type { Commands, PausedRequest } from '../browser/protocol.ts'
import { Events } from '../emitter.ts'
import type { Ipc } from '../ipc.ts'
import { isolatedHalf, pageHalf } from '../page/functions.js'
import type { ContextMenuRequest, ShellFrame, ShellPage, WindowOptions } from '../types.ts'
import { toAppUrl } from '../urls.ts'
import { findDroppedPaths } from './dropped-files.ts'
import { evaluate } from './evaluate.ts'
import { type Frame, Frames, shellWorld } from './frames.ts'
import { Navigation, type NavigationEvents } from './navigation.ts'
import { Outbox } from './outbox.ts'
import type { World } from './worlds.ts'

type PageEvents = NavigationEvents & { 'context-menu': [ContextMenuRequest]; crashed: [] }

const binding = '__vxShell'
const crashLoop = 10_000

/** What a window shows. It outlives the browser: after a restart it attaches to a new target with the same address. */
export class Page extends Events<PageEvents> implements ShellPage {
  readonly id: number
  readonly navigation = new Navigation(this.emit.bind(this) as Events<NavigationEvents>['emit'])
  readonly #ipc: Ipc
  readonly #world: World
  readonly #options: Pick<WindowOptions, 'title' | 'bridge'>
  #session = Promise.withResolvers<Session>()
  #targetId = ''
  #prepared: Promise<unknown> = Promise.resolve()
  #frames: Frames | null = null
  #outbox: Outbox | null = null
  #newWindow: (url: string) => void = () => {}
  #colorScheme = ''
  #isThrottled = true
  #isDestroyed = false
  #lastCrash = Number.NEGATIVE_INFINITY

  constructor(id: number, ipc: Ipc, world: World, options: Pick<WindowOptions, 'title' | 'bridge'>) {
    super()
    this.id = id
    this.#ipc = ipc
    this.#world = world
    this.#options = options
    world.on('new-window', (url) => this.#newWindow(toAppUrl(url as string)))
    world.on('leaving', (url) => this.navigation.guard(toAppUrl(url as string)))
    world.on('context-menu', (request) => this.emit('context-menu', request as ContextMenuRequest))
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
    this.#outbox?.post(payload === undefined ? [0, channel] : [0, channel, payload])
  }

  edit(command: Parameters<ShellPage['edit']>[0]): void {
    this.#tell((session) => session.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }))
  }

  openInspector(): void {
    this.#tell((session) => session.tell('Target.openDevTools', { targetId: this.#targetId }))
  }

  setBackgroundThrottling(on: boolean): void {
    this.#isThrottled = on
    this.#tell((session) => session.tell('Emulation.setFocusEmulationEnabled', { enabled: !on }))
  }

  setColorScheme(scheme: string): void {
    this.#colorScheme = scheme
    this.#tell((session) => this.#applyColorScheme(session))
  }

  async run<T>(script: string, options?: { userGesture?: boolean }): Promise<T> {
    const session = await this.#session.promise
    await this.navigation.parsed
    return evaluate(session, script, options)
  }

  /** A key or the mouse, as if the user had moved it. */
  async input<M extends 'Input.dispatchKeyEvent' | 'Input.dispatchMouseEvent'>(
    method: M,
    event: Parameters<Commands[M]>[0],
  ): Promise<void> {
    const session = await this.#session.promise
    await session.send(method, ...([event] as Parameters<Commands[M]>))
  }

  async capture(): Promise<Uint8Array> {
    const session = await this.#session.promise
    const { data } = await session.send('Page.captureScreenshot', { format: 'png' })
    return Buffer.from(data, 'base64')
  }

  /** Joins a new, still empty page of the browser. Its documents are held until it knows everything sent here. */
  attach(session: Session, targetId: string): void {
    const frames = new Frames(session, targetId)
    this.#frames = frames
    this.#targetId = targetId
    frames.on('committed', () => this.#leaveDocument())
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
    const shellScript = `(${isolatedHalf})(${JSON.stringify({ title })})`
    const pageScript = `(shellPort => {\nif (!shellPort) return\n${bridge?.script ?? ''}\n})((${pageHalf})(${JSON.stringify(port)}))`
    this.#prepared = Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: binding, executionContextName: shellWorld }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: shellScript, worldName: shellWorld }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript }),
      session.send('Emulation.setFocusEmulationEnabled', { enabled: !this.#isThrottled }),
    ]).catch(() => {}) // it has gone again
    this.#applyColorScheme(session)
    this.navigation.attach(session, frames, targetId)
    this.#session.resolve(session)
  }

  /** The browser has ended. Commands wait for the next one. */
  detach(): void {
    this.#leaveDocument()
    this.#frames = null
    this.#session = Promise.withResolvers()
  }

  destroy(): void {
    this.detach()
    this.#isDestroyed = true
  }

  /** Whether the page may get the document that it asks for. */
  async admits(request: PausedRequest): Promise<boolean> {
    await this.#prepared
    return this.navigation.admits(request)
  }

  #applyColorScheme(session: Session): void {
    const features = [{ name: 'prefers-color-scheme', value: this.#colorScheme }]
    session.tell('Emulation.setEmulatedMedia', { features })
  }

  /** The first letter tells the page half of the bridge from the shell's own code. */
  #hear(frame: Frame | null, message: string): void {
    const text = message.slice(1)
    const channels = this.#options.bridge?.channels
    if (!message.startsWith('p')) {
      if (frame?.isMain) this.#world.hear(...(JSON.parse(text) as [name: string, payload: unknown]))
    } else if (channels && this.#outbox) {
      void this.#ipc.receive({ sender: this, frame }, text, channels, this.#outbox)
    }
  }

  async #findPaths(names: string[]): Promise<void> {
    const outbox = this.#outbox
    const { document } = this.#world
    if (document) outbox?.post([4, await findDroppedPaths(document, names)])
  }

  #leaveDocument(): void {
    this.#outbox?.close()
    this.#outbox = null
    this.#world.leave()
  }

  #crash(): void {
    this.#leaveDocument()
    this.emit('crashed')
    const isFirst = Date.now() - this.#lastCrash > crashLoop
    this.#lastCrash = Date.now()
    if (isFirst) this.reload()
  }

  #tell(act: (session: Session) => void): void {
    void this.#session.promise.then(act)
  }
}
