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
  titleBarStyle: false // windows always have the OS's own title bar
  globalShortcuts: 'none' | 'while-focused' // "while-focused": they fire only while a window of the app has focus
  windowPosition: boolean // false under Wayland: the compositor places windows
  badge: boolean
  attention: boolean
  notifications: boolean
  suspendEvent: boolean
}

export interface ShellApp
  extends Emitter<{
    'second-instance': [argv: string[], cwd: string]
    'open-url': [url: string] // macOS hands links to the running app this way
    activate: []
    'all-windows-closed': []
    'before-quit': [event: { preventDefault(): void }]
    'will-quit': []
  }> {
  name: string
  readonly version: string
  readonly locale: string // locale: "en-US" when the OS gives none
  readonly isPackaged: boolean // true when build-info.json lies in resourcesPath
  readonly resourcesPath: string
  readonly appPath: string
  userDataPath: string // may be set until the lock is taken
  readonly versions: { shell: string; runtime: string; engine: string }
  readonly commandLine: { has(name: string): boolean; append(name: string, value?: string): void }
  /** False when another process holds the lock; that one then gets this process's arguments. */
  requestSingleInstance(): boolean
  /** Finds and starts the browser. `firstWindow` lets the first window open in its place. */
  start(firstWindow?: { bounds?: Rect; maximized?: boolean }): Promise<void>
  registerLinks(scheme: string, launch?: { program: string; args: string[] }): void
  setBadge(count: number): void // 0 removes it
  requestAttention(): void // dock bounce or flashing frame
  userDefault(name: string): string // a macOS user default as text; "" elsewhere
  quit(): void
  exit(code: number): void // exit runs no before-quit
}

export interface ShellWindows extends Emitter<{ created: [ShellWindow] }> {
  create(options: WindowOptions): ShellWindow
  all(): ShellWindow[] // without destroyed ones
  focused(): ShellWindow | null
}
export interface WindowOptions {
  title: string
  width: number
  height: number
  x?: number
  y?: number // without x and y: centred
  minWidth?: number
  minHeight?: number
  backgroundColor?: string
  show?: boolean // false only in headless runs, where windows still paint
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
  normalBounds(): Rect // normal: the restored size while maximised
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
export interface ShellFrame {
  readonly url: string
  readonly isMain: boolean
}
export interface ShellPage
  extends Emitter<{
    'load-finished': []
    'load-failed': [url: string] // main frame only; cancelled loads are not reported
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
  send(channel: string, payload?: unknown): void // nothing is sent to a destroyed page
  /** Asked before a main-frame navigation; false cancels it. The page stays as it is. */
  setNavigationGuard(guard: (url: string) => boolean): void
  /** Told of every attempt to open a new window; the attempt itself is always refused. */
  setNewWindowHandler(handler: (url: string) => void): void
  edit(command: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll'): void
  openInspector(): void
  run<T>(script: string, options?: { userGesture?: boolean }): Promise<T> // awaits promises; JSON results
  capture(): Promise<Uint8Array> // PNG of the visible page; empty when there is nothing to show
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

export interface ShellSchemes {
  declare(schemes: { scheme: string; host: string; fetch?: boolean }[]): void // before start
  isHandled(scheme: string): boolean
  handle(scheme: string, handler: (request: Request) => Response | Promise<Response>): void
  /** A file as a response: content type, length, and 206 with Content-Range for a Range header. Fails for folders. */
  fetchFile(path: string, range?: string | null): Promise<Response>
  /** Changes the response headers of documents and resources whose app URL begins with one of the prefixes. */
  onHeaders(prefixes: string[], change: (url: string, headers: Headers) => void): void
}

export interface ChannelTable {
  send: string[]
  invoke: string[]
  push: string[]
}
export interface IpcEvent {
  readonly sender: ShellPage
  readonly frame: ShellFrame | null
}
export interface ShellIpc {
  on(channel: string, listener: (event: IpcEvent, payload: unknown) => void): Off
  /** One handler per channel; a second one without `removeHandler` fails. A rejection reaches the page with its message. */
  handle(channel: string, handler: (event: IpcEvent, payload: unknown) => unknown): void
  removeHandler(channel: string): void
}
/** What the bridge script sees in the page as the constant `shellPort`. */
export interface ShellPort {
  readonly isMainFrame: boolean
  readonly args: readonly string[]
  readonly platform: string
  send(channel: string, payload?: unknown): void
  invoke(channel: string, payload?: unknown): Promise<unknown>
  on(channel: string, listener: (payload: unknown) => void): Off
  pathForFile(file: File): string // "" when the file has no known path
}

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
  setApplicationMenu(menu: MenuItem[]): void // its accelerators work in every window
  popup(window: ShellWindow, items: MenuItem[], at: { x: number; y: number }): void
}
export interface FileFilter {
  name: string
  extensions: string[]
}
export interface ShellDialogs {
  open(
    parent: ShellWindow | null,
    o: { title: string; defaultPath?: string; filters?: FileFilter[]; folder?: boolean; multiple?: boolean },
  ): Promise<string[]> // [] when cancelled
  save(
    parent: ShellWindow | null,
    o: { title: string; defaultPath?: string; filters?: FileFilter[] },
  ): Promise<string | null>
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
}
export interface ShellShortcuts {
  register(accelerator: string, action: () => void): boolean
  unregister(accelerator: string): void
}
export interface ShellNotifications {
  isSupported(): boolean
  show(o: { title: string; body: string; onClick?: () => void }): boolean
}
export interface ShellClipboard {
  writeText(text: string): void
} // needs a live window
export interface ShellFiles {
  openExternal(url: string): Promise<void> // http, https and mailto only; fails for anything else
  openPath(path: string): Promise<string> // "" or the error text
  showInFolder(path: string): boolean
}
export interface StringCipher {
  prepare(): Promise<void> // reads the key; await it before the first use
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
export interface ShellPower extends Emitter<{ suspend: []; resume: [] }> {
  block(): number
  isBlocked(id: number): boolean
  unblock(id: number): void // keeps the system awake, not the display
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
  quitAndInstall(): void
}
