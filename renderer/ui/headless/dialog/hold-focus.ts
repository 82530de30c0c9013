import { afterDraw } from '#platform/page/index.ts'
import { type FocusRing, focusElement, focusVisibleFor, focusVisibleForField } from '../document/focus.ts'
import { restoreFinalFocus, watchFocusReturn } from '../document/focus-return.ts'
import { documentActiveElement, isHtmlElement } from '../document/nodes.ts'
import { isShownAndEnabled, tabbableElements } from '../document/tabbable.ts'
import { isTopmostHoldingFocus, isTopmostOverlay } from '../overlay/layers.ts'
import { isBlocked } from '../overlay/page-hiding.ts'
import type { TrackDialogArgs } from './track-dialog.ts'

/** Elements outside that had the focus while the dialog was open; it may have to go back to one of them. */
const REMEMBERED_OUTSIDE = 20

/**
 * The focus moves into a dialog, stays there and goes back in the end. What closes gives it back while the page is drawn;
 * what opens takes it afterwards. So a dialog that a menu has opened knows the menu's button.
 */
export function holdFocus(portal: HTMLElement, popup: HTMLElement, args: () => TrackDialogArgs, signal: AbortSignal) {
  let ring: FocusRing
  /** Where the focus goes in the end, the best place first. */
  let returns: () => ReadonlyArray<Element | null> = () => []
  let lastInside: HTMLElement | null = null
  let outside: ReadonlyArray<HTMLElement> = []

  const focused = () => documentActiveElement(document)
  const hasLostFocus = () => focused() === null || focused() === document.body
  const isOurs = () =>
    args().open && (args().modality === false ? isTopmostOverlay(portal) : isTopmostHoldingFocus(portal))

  const followFocus = ({ target }: FocusEvent) => {
    if (!args().open || !isHtmlElement(target)) return
    if (portal.contains(target)) lastInside = target
    else if (isBlocked(target)) focusFirst([lastInside ?? popup, popup], ring)
    else outside = [target, ...outside].slice(0, REMEMBERED_OUTSIDE)
  }
  document.addEventListener('focusin', followFocus, { capture: true, signal })

  const turnAround = (event: KeyboardEvent) => {
    const { key, defaultPrevented, altKey, ctrlKey, metaKey } = event
    if (key !== 'Tab' || defaultPrevented || altKey || ctrlKey || metaKey || !isOurs()) return
    const { modality } = args()
    const now = focused()
    if (modality === false || (modality !== true && !hasLostFocus() && !portal.contains(now))) return
    const stops = tabbableElements(popup)
    const isAtEnd = now === (event.shiftKey ? stops[0] : stops.at(-1)) || (event.shiftKey && now === popup)
    if (stops.length > 0 && popup.contains(now) && !isAtEnd) return
    event.preventDefault()
    focusFirst([...(event.shiftKey ? stops.toReversed() : stops), popup], true)
  }
  document.addEventListener('keydown', turnAround, { signal })

  // When the focused element is removed, hidden or disabled, nobody is told, and the browser takes the focus only later.
  const findLostFocus = () =>
    requestAnimationFrame(() => {
      if (!isOurs() || !lastInside || isShownAndEnabled(lastInside)) return
      if (hasLostFocus() || focused() === lastInside) focusElement(popup, ring)
    })
  const observer = new MutationObserver(findLostFocus)
  observer.observe(portal, {
    childList: true,
    subtree: true,
    attributeFilter: ['class', 'style', 'hidden', 'disabled'],
  })
  signal.addEventListener('abort', () => observer.disconnect())

  const moveIn = () => {
    const { openMethod, initialFocus } = args()
    if (!isOurs() || (popup.contains(focused()) && focused() !== popup)) return // its owner has chosen
    const wished = initialFocus ? portal.querySelectorAll<HTMLElement>('[autofocus]') : []
    // A field would bring up the keyboard of a phone.
    const stops = initialFocus && openMethod !== 'touch' ? tabbableElements(popup) : []
    focusFirst([...wished, ...stops, popup], ring)
  }

  return {
    /** Before the dialog puts the page out of reach. */
    remember() {
      const previous = focused()
      const { triggerId, openMethod } = args()
      ring = focusVisibleFor(openMethod, previous)
      outside = []
      const watcher = previous && watchFocusReturn(previous)
      const trigger = triggerId === null ? null : document.getElementById(triggerId)
      returns = () => [trigger, previous === document.body ? null : previous, ...(watcher?.backs ?? []), ...outside]
      afterDraw(() => watcher?.stop())
    },
    moveIn: () => afterDraw(moveIn),
    moveBack,
    moveBackOnceGone: () => afterDraw(moveBack),
  }

  function moveBack() {
    const { popupId: overlayId, finalFocus, closeMethod: method, closedFromOutside } = args()
    const isHere = hasLostFocus() || portal.contains(focused())
    if (!finalFocus) {
      if (isHere) (focused() as HTMLElement | null)?.blur()
      return
    }
    if (!isHere && closedFromOutside) return
    const candidates = returns().filter((element) => isHtmlElement(element))
    const fallback = candidates.find(isShownAndEnabled) ?? candidates.find(({ isConnected }) => isConnected) ?? null
    restoreFinalFocus({ root: document, overlayId, fallback, force: isHere, method })
  }
}

/** Focuses the first of the elements that lets itself be focused. */
function focusFirst(elements: ReadonlyArray<HTMLElement>, ring: FocusRing): void {
  for (const element of elements) {
    focusElement(element, focusVisibleForField(element, ring))
    if (element.matches(':focus, :focus-within')) return
  }
}
