import { composingTester } from '../document/composing.ts'
import { isAndroid } from '../document/platform.ts'

/** An open dialog, menu or select. Escape, presses beside it and the like concern only the topmost one. */
export interface OverlayLayer {
  /** Its outermost element. */
  readonly node: Element
  /** Keeps the focus inside, as a dialog does. */
  readonly holdsFocus?: boolean
  /** A person wants it closed: by the Escape key, wherever the focus is, or by Android's gesture to go back. */
  readonly dismissed: (by: 'escape-key' | 'close-watcher') => void
}

const layers: Array<OverlayLayer> = []
/** For as long as there are any. */
let listening: AbortController

/** Puts an overlay above all others, until the returned function is called. */
export function pushOverlayLayer(layer: OverlayLayer): () => void {
  if (layers.length === 0) listenForEscape()
  layers.push(layer)
  followGestureBack()
  ignoreHeldKey()
  return () => {
    layers.splice(layers.indexOf(layer), 1)
    if (layers.length === 0) listening.abort()
    followGestureBack()
    ignoreHeldKey()
  }
}

/** While there is one, the Escape key belongs to it. */
export const hasOverlay = (): boolean => layers.length > 0

export const isTopmostOverlay = (node: Element): boolean => topmost(layers)?.node === node

/** Menus above a dialog leave the focus to it. */
export const isTopmostHoldingFocus = (node: Element): boolean =>
  topmost(layers.filter(({ holdsFocus }) => holdsFocus))?.node === node

/** The last entry, but never one that lies around another. */
export const topmost = <Entry extends { readonly node: Element }>(entries: ReadonlyArray<Entry>): Entry | null =>
  entries.reduce<Entry | null>((top, entry) => (top && entry.node.contains(top.node) ? top : entry), null)

function listenForEscape() {
  listening = new AbortController()
  const { signal } = listening
  const isComposing = composingTester(document, signal)
  const close = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return
    event.preventDefault()
    topmost(layers)?.dismissed('escape-key')
  }
  document.addEventListener('keydown', close, { signal })
}

let keyReleased: AbortController | undefined

/**
 * The key that has opened or closed an overlay may still be down. It must not go on to press what has the focus now, such
 * as the first item of a menu, nor close what lies below.
 */
function ignoreHeldKey() {
  keyReleased?.abort()
  const released = new AbortController()
  keyReleased = released
  const options = { capture: true, signal: released.signal }
  const ignore = (event: KeyboardEvent) => {
    if (!event.repeat) released.abort()
    else if (event.key === 'Enter' || event.key === 'Escape') event.preventDefault()
  }
  document.addEventListener('keydown', ignore, options)
  document.addEventListener('keyup', () => released.abort(), options)
}

let watched: { readonly layer: OverlayLayer; readonly watcher: CloseWatcher } | null = null

/** On Android, going back closes what is open instead of leaving the page. */
function followGestureBack() {
  if (!isAndroid() || !window.CloseWatcher) return
  const layer = topmost(layers)
  if (layer === (watched?.layer ?? null)) return
  watched?.watcher.destroy()
  watched = layer && { layer, watcher: watchGestureBack(layer) }
}

function watchGestureBack(layer: OverlayLayer): CloseWatcher {
  const watcher = new CloseWatcher()
  watcher.addEventListener('cancel', (event) => {
    if (event.cancelable) event.preventDefault() // its owner decides whether it closes
    layer.dismissed('close-watcher')
  })
  watcher.addEventListener('close', () => {
    watched = null
    requestAnimationFrame(followGestureBack)
  })
  return watcher
}
