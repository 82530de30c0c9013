/** Removes a listener. */
export type Off = () => void

export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

export interface Emitter<E extends Record<string, unknown[]>> {
  on<K extends keyof E>(event: K, listener: (...args: E[K]) => void): Off
}

export interface Shell {
  readonly app: ShellApp
  readonly windows: ShellWindows
  readonly schemes: ShellSchemes
  readonly ipc: ShellIpc
  readonly menus: ShellMenus
  readonly dialogs: ShellDialogs
  readonly shortcuts: ShellShortcuts
  readonly notifications: ShellNotifications
  readonly clipboard: ShellClipboard
  readonly files: ShellFiles
  readonly strings: StringCipher
  readonly theme: ShellTheme
  readonly power: ShellPower
  readonly screens: ShellScreens
  readonly media: ShellMedia
  readonly updater: ShellUpdater
  /** What this OS and browser can do; fixed once `app.start` has resolved. */
  readonly capabilities: ShellCapabilities
}

export interface ShellCapabilities {
  /** Windows always have the OS's own title bar. */
  titleBarStyle: false
  /** "while-focused": shortcuts fire only while a window of the app has the focus. */
  globalShortcuts: 'none' | 'while-focused'
  /** False under Wayland, where the compositor places windows. */
  windowPosition: boolean
  badge: boolean
  attention: boolean
  notifications: boolean
  suspendEvent: boolean
}

// The application

export interface ShellApp
  extends Emitter<{
    'second-instance': [argv: string[], cwd: string]
    /** A link that macOS hands to the running app. */
    'open-url': [url: string]
    activate: []
    'all-windows-closed': []
    'before-quit': [event: { preventDefault(): void }]
    'will-quit': []
  }> {
  name: string
  readonly version: string
  /** "en-US" when the OS gives none. */
  readonly locale: string
  /** True when `build-info.json` lies in `resourcesPath`. */
  readonly isPackaged: boolean
  readonly resourcesPath: string
  readonly appPath: string
  /** May be set until the lock is taken. */
  userDataPath: string
  readonly versions: { shell: string; runtime: string; engine: string }
  /** The program's own switches, and those that its browser gets. `append` counts until `start`. */
  readonly commandLine: { has(name: string): boolean; append(name: string, value?: string): void }
  /**
   * False when another process is the program already, and has taken this one's arguments. One that is about to end is
   * waited for. Fails with a message for people when there is no way to start.
   */
  requestSingleInstance(): Promise<boolean>
  /**
   * Finds and starts the browser. With `firstWindow` a window opens at once, in that place, and becomes the first one that
   * is created: a third of a second sooner than one that is asked for later.
   */
  start(firstWindow?: { bounds?: Rect; maximized?: boolean }): Promise<void>
  registerLinks(scheme: string, launch?: { program: string; args: string[] }): void
  /** 0 removes it. */
  setBadge(count: number): void
  /** A bouncing icon or a flashing frame. */
  requestAttention(): void
  /** A macOS user default as text; "" elsewhere. */
  userDefault(name: string): string
  /** Tells the user of a problem that leaves no window to show it in, where the desktop has a tool for it. */
  complain(problem: string): void
  /** Asks `before-quit`, closes the windows and ends the process. Whoever holds it back calls it again later. */
  quit(): void
  /** Ends the process without asking. */
  exit(code: number): void
}

// Windows and pages

export interface ShellWindows extends Emitter<{ created: [ShellWindow] }> {
  /** Commands to the new window may follow at once: they wait until it is there. */
  create(options: WindowOptions): ShellWindow
  /** The open windows. */
  all(): ShellWindow[]
  focused(): ShellWindow | null
}

export interface WindowOptions {
  title: string
  width: number
  height: number
  /** Without a place the window is centred. */
  x?: number
  y?: number
  minWidth?: number
  minHeight?: number
  /** As `#rrggbb`. Pages that paint no background show it. */
  backgroundColor?: string
  /** False only in headless runs, where windows still paint. */
  show?: boolean
  /** The script that runs in the page before its own, and the channels that it may use. */
  bridge?: { script: string; args: string[]; channels: ChannelTable }
}

