import { focusWhenEnabled } from '#platform/page/index.ts'
import type { InteractionType } from '../pointer.ts'
import { focusElement, focusVisibleFor, focusVisibleForField } from './focus.ts'
import { attrSelector, deepActiveElement, documentActiveElement } from './nodes.ts'

/**
 * A menu item opens a dialog. In the same moment the menu closes and wants to give the focus back to its button, but the
 * dialog has made the button inert, so the focus doesn't move. The dialog watches for that: when it closes, the button is
 * where the focus belongs.
 */
interface FocusReturnWatcher {
  /** Where the focus sat when the watcher's overlay opened. */
  readonly from: Element
  /** Elements that wanted the focus meanwhile and didn't get it. */
  readonly backs: Array<HTMLElement>
}

const watchers = new Set<FocusReturnWatcher>()

export function watchFocusReturn(from: Element): { readonly backs: ReadonlyArray<HTMLElement>; stop(): void } {
  const watcher: FocusReturnWatcher = { from, backs: [] }
  watchers.add(watcher)
  return { backs: watcher.backs, stop: () => watchers.delete(watcher) }
}

export interface FinalFocus {
  readonly root: Document | ShadowRoot
  /** Of the overlay that closes; an element marked with it in `data-final-focus` comes first. */
  readonly overlayId: string
  readonly fallback: HTMLElement | null
  /** Whether the fallback may take the focus. */
  readonly force: boolean
  readonly method: InteractionType | null
}

/** Moves the focus to where it belongs after an overlay has closed. */
export function restoreFinalFocus({ root, overlayId, fallback, force, method }: FinalFocus): void {
  const marked = root.querySelector<HTMLElement>(attrSelector('data-final-focus', overlayId))
  const target = marked ?? (force ? fallback : null)
  if (!target) return
  // What was picked in the menu is being done.
  if (target.matches(':disabled')) focusWhenEnabled(target)
  const before = documentActiveElement(target.ownerDocument)
  focusElement(target, focusVisibleForField(target, focusVisibleFor(method, before)))
  const isUnmoved = before !== target && deepActiveElement(target.ownerDocument.activeElement) === before
  // The item that has opened the dialog may be gone already, and the focus with it.
  const isLost = before === target.ownerDocument.body
  for (const { from, backs } of watchers) if (isUnmoved && (isLost || from === before)) backs.push(target)
}
