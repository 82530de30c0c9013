import { port, type Tagged } from '#platform/page/index.ts'
import { focusElement } from '../document/focus.ts'
import { type AnchoredPopupArgs, followAnchoredPopup } from '../overlay/anchored-popup.ts'
import { watchHoverArea } from './hover-area.ts'
import { type MenuPortMessages, Msg } from './shape.ts'

export interface TrackMenuArgs extends AnchoredPopupArgs {
  /** It was opened by the pointer and closes when that leaves. */
  readonly closesOnLeave: boolean
}

/** Everything that a menu does with the page itself. */
export const TrackMenu = port<Tagged<MenuPortMessages>, TrackMenuArgs>('ui/TrackMenu', (positioner, first, emit) => {
  let args = first
  const stopped = new AbortController()
  const { signal } = stopped
  const popup = followAnchoredPopup(positioner, first, emit)
  const trigger = () => document.getElementById(args.triggerId)

  watchHoverArea(
    {
      popup: positioner,
      trigger,
      matters: () => args.closesOnLeave,
      left: () => emit(Msg.LeftHoverArea()),
      returned: () => emit(Msg.ReturnedToHoverArea()),
    },
    signal,
  )

  const leaveByTab = (event: KeyboardEvent) => {
    if (event.key !== 'Tab' || event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return
    const button = trigger()
    if (button) focusElement(button, true) // the browser goes on from here
    if (event.shiftKey || !button) event.preventDefault()
    emit(Msg.TabbedOut())
  }
  positioner.addEventListener('keydown', leaveByTab, { signal })

  return {
    change(next, before) {
      args = next
      popup.change(next, before)
    },
    detach() {
      stopped.abort()
      popup.detach()
    },
  }
})
