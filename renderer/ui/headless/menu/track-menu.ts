import { afterDraw, port, type Tagged } from '#platform/page/index.ts'
import { focusElement } from '../document/focus.ts'
import { restoreFinalFocus } from '../document/focus-return.ts'
import { attrSelector, documentActiveElement } from '../document/nodes.ts'
import { type AnchoredPopupArgs, followAnchoredPopup } from '../overlay/anchored-popup.ts'
import { pointerKind } from '../pointer.ts'
import { watchHoverArea } from './hover-area.ts'
import { POPUP } from './popup-keys.ts'
import { type MenuPortMessages, Msg } from './shape.ts'
import { followViewport } from './viewport.ts'

export interface TrackMenuArgs extends AnchoredPopupArgs {
  /** It may close when the pointer leaves it. */
  readonly followsPointer: boolean
  readonly isSubmenu: boolean
  /** It belongs to a point of the page, not to a button. */
  readonly isContext: boolean
  /** The element id of the filter field, which keeps the focus while the items are highlighted. */
  readonly fieldId: string | null
}

/** Everything that a menu does with the page itself. */
export const TrackMenu = port<Tagged<MenuPortMessages>, TrackMenuArgs>('ui/TrackMenu', (positioner, first, emit) => {
  let args = first
  const stopped = new AbortController()
  const { signal } = stopped
  const trigger = () => document.getElementById(args.triggerId)
  const isOnTrigger = (node: Node) =>
    trigger()?.contains(node) === true ||
    (node instanceof Element && node.closest(attrSelector('data-menu-trigger', args.popupId)) !== null)
  const isInMenuAbove = (node: Node) =>
    args.isSubmenu && positioner.parentElement?.closest(`[${POPUP}]`)?.contains(node) === true

  /** Where the focus was when a context menu opened. */
  let focusedBefore: HTMLElement | null = null
  const opened = () => {
    const focused = documentActiveElement(document)
    if (focused instanceof HTMLElement && !positioner.contains(focused)) focusedBefore = focused
    afterDraw(() => args.open && args.takesFocus && focusField())
  }
  const focusField = () => {
    const field = args.fieldId === null ? null : document.getElementById(args.fieldId)
    if (field) focusElement(field)
  }
  const followHighlight = () => {
    if (args.fieldId === null) return
    focusField()
    const item = args.active && args.activeByKey ? document.getElementById(args.active) : null
    item?.scrollIntoView({ block: 'nearest' })
  }
  if (first.open) opened()

  // A press on another button, or the focus there, moves the menu instead of closing it. A submenu closes when the menu
  // above highlights another item, not yet when that has the focus.
  const belongs = (node: Node, by: 'press' | 'focus') =>
    isOnTrigger(node) ? !args.isContext : by === 'focus' && isInMenuAbove(node)
  const popup = followAnchoredPopup(positioner, anchored(first), emit, belongs)
  const viewport = followViewport(positioner, first.popupId)

  watchHoverArea(
    {
      popup: positioner,
      isOnTrigger,
      matters: () => args.followsPointer,
      hidesWay: () => args.isSubmenu,
      left: () => emit(Msg.LeftHoverArea()),
      returned: () => emit(Msg.ReturnedToHoverArea()),
    },
    signal,
  )

  const leaveByTab = (event: KeyboardEvent) => {
    if (event.key !== 'Tab' || event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return
    if (args.isSubmenu) return // the outermost menu does it for all
    const origin = args.isContext ? focusedBefore : trigger()
    if (origin) focusElement(origin, true) // the browser goes on from here
    if (event.shiftKey || args.isContext || !origin) event.preventDefault()
    emit(Msg.TabbedOut())
  }
  positioner.addEventListener('keydown', leaveByTab, { signal })

  // An item or the list would take the focus from the filter field when it is pressed, or when a submenu closes.
  const keepInField = ({ target }: FocusEvent) => {
    const element = target as Element
    const isHere = element.closest(`[${POPUP}]`)?.id === args.popupId
    if (args.open && isHere && element.matches('[tabindex="-1"]')) focusField()
  }
  positioner.addEventListener('focusin', keepInField, { signal })

  // Every mouse button closes a context menu: the right one may then open it elsewhere.
  const closeByAnyButton = ({ button, target, pointerType }: PointerEvent) => {
    const isOutside = !document.getElementById(args.popupId)?.contains(target as Node)
    if (args.open && args.isContext && button > 0 && isOutside) {
      emit(Msg.PressedOutside({ by: pointerKind(pointerType) }))
    }
  }
  document.addEventListener('pointerdown', closeByAnyButton, { capture: true, signal })

  return {
    change(next, before) {
      args = next
      if (next.open && !before.open) opened()
      if (!next.open && before.open && next.isContext && next.finalFocus) returnFocus()
      const isMoved = next.open && before.open && next.triggerId !== before.triggerId
      // What is out of reach depends on the button.
      const freed = { ...anchored(next), modal: false }
      if (isMoved && next.modal) popup.change(freed, anchored(before))
      popup.change(anchored(next), isMoved && next.modal ? freed : anchored(before))
      if (isMoved) viewport.move(before.triggerId, next.triggerId)
      else viewport.remember()
      if (next.open && (next.active !== before.active || next.takesFocus !== before.takesFocus)) followHighlight()
    },
    detach() {
      stopped.abort()
      viewport.stop()
      popup.detach()
    },
  }

  function returnFocus() {
    const focused = documentActiveElement(document)
    const isHere = focused === null || focused === document.body || positioner.contains(focused)
    const { popupId: overlayId, closeMethod: method, focusLeft } = args
    if (isHere || !focusLeft) {
      restoreFinalFocus({ root: document, overlayId, fallback: focusedBefore, force: isHere, method })
    }
  }
})

/** What all popups do, apart from the focus of a filter field or a context menu. */
const anchored = (args: TrackMenuArgs): AnchoredPopupArgs => ({
  ...args,
  ...(args.fieldId !== null && { active: null, takesFocus: false }),
  ...(args.isContext && { triggerId: '', finalFocus: false }),
})
