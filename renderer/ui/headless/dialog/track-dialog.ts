/*
 * Ties one dialog to the page for as long as its element is there. Opening notes where the focus
 * is, takes hold of the page through layers and then moves the focus in; closing undoes these in
 * the same order. The watchers get functions that read the current `args`, so they are set up once
 * and follow every change, and what they notice goes out as messages.
 */
import { port, type Tagged, tagged } from '#platform/page/index.ts'
import { idSelector } from '../document/nodes.ts'
import { pushOverlayLayer } from '../overlay/layers.ts'
import { followOpening } from '../overlay/opening.ts'
import { addPageHidingLayer } from '../overlay/page-hiding.ts'
import { lockScrollFor } from '../overlay/scroll-lock.ts'
import type { InteractionType } from '../pointer.ts'
import type { TransitionState } from '../transition.ts'
import type { DialogPortMessages, Modality } from './dialog.tsx'
import { holdFocus } from './hold-focus.ts'
import { watchBackdrop } from './watch-backdrop.ts'
import { watchPageBeside } from './watch-page-beside.ts'

export interface TrackDialogArgs extends TransitionState {
  readonly modality: Modality
  readonly popupId: string
  readonly triggerId: string | null
  /** Presses beside the popup close it, and so does the focus that leaves it for the page. */
  readonly dismissible: boolean
  readonly initialFocus: boolean
  readonly finalFocus: boolean
  readonly openMethod: InteractionType | null
  readonly closeMethod: InteractionType | null
  readonly closedFromOutside: boolean
}

const Msg = tagged<DialogPortMessages>()

/** Everything that a dialog does with the page itself. */
export const TrackDialog = port<Tagged<DialogPortMessages>, TrackDialogArgs>(
  'ui/TrackDialog',
  (portal, first, emit) => {
    // `change` replaces this, so read it inside the callbacks and don't copy values out of it
    // early.
    let args = first
    const stopped = new AbortController()
    const popup = portal.querySelector<HTMLElement>(idSelector(first.popupId)) ?? portal
    const opening = followOpening(popup, first, emit)
    const focus = holdFocus(portal, popup, () => args, stopped.signal)
    watchBackdrop(portal, popup, stopped.signal, {
      isModal: () => args.modality === true,
      listens: () => args.open && args.dismissible,
      pressed: (by) => emit(Msg.PressedOutside({ by })),
    })
    watchPageBeside(portal, popup, stopped.signal, {
      triggerId: () => args.triggerId,
      listens: () => args.open && args.dismissible && args.modality !== true,
      pressed: (by) => emit(Msg.PressedOutside({ by })),
      focused: () => emit(Msg.FocusedOutside()),
    })

    // Stays a no-op until the first `hold`, which swaps in the undo steps of that hold.
    let release = () => {}
    const hold = () => {
      const { modality } = args
      // With modality false, only the first entry is a function and the other two are false, which
      // `release` skips.
      const undo = [
        pushOverlayLayer({
          node: portal,
          holdsFocus: modality !== false,
          dismissed: (by) => emit(by === 'escape-key' ? Msg.PressedEscape() : Msg.CancelledCloseWatcher()),
        }),
        modality !== false && addPageHidingLayer({ node: portal, inert: modality === true }),
        modality === true && lockScrollFor(portal, false),
      ]
      release = () => {
        for (const step of undo) if (step) step()
      }
    }
    const open = () => {
      // Has to come before `hold`: once the page is inert, the element that had the focus may have
      // lost it.
      focus.remember()
      hold()
      focus.moveIn()
    }

    if (first.open) open()
    return {
      change(next, before) {
        // Comes first because `moveBack` reads `finalFocus` and `closeMethod` from `args`.
        args = next
        if (next.open && !before.open) open()
        if (!next.open && before.open) {
          // The page must be reachable again before the focus can return to it.
          release()
          focus.moveBack()
        }
        // A switch of modality while open renews the layers but leaves the remembered focus alone.
        if (next.open && before.open && next.modality !== before.modality) {
          release()
          hold()
        }
        opening.change(next, before)
      },
      detach() {
        // A dialog that has closed before was already released by `change`.
        if (args.open) {
          release()
          focus.moveBackOnceGone()
        }
        stopped.abort()
        opening.stop()
      },
    }
  },
)
