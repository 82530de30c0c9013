/** The part of the DevTools protocol that the shell speaks: commands as functions, events with their parameters. */

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'
/**
 * Every field is optional, so a change can name just some of them. A state other than normal can't
 * be set together with a position or size: that takes two commands.
 */
export interface WindowBounds {
  left?: number
  top?: number
  width?: number
  height?: number
  windowState?: WindowState
}
export interface TargetInfo {
  targetId: string
  type: string
  url: string
  openerId?: string
  /** False when the page that opened this one got no hold of it. */
  canAccessOpener?: boolean
}
/**
 * A list of pairs, because a header such as Set-Cookie may occur several times, which a record
 * couldn't hold.
 */
export interface HeaderEntry {
  name: string
  value: string
}
export interface RemoteValue {
  value?: unknown
  /**
   * A handle to an object that stays in the page. It keeps the object alive until its group is
   * released or its context goes.
   */
  objectId?: string
  description?: string
}
export interface Evaluation {
  result: RemoteValue
  /**
   * A script that throws doesn't make the command fail. Look here before using the result.
   */
  exceptionDetails?: { text: string; exception?: RemoteValue }
}
interface Evaluate {
  expression: string
  /**
   * Takes the uniqueId of an ExecutionContext, not its number, which another process may use as
   * well.
   */
  uniqueContextId?: string
  awaitPromise?: boolean
  /**
   * Without it, an object comes back as a handle in objectId and not as a value.
   */
  returnByValue?: boolean
  userGesture?: boolean
  objectGroup?: string
}

/**
 * Maps each method name to its parameters and its answer: 'Browser.getVersion' takes none and
 * gives { product }, from which Browser reads its version.
 */
export interface Commands {
  'Browser.close'(): void
  'Browser.getVersion'(): { product: string }
  'Browser.getWindowForTarget'(p: { targetId?: string }): { windowId: number; bounds: WindowBounds }
  'Browser.getWindowBounds'(p: { windowId: number }): { bounds: WindowBounds }
  'Browser.setWindowBounds'(p: { windowId: number; bounds: WindowBounds }): void
  'Browser.setContentsSize'(p: { windowId: number; width: number; height: number }): void
  'Browser.setDockTile'(p: { badgeLabel?: string }): void
  'Browser.setPermission'(p: { permission: { name: string }; setting: 'granted' | 'denied'; origin: string }): void
  'DOM.getFileInfo'(p: { objectId: string }): { path: string }
  'Emulation.getScreenInfos'(): { screenInfos: ScreenInfo[] }
  'Emulation.setDefaultBackgroundColorOverride'(p: { color: { r: number; g: number; b: number; a: number } }): void
  'Emulation.setEmulatedMedia'(p: { features: { name: string; value: string }[] }): void
  'Emulation.setFocusEmulationEnabled'(p: { enabled: boolean }): void
  'Fetch.enable'(p: { patterns: { urlPattern: string; resourceType?: string; requestStage?: string }[] }): void
  'Fetch.continueRequest'(p: { requestId: string }): void
  'Fetch.continueResponse'(p: { requestId: string; responseCode?: number; responseHeaders?: HeaderEntry[] }): void
  'Fetch.failRequest'(p: { requestId: string; errorReason: 'Aborted' | 'Failed' }): void
  'Fetch.fulfillRequest'(p: {
    requestId: string
    responseCode: number
    responseHeaders: HeaderEntry[]
    /**
     * In base64, also when it is plain text.
     */
    body?: string
  }): void
  'Fetch.getResponseBody'(p: { requestId: string }): { body: string; base64Encoded: boolean }
  'Input.dispatchDragEvent'(p: DragEvent): void
  'Input.dispatchKeyEvent'(p: KeyEvent): void
  'Input.dispatchMouseEvent'(p: MouseEvent): void
  'Input.insertText'(p: { text: string }): void
  'Page.addScriptToEvaluateOnNewDocument'(p: { source: string; worldName?: string }): { identifier: string }
  'Page.bringToFront'(): void
  'Page.captureScreenshot'(p: { format: 'png' }): { data: string }
  'Page.enable'(): void
  'Page.getNavigationHistory'(): { currentIndex: number; entries: { id: number; url: string }[] }
  'Page.handleJavaScriptDialog'(p: { accept: boolean }): void
  'Page.navigate'(p: { url: string }): { loaderId?: string; errorText?: string; isDownload?: boolean }
  'Page.navigateToHistoryEntry'(p: { entryId: number }): void
  'Page.reload'(): void
  'Page.resetNavigationHistory'(): void
  'Runtime.addBinding'(p: { name: string; executionContextName: string }): void
  'Runtime.enable'(): void
  'Runtime.evaluate'(p: Evaluate): Evaluation
  'Runtime.releaseObjectGroup'(p: { objectGroup: string }): void
  'Runtime.runIfWaitingForDebugger'(): void
  'Target.closeTarget'(p: { targetId: string }): void
  'Target.createTarget'(p: { url: string; width?: number; height?: number; newWindow?: boolean }): { targetId: string }
  'Target.openDevTools'(p: { targetId: string }): void
  'Target.setAutoAttach'(p: {
    autoAttach: true
    /**
     * Holds a new target until Runtime.runIfWaitingForDebugger, which leaves time to set it up
     * before its first script runs.
     */
    waitForDebuggerOnStart: boolean
    /**
     * All sessions share one connection, and the sessionId tells their messages apart.
     */
    flatten: true
    filter: { type: string }[]
  }): void
}

