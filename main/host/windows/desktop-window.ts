import type { ShellWindow } from '#platform/shell/types.ts'
import { DesktopIpcChannels } from '#shared/ipc/channels.ts'
import { isSmokeExit } from '../../base/env/smoke-env.ts'
import { pageLoadGate } from '../../base/quiet-gate.ts'
import { getDesktopStore, type WindowPlacement } from '../../base/settings/desktop-store.ts'
import { desktopShell } from '../../base/shell.ts'
import { isTrustedPageUrl } from '../ipc/trusted-sender.ts'
import { attachContextMenu } from './context-menu.ts'
import { buildDesktopInitialState } from './initial-state.ts'
import { loadRendererWithFallback } from './load-renderer.ts'
import { openExternalUrl } from './open-external.ts'
import { pageBridge } from './page-bridge.ts'
import { computeWindowBounds } from './window-bounds.ts'
import { savedPlacement, trackWindowState } from './window-placement.ts'
import { applyWindowTheme } from './window-theme.ts'

export type WindowKind = 'primary' | 'additional' | 'popout'

export interface DesktopWindowOptions {
  /** The primary window keeps its place from one start to the next. A pop-out shows only a part of the page. */
  kind?: WindowKind
  /** How far an additional window lies to the right of that place and below it. */
  offsetPx?: number
  /** The page, with its query. */
  entryHtml?: string
  title?: string
  width?: number
  height?: number
}

type WindowHook = (window: ShellWindow, kind: WindowKind) => void

const openWindows = new Map<ShellWindow, WindowKind>()
let primaryWindow: ShellWindow | null = null
let onWindowCreated: WindowHook | null = null

/** The window that the program began with, while it's open. */
export function getPrimaryWindow(): ShellWindow | null {
  return primaryWindow
}

/** Shows every window that shows the program's pages to `hook`: those that are open, and each new one. */
export function setWindowCreatedHook(hook: WindowHook): void {
  onWindowCreated = hook
  for (const [window, kind] of openWindows) hook(window, kind)
}

export function createPrimaryWindow(): ShellWindow {
  return createDesktopWindow({ kind: 'primary' })
}

/** Opens a window with a page of the program. */
export function createDesktopWindow(options: DesktopWindowOptions): ShellWindow {
  const { kind = 'primary', offsetPx = 28, entryHtml = 'index.html', title = 'Vantrel' } = options
  const isPrimary = kind === 'primary'
  const place = computeWindowBounds(savedPlacement(), desktopShell.screens.all())
  const state = buildDesktopInitialState()

  const window = desktopShell.windows.create({
    title,
    ...(isPrimary ? positionOf(place) : positionBeside(place, offsetPx)),
    width: options.width ?? place.width,
    height: options.height ?? place.height,
    minWidth: 680,
    minHeight: 500,
    backgroundColor: state.theme.backgroundColor,
    bridge: pageBridge(state),
  })
  openWindows.set(window, kind)
  window.on('closed', () => openWindows.delete(window))
  if (isPrimary) becomePrimary(window, place.isMaximized && !isSmokeExit())
  applyWindowTheme(window, state.theme)
  keepWithinProgram(window)
  tellPageAboutWindow(window)
  attachContextMenu(window)
  onWindowCreated?.(window, kind)
  loadRendererWithFallback(window.page, entryHtml)
  return window
}

/** Without a position the window opens in the middle. */
function positionOf({ x, y }: WindowPlacement): { x: number; y: number } | undefined {
  return x === undefined || y === undefined ? undefined : { x, y }
}

/** Where the window hides no other one: it would look as if that had lost its content. */
function positionBeside(place: WindowPlacement, offset: number): { x: number; y: number } | undefined {
  const first = positionOf(place)
  if (!first) return
  const next = { x: first.x + offset, y: first.y + offset }
  const isTaken = [...openWindows.keys()].some((window) => window.bounds().x === next.x && window.bounds().y === next.y)
  return isTaken ? positionBeside({ ...place, ...next }, offset) : next
}

function becomePrimary(window: ShellWindow, isMaximized: boolean): void {
  primaryWindow = window
  if (isMaximized) window.maximize()
  trackWindowState(window, (placement) => getDesktopStore().saveWindowState(placement))
  window.on('closed', () => {
    primaryWindow = null
    pageLoadGate.open() // nobody waits for its page any more
  })
}

/** The window shows the program's own pages. Whatever else a person clicks on opens in their browser. */
function keepWithinProgram({ page }: ShellWindow): void {
  page.setNavigationGuard((url) => {
    const isOwn = isTrustedPageUrl(url)
    if (!isOwn) openExternalUrl(url)
    return isOwn
  })
  page.setNewWindowHandler(openExternalUrl)
}

function tellPageAboutWindow(window: ShellWindow): void {
  const { page } = window
  const tellNavigation = () => {
    page.send(DesktopIpcChannels.NAV_STATE_CHANGE, { canGoBack: page.canGoBack(), canGoForward: page.canGoForward() })
  }
  window.on('full-screen', (on) => page.send(DesktopIpcChannels.FULL_SCREEN_CHANGE, on))
  page.on('load-finished', tellNavigation)
  page.on('navigated-in-page', tellNavigation)
}
