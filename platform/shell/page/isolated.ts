import type { ContextMenuRequest } from '../types.ts'
import type { WindowReport } from './functions.js'

/** What this half tells the shell, by name. Other modules of the shell add their own names. */
export interface IsolatedReports {
  window: WindowReport
  'new-window': string
  'context-menu': ContextMenuRequest
  /** Their names for `pathForFile`. */
  files: string[]
  /** The page wants to go to an address that isn't loaded from a server. */
  leaving: string
}

/** Functions and values that this half leaves in its world, for the shell's own scripts there. */
export interface IsolatedWorld {
  tellShell(name: string, payload?: unknown): void
  /** Hands a JSON list of messages to the page half. */
  vxDeliver(text: string): void
  /** Takes a part of a long reply, as JSON. */
  vxPiece(id: number, piece: string, isLast: boolean): void
  /** The files that the user dropped, pasted or chose last. */
  vxFiles: File[]
  /**
   * Listens behind all listeners of the page; `defaultPrevented` tells whether one of them has acted. The listener that
   * came last is called first, so this half's own have the last word.
   */
  afterPage<K extends keyof WindowEventMap>(type: K, listener: (event: WindowEventMap[K]) => void): void
}

/**
 * The half of the bridge that the page's scripts can't see. It is sent to the page as text, so it uses nothing from
 * outside itself. `__vxShell` is the way to the main process and exists only in this world.
 */