export interface ScreenInfo {
  /**
   * The avail fields leave out panels and task bars. On a screen left of the primary one, this is
   * negative.
   */
  availLeft: number
  availTop: number
  availWidth: number
  availHeight: number
  isPrimary: boolean
}
export interface KeyEvent {
  type: 'keyDown' | 'rawKeyDown' | 'keyUp' | 'char'
  key?: string
  code?: string
  text?: string
  windowsVirtualKeyCode?: number
  /**
   * A sum of bits: Alt 1, Ctrl 2, Meta 4, Shift 8. Ctrl+Shift is 10.
   */
  modifiers?: number
  commands?: string[]
}
/**
 * Hides the DOM's type of the same name wherever it is imported.
 */
export interface MouseEvent {
  type: 'mousePressed' | 'mouseReleased' | 'mouseMoved'
  x: number
  y: number
  button?: 'left' | 'right' | 'middle'
  /**
   * The second press of a double click carries 2.
   */
  clickCount?: number
  modifiers?: number
}

export interface DragEvent {
  type: 'dragEnter' | 'dragOver' | 'drop'
  x: number
  y: number
  /**
   * The empty tuple allows nothing but files, given by their paths. The mask adds up bits: copy 1,
   * link 2, move 16.
   */
  data: { items: []; files: string[]; dragOperationsMask: number }
}

export interface PausedRequest {
  requestId: string
  /** The request that a server answered with this redirect. */
  redirectedRequestId?: string
  frameId: string
  resourceType: string
  request: {
    url: string
    method: string
    headers: Record<string, string>
    /**
     * May be true while the entries are missing, as with a long body.
     */
    hasPostData?: boolean
    postDataEntries?: { bytes?: string }[]
  }
  /** Only when the answer of a server is held, not the request. */
  responseStatusCode?: number
  /**
   * Set instead of a status when the request failed. Either of the two shows that the answer is
   * held.
   */
  responseErrorReason?: string
  responseHeaders?: HeaderEntry[]
}
export interface ExecutionContext {
  id: number
  /**
   * Goes into uniqueContextId of Evaluate, while the events about bindings and destroyed contexts
   * name the numeric id.
   */
  uniqueId: string
  name: string
  /**
   * isDefault is true for the page's own world and false for an isolated one.
   */
  auxData: { frameId: string; isDefault: boolean }
}
interface FrameInfo {
  id: string
  /**
   * Missing for the main frame.
   */
  parentId?: string
  url: string
  /**
   * Includes the "#". It is not part of url, so the whole address is both joined.
   */
  urlFragment?: string
  /**
   * The address that failed to load, when the frame shows an error page in its place.
   */
  unreachableUrl?: string
}

/**
 * Each value is the list of arguments for a listener, and an empty one means that the event brings
 * none.
 */
export type ProtocolEvents = {
  'Fetch.requestPaused': [PausedRequest]
  'Inspector.targetCrashed': []
  'Page.domContentEventFired': []
  'Page.frameDetached': [{ frameId: string }]
  'Page.frameNavigated': [{ frame: FrameInfo }]
  'Page.frameStartedNavigating': [{ frameId: string; navigationType: string }]
  'Page.frameStartedLoading': [{ frameId: string }]
  'Page.frameStoppedLoading': [{ frameId: string }]
  'Page.javascriptDialogOpening': []
  'Page.loadEventFired': []
  'Page.navigatedWithinDocument': [{ frameId: string; url: string }]
  'Page.windowOpen': [{ url: string }]
  'Runtime.bindingCalled': [{ name: string; payload: string; executionContextId: number }]
  'Runtime.executionContextCreated': [{ context: ExecutionContext }]
  'Runtime.executionContextDestroyed': [{ executionContextId: number }]
  'Runtime.executionContextsCleared': []
  'Target.attachedToTarget': [{ sessionId: string; targetInfo: TargetInfo; waitingForDebugger: boolean }]
  'Target.detachedFromTarget': [{ sessionId: string; targetId: string }]
}
