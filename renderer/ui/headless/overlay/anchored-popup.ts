import { type Attached, afterDraw, type Tagged, tagged } from '#platform/page/index.ts'
import { focusElement } from '../document/focus.ts'
import { restoreFinalFocus } from '../document/focus-return.ts'
import { documentActiveElement } from '../document/nodes.ts'
import { watchOutsideInteraction } from '../outside-interaction.ts'
import type { InteractionType } from '../pointer.ts'
import type { AnchoredPlacement, PositionerArgs } from '../position/placement.ts'
import { trackAnchoredPosition } from '../position/track.ts'
import type { TransitionState } from '../transition.ts'
import { cutOut, isOverlayBlocker } from './blocker.tsx'
import { pushOverlayLayer } from './layers.ts'
import { followOpening, type OpeningMessages } from './opening.ts'
import { addPageHidingLayer } from './page-hiding.ts'
import { lockScrollFor } from './scroll-lock.ts'

/** What menus and selects have in common: a list of entries in a popup beside the button that opens it. */
export interface AnchoredPopupArgs extends TransitionState {
  readonly position: PositionerArgs
  readonly triggerId: string
  readonly popupId: string
  /** The rest of the page is out of reach while it is open. */
  readonly modal: boolean
  readonly openMethod: InteractionType | null
  readonly closeMethod: InteractionType | null
  /** The element id of the entry that the focus belongs to. */
  readonly active: string | null
  /** It was reached by keys, so it shows the focus ring and is scrolled into view. */
  readonly activeByKey: boolean
  /** On opening, the popup itself takes the focus when no entry does. */
  readonly takesFocus: boolean
  /** On closing, the focus goes back. */
  readonly finalFocus: boolean
  /** It was closed because the focus had gone elsewhere. */
  readonly focusLeft: boolean
}

export interface AnchoredPopupMessages extends OpeningMessages {
  ChangedPlacement: { placement: AnchoredPlacement }
  PressedEscape: {}
  PressedOutside: { by: InteractionType }
  FocusedOutside: {}
}
const Msg = tagged<AnchoredPopupMessages>()

export function followAnchoredPopup(
  positioner: HTMLElement,
  first: AnchoredPopupArgs,
  emit: (message: Tagged<AnchoredPopupMessages>) => void,
  /** Whether what lies outside belongs to it all the same: a press there, or the focus, doesn't close it. */
  belongs: (node: Node, by: 'press' | 'focus') => boolean = () => false,
): Required<Attached<AnchoredPopupArgs>> {
  let args = first
  const stopped = new AbortController()
  const popup = document.getElementById(args.popupId) ?? positioner
  const trigger = () => document.getElementById(args.triggerId)
  const hasFocus = () => positioner.contains(documentActiveElement(document))

  const opening = followOpening(popup, first, emit)
  const position = trackAnchoredPosition(positioner, first.position, (placement) =>
    emit(Msg.ChangedPlacement({ placement })),
  )
  watchOutsideInteraction(positioner, stopped.signal, {
    open: () => args.open,
    inside: (node) => (positioner.contains(node) && !isOverlayBlocker(node)) || trigger()?.contains(node) === true,
    pressed: (by, target) => belongs(target, 'press') || emit(Msg.PressedOutside({ by })),
    focused: (target) => belongs(target, 'focus') || emit(Msg.FocusedOutside()),
  })

  // What lasts as long as it is open
  let removeLayer = () => {}
  let freePage = () => {}
  const holdPage = () => {
    const button = trigger()
    const unlock = lockScrollFor(positioner, args.openMethod === 'touch')
    const unhide = addPageHidingLayer({ node: positioner, also: button ? [button] : [] })
    cutOut(positioner, button)
    freePage = () => {
      unlock()
      unhide()
      freePage = () => {}
    }
  }
  const open = () => {
    removeLayer = pushOverlayLayer({ node: positioner, dismissed: () => emit(Msg.PressedEscape()) })
    if (args.modal) holdPage()
    // What closes at the same time gives the focus back first.
    afterDraw(() => args.open && !hasFocus() && takeFocus(true))
  }
  const close = () => {
    removeLayer()
    freePage()
  }

  const takeFocus = (scrolls: boolean) => {
    const entry = args.active && document.getElementById(args.active)
    if (entry) {
      focusElement(entry, args.activeByKey)
      if (scrolls) entry.scrollIntoView({ block: 'nearest' })
    } else if (args.takesFocus || hasFocus()) focusElement(popup, args.openMethod === 'keyboard')
  }
  const giveFocusBack = () => {
    const focused = documentActiveElement(document)
    const isHere = hasFocus() || focused === null || focused === document.body
    const { popupId: overlayId, closeMethod: method, finalFocus, focusLeft } = args
    if (finalFocus && (isHere || !focusLeft)) {
      restoreFinalFocus({ root: document, overlayId, fallback: trigger(), force: isHere, method })
    } else if (hasFocus()) (focused as HTMLElement).blur()
  }

  if (first.open) open()
  return {
    change(next, before) {
      args = next
      position.change(next.position)
      if (next.open && !before.open) open()
      else if (!next.open && before.open) {
        close()
        giveFocusBack()
      } else if (next.open) {
        if (next.modal !== before.modal) next.modal ? holdPage() : freePage()
        if (next.active !== before.active || next.takesFocus !== before.takesFocus) {
          takeFocus(next.activeByKey)
        }
      }
      opening.change(next, before)
    },
    detach() {
      if (args.open) close()
      stopped.abort()
      position.stop()
      opening.stop()
    },
  }
}