export function isolatedHalf(options: { title: string }): void {
  const world = globalThis as unknown as IsolatedWorld & { __vxShell?: (text: string) => void }
  const callShell = world.__vxShell
  delete world.__vxShell
  if (window !== window.top || !callShell) return

  const tell = <K extends keyof IsolatedReports>(name: K, payload: IsolatedReports[K]) => world.tellShell(name, payload)
  // The first letter says who speaks, so the page half can't pretend to be the shell's own code.
  world.tellShell = (name, payload) => callShell(`s${JSON.stringify([name, payload])}`)
  const lastListeners = new Map<string, unknown[]>()
  world.afterPage = (type, listener) => {
    const listeners = lastListeners.get(type) ?? []
    listeners.unshift(listener)
    if (lastListeners.has(type)) return
    lastListeners.set(type, listeners)
    const last = (event: WindowEventMap[typeof type]) => {
      for (const one of listeners) (one as typeof listener)(event)
    }
    const moveToEnd = () => {
      removeEventListener(type, last)
      addEventListener(type, last, { once: true })
    }
    addEventListener(type, moveToEnd, { capture: true })
  }

  // Messages. A long one goes in pieces, a few milliseconds at a time, between which the page does other work. What is said
  // next waits behind it.
  const longestPiece = 100_000
  const longestTurn = 4
  const pieces: string[] = []
  const { port1: turns, port2: turn } = new MessageChannel()
  const sendPiece = () => callShell(pieces.shift()!)
  const sendRest = () => {
    while (pieces.length > 0) sendPiece()
  }
  turns.onmessage = () => {
    const end = performance.now() + longestTurn
    while (pieces.length > 0 && performance.now() < end) sendPiece()
    if (pieces.length > 0) turn.postMessage(null)
  }
  const say = (text: string) => {
    if (pieces.length === 0 && text.length <= longestPiece) return callShell(`p${text}`)
    if (pieces.length === 0) turn.postMessage(null)
    for (const type of ['beforeunload', 'pagehide']) addEventListener(type, sendRest)
    let start = 0
    while (text.length - start > longestPiece) {
      const isWithinCharacter = /[\udc00-\udfff]/.test(text[start + longestPiece]!)
      const end = start + longestPiece + (isWithinCharacter ? 1 : 0)
      pieces.push(`b${text.slice(start, end)}`)
      start = end
    }
    pieces.push(`p${text.slice(start)}`)
  }
  const connect = (event: Event) => {
    const port = (event as MessageEvent).ports[0]!
    const textOf = (message: Event) => (message as MessageEvent<string>).data
    port.addEventListener('out', (message) => say(textOf(message)))
    port.addEventListener('open', (message) => openWindow(textOf(message)))
    world.vxDeliver = (text) => port.dispatchEvent(new MessageEvent('in', { data: text }))
  }
  const replies = new Map<number, string>()
  world.vxPiece = (id, piece, isLast) => {
    const reply = (replies.get(id) ?? '') + piece
    if (isLast) world.vxDeliver(`[[1,${id},${reply}]]`)
    if (isLast) replies.delete(id)
    else replies.set(id, reply)
  }
  addEventListener('vx-shell-port', connect, { once: true })

  // New windows
  const openWindow = (url: string) => tell('new-window', URL.parse(url, document.baseURI)?.href ?? url)
  const followLink = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button > 1) return
    const link = linkAt(event)
    const ownTargets = ['', '_self', '_top', '_parent']
    const opensWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    if (!link || (!opensWindow && ownTargets.includes(link.target))) return
    event.preventDefault()
    openWindow(link.href)
  }
  world.afterPage('click', followLink)
  world.afterPage('auxclick', followLink)

  // Other programs and documents without a server. Requests to servers are held and judged by the shell itself.
  navigation.addEventListener('navigate', (event) => {
    if (event.hashChange || /^https?:/.test(event.destination.url)) return
    event.preventDefault()
    tell('leaving', event.destination.url)
  })

  // Menus
  const linkAt = (event: Event) =>
    event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== '') as
      | HTMLAnchorElement
      | undefined
  world.afterPage('contextmenu', (event) => {
    if (event.defaultPrevented) return
    event.preventDefault() // the browser's own menu
    const target = event.composedPath()[0]
    const field = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : null
    const editable = field
      ? !field.readOnly && !field.disabled
      : target instanceof HTMLElement && target.isContentEditable
    const selectionText = field
      ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
      : String(getSelection() ?? '')
    const secret = field?.type === 'password'
    tell('context-menu', {
      x: event.clientX,
      y: event.clientY,
      editable,
      selectionText: secret ? '' : selectionText,
      linkUrl: linkAt(event)?.href ?? '',
      canUndo: editable && document.queryCommandEnabled('undo'),
      canRedo: editable && document.queryCommandEnabled('redo'),
      canCut: editable && selectionText !== '' && !secret,
      canCopy: selectionText !== '' && !secret,
      canPaste: editable,
    })
  })

  // Keys that would open the browser's own windows, tabs and pages, in a program that has none of them
  const browserKeys =
    'c+n c+t c+o c+s c+d c+h c+j c+u c+p c+s+n c+s+t c+s+o c+s+b c+s+d c+s+p c+s+delete s+escape f7'.split(' ')
  world.afterPage('keydown', (event) => {
    if (event.altKey) return
    const modifiers = (event.ctrlKey || event.metaKey ? 'c+' : '') + (event.shiftKey ? 's+' : '')
    const keys = modifiers + event.key.toLowerCase()
    const copies = keys === 'c+s+c' // as in terminals; the browser would open its developer tools
    if (copies && !event.defaultPrevented) document.execCommand('copy')
    if (copies || browserKeys.includes(keys)) event.preventDefault()
  })

  // Files
  const remember = (files: FileList | null | undefined) => {
    if (!files?.length) return
    world.vxFiles = [...files]
    tell(
      'files',
      world.vxFiles.map(({ size, lastModified, name }) => `${size} ${lastModified} ${name}`),
    )
  }
  addEventListener('drop', (event) => remember(event.dataTransfer?.files), true)
  addEventListener('paste', (event) => remember(event.clipboardData?.files), true)
  addEventListener('change', (event) => remember((event.target as HTMLInputElement).files), true)
  // A file that nobody takes would replace the page.
  const refuse = (event: DragEvent) => {
    const [target] = event.composedPath()
    const isTaken = event.defaultPrevented || (target instanceof HTMLInputElement && target.type === 'file')
    if (isTaken || !event.dataTransfer?.types.includes('Files')) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'none'
  }
  world.afterPage('dragover', refuse)
  world.afterPage('drop', refuse)

  // The window
  let last = ''
  const look = () => {
    const report = { focused: document.hasFocus(), visible: document.visibilityState === 'visible' }
    const now = [screenX, screenY, outerWidth, outerHeight, report.focused, report.visible].join()
    if (now === last) return
    last = now
    tell('window', report)
  }
  for (const type of ['focus', 'blur', 'resize']) addEventListener(type, look)
  document.addEventListener('visibilitychange', look)
  setInterval(() => document.visibilityState === 'visible' && look(), 500)
  look()
  addEventListener('DOMContentLoaded', () => {
    document.title ||= options.title
  })
}
