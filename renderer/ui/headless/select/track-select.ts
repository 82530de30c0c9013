/*
 * Ties the positioner to the page: it follows the anchored popup, watches the scroll arrows and,
 * if asked, lays the list over the button, and it reports what happens as messages. The listeners
 * read `args`, which `change` replaces, so they judge by the latest arguments. `over` and `unlock`
 * hold what one opening has set up, and `leaveTrigger` takes both back.
 */
import { port, type Tagged } from '#platform/page/index.ts'
import { type AnchoredPopupArgs, followAnchoredPopup } from '../overlay/anchored-popup.ts'
import { lockScrollFor } from '../overlay/scroll-lock.ts'
import { type ListOverTrigger, layOverTrigger } from './over-trigger.ts'
import { followScrollArrows } from './scroll-arrows.ts'
import { Msg, type SelectPortMessages } from './shape.ts'

export interface TrackSelectArgs extends AnchoredPopupArgs {
  /** The list lies over the button, not beside it. */
  readonly aligned: boolean
  /** The element id of the option that is to lie over the button's text. */
  readonly alignId: string | null
  /** Of what scrolls. */
  readonly listId: string
}

/** Everything that a select does with the page itself. */
export const TrackSelect = port<Tagged<SelectPortMessages>, TrackSelectArgs>(
  'ui/TrackSelect',
  (positioner, first, emit) => {
    let args = first
    const stopped = new AbortController()
    const { signal } = stopped
    const anchored = followAnchoredPopup(positioner, first, emit)
    const find = (id: string | null) => (id === null ? null : document.getElementById(id))
    const list = find(first.listId) ?? positioner
    const arrows = followScrollArrows(
      positioner,
      {
        list,
        changed: (more) => emit(Msg.ChangedScrollArrows(more)),
        scrolled: () => emit(Msg.ScrolledByArrow()),
      },
      signal,
    )

    let over: ListOverTrigger | null = null
    let unlock = () => {}
    const leaveTrigger = () => {
      over?.undo()
      over = null
      unlock()
      unlock = () => {}
    }
    const show = () => {
      const [trigger, popup, option] = [find(args.triggerId), find(args.popupId), find(args.alignId)]
      if (args.aligned) {
        over = trigger && popup && option && layOverTrigger({ positioner, popup, list, trigger, option })
        // A missing button, popup or option ends up here as well, just like a list that couldn't
        // be laid over the button.
        if (!over) emit(Msg.FellBack())
        else if (!args.modal) unlock = lockScrollFor(positioner, false)
      }
      arrows.look()
    }

    const isOver = () => args.open && over !== null
    positioner.addEventListener(
      'scroll',
      ({ target }) => {
        // Scroll events don't bubble, so the listener captures them and also hears other scrolling
        // elements inside the positioner.
        if (target !== list) return
        if (isOver()) over?.grow()
        arrows.look()
      },
      { capture: true, passive: true, signal },
    )
    window.addEventListener('resize', () => isOver() && emit(Msg.ResizedWindow()), { signal })
    document.addEventListener(
      'focusin',
      ({ target }) => isOver() && find(args.triggerId)?.contains(target as Node) && emit(Msg.FocusedTrigger()),
      { capture: true, signal },
    )

    if (first.open) show()
    return {
      change(next, before) {
        args = next
        // Has to run before `show`, which overwrites `over` and `unlock`: what the last opening
        // set up could then no longer be undone. A mere close leaves the list where it lies, but
        // `isOver` turns false, so resizing and focus are no longer reported.
        if (!next.aligned || (next.open && !before.open)) leaveTrigger()
        anchored.change(next, before)
        if (next.open && !before.open) show()
      },
      detach() {
        stopped.abort()
        leaveTrigger()
        anchored.detach()
      },
    }
  },
)