export interface ShellWindow
  extends Emitter<{
    focus: []
    blur: []
    moved: []
    resized: []
    'full-screen': [on: boolean]
    closed: []
  }> {
  readonly id: number
  readonly page: ShellPage
  isDestroyed(): boolean
  isFocused(): boolean
  isMinimized(): boolean
  isMaximized(): boolean
  isFullScreen(): boolean
  bounds(): Rect
  /** The place to which a maximised, minimised or full-screen window returns. */
  normalBounds(): Rect
  setBounds(bounds: Partial<Rect>): void
  setContentSize(width: number, height: number): void
  show(): void
  focus(): void
  restore(): void
  minimize(): void
  maximize(): void
  unmaximize(): void
  setFullScreen(on: boolean): void
  setBackgroundColor(color: string): void
  close(): void
}

/** One document in a page. The next document in the same place is another frame. */
export interface ShellFrame {
  readonly url: string
  readonly isMain: boolean
}

export interface ShellPage
  extends Emitter<{
    'load-finished': []
    /** Of the main frame. Cancelled loads are not reported. */
    'load-failed': [url: string]
    navigated: [url: string, httpStatus: number]
    'navigated-in-page': [url: string]
    'context-menu': [ContextMenuRequest]
    crashed: []
  }> {
  readonly id: number
  readonly url: string
  readonly mainFrame: ShellFrame | null
  isDestroyed(): boolean
  isLoading(): boolean
  load(url: string): void
  reload(): void
  canGoBack(): boolean
  canGoForward(): boolean
  goBack(): void
  goForward(): void
  /** Nothing is sent to a destroyed page, nor on a channel that its table doesn't have. */
  send(channel: string, payload?: unknown): void
  /** Asked before the page goes elsewhere by itself; false cancels it and leaves the page as it is. */
  setNavigationGuard(guard: (url: string) => boolean): void
  /** Told of every attempt to open a new window; the attempt itself is always refused. */
  setNewWindowHandler(handler: (url: string) => void): void
  edit(command: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll'): void
  openInspector(): void
  /** Runs a script once the document has been read; awaits promises and gives the result as plain JSON data. */
  run<T>(script: string, options?: { userGesture?: boolean }): Promise<T>
  /** A PNG of the visible page; empty when there is nothing to show. */
  capture(): Promise<Uint8Array>
  setBackgroundThrottling(on: boolean): void
}

export interface ContextMenuRequest {
  x: number
  y: number
  editable: boolean
  selectionText: string
  linkUrl: string
  canUndo: boolean
  canRedo: boolean
  canCut: boolean
  canCopy: boolean
  canPaste: boolean
}

// Schemes

export interface ShellSchemes {
  /** Before `start`. Pages of a scheme with `fetch` may use the microphone, notifications and servers on this computer. */
  declare(schemes: { scheme: string; host: string; fetch?: boolean }[]): void
  isHandled(scheme: string): boolean
  handle(scheme: string, handler: (request: Request) => Response | Promise<Response>): void
  /** A file as a response: content type, length, and 206 with Content-Range for a Range header. Fails for folders. */
  fetchFile(path: string, range?: string | null): Promise<Response>
  /** Changes the response headers of documents and resources whose app URL begins with one of the prefixes. */
  onHeaders(prefixes: string[], change: (url: string, headers: Headers) => void): void
}

// Messages

/** The channels on which a page may send, ask and be told. */
export interface ChannelTable {
  send: string[]
  invoke: string[]
  push: string[]
}

export interface IpcEvent {
  readonly sender: ShellPage
  /** The document that speaks; null when it has been left meanwhile. */
  readonly frame: ShellFrame | null
}

export interface ShellIpc {
  on(channel: string, listener: (event: IpcEvent, payload: unknown) => void): Off
  /** One handler per channel; a second one without `removeHandler` fails. A rejection reaches the page with its message. */
  handle(channel: string, handler: (event: IpcEvent, payload: unknown) => unknown): void
  removeHandler(channel: string): void
}

/** What the bridge script sees in the page as the constant `shellPort`. Payloads travel as JSON. */
export interface ShellPort {
  readonly isMainFrame: boolean
  readonly args: readonly string[]
  readonly platform: string
  send(channel: string, payload?: unknown): void
  invoke(channel: string, payload?: unknown): Promise<unknown>
  on(channel: string, listener: (payload: unknown) => void): Off
  /** The path of a dropped, pasted or chosen file, a moment after it arrived; "" when it has none. */
  pathForFile(file: File): string
}

// The desktop

export type MenuRole =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit'
  | 'close'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'delete'
  | 'selectAll'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'reload'
  | 'toggleDevTools'
  | 'toggleFullScreen'
  | 'minimize'
  | 'zoom'
  | 'front'

export type MenuItem =
  | { type: 'separator' }
  | { role: MenuRole }
  | { label: string; accelerator?: string; enabled?: boolean; click?: () => void; submenu?: MenuItem[] }

export interface ShellMenus {
  /** The accelerators of its items work in every window. */
  setApplicationMenu(menu: MenuItem[]): void
  popup(window: ShellWindow, items: MenuItem[], at: { x: number; y: number }): void
}

export interface FileFilter {
  name: string
  extensions: string[]
}

export interface ShellDialogs {
  /** The chosen paths; none when the user gave up. */
  open(
    parent: ShellWindow | null,
    o: { title: string; defaultPath?: string; filters?: FileFilter[]; folder?: boolean; multiple?: boolean },
  ): Promise<string[]>
  save(
    parent: ShellWindow | null,
    o: { title: string; defaultPath?: string; filters?: FileFilter[] },
  ): Promise<string | null>
  /** The number of the pressed button. */
  message(
    parent: ShellWindow | null,
    o: {
      kind: 'info' | 'warning'
      title: string
      message: string
      detail?: string
      buttons: string[]
      defaultId: number
      cancelId: number
    },
  ): Promise<number>
  /**
   * Puts a dialog before the user again, who may have lost it behind a window: the one that gave this answer. `parent` gets
   * the focus afterwards.
   */
  bringForward(parent: ShellWindow | null, answer: Promise<unknown>): void
}

export interface ShellShortcuts {
  register(accelerator: string, action: () => void): boolean
  unregister(accelerator: string): void
}

export interface ShellNotifications {
  isSupported(): boolean
  show(o: { title: string; body: string; onClick?: () => void }): boolean
}

/** Needs an open window. */
export interface ShellClipboard {
  writeText(text: string): void
}

export interface ShellFiles {
  /** For http, https and mailto; fails for anything else. */
  openExternal(url: string): Promise<void>
  /** "" or the error text. */
  openPath(path: string): Promise<string>
  /** False when it doesn't exist, or no program shows it. */
  showInFolder(path: string): Promise<boolean>
}

export interface StringCipher {
  /** Reads the key. Await it before the first use. */
  prepare(): Promise<void>
  isEncryptionAvailable(): boolean
  encryptString(text: string): Uint8Array
  decryptString(bytes: Uint8Array): string
}

export interface ShellTheme extends Emitter<{ changed: [] }> {
  source: 'system' | 'light' | 'dark'
  readonly shouldUseDarkColors: boolean
  readonly shouldUseHighContrastColors: boolean
  readonly shouldDifferentiateWithoutColor: boolean
}

/** A block keeps the system awake, not the display. */
export interface ShellPower extends Emitter<{ suspend: []; resume: [] }> {
  block(): number
  isBlocked(id: number): boolean
  unblock(id: number): void
}

export interface ShellScreens {
  all(): { workArea: Rect; primary: boolean }[]
}

export interface ShellMedia {
  microphone(): 'granted' | 'denied' | 'not-determined' | 'restricted' | 'unknown'
  askMicrophone(): Promise<boolean>
}

export interface ShellUpdater
  extends Emitter<{
    checking: []
    available: [version: string]
    'not-available': [version: string]
    error: [Error]
    downloaded: [version: string]
  }> {
  check(): Promise<void>
  /** The program starts again with this environment. */
  quitAndInstall(env: Readonly<Record<string, string | undefined>>): void
}
