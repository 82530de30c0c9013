import { isRtl } from '../direction.tsx'
import { menuNavigationKeys, type Orientation } from '../lists/navigation.ts'
import { isTypeaheadKey } from '../lists/typeahead.ts'
import type { Attributes } from '../parts.ts'

interface PopupKeys {
  readonly orientation: Orientation | undefined
  /** Of the menu above. */
  readonly outerOrientation: Orientation | undefined
  /** The element id of the highlighted item. */
  readonly highlighted: string | undefined
  /** The element id of the filter field. */
  readonly fieldId: string | null
  readonly pressed: (key: string, rtl: boolean) => void
  readonly releasedSpace: () => void
}

/** Marks a menu's popup, so that it can tell its own events from those of the submenus in it. */
export const POPUP = 'data-menu-popup'

/** The attributes with which a popup hears keys. */
export const popupKeyAttrs = (keys: PopupKeys): Attributes => ({
  onKeyDown: (event: KeyboardEvent) => {
    const [popup, target] = [event.currentTarget as Element, event.target as Element]
    if (event.defaultPrevented || event.isComposing || target.closest(`[${POPUP}]`) !== popup) return
    const rtl = isRtl(popup)
    const field = target.id === keys.fieldId ? (target as HTMLInputElement) : null
    if (!(field ? isForList(event, field, keys, rtl) : isMenuKey(event))) return
    event.preventDefault()
    const item = field && keys.highlighted && document.getElementById(keys.highlighted)
    if (item && (event.key === 'Enter' || event.key === ' ')) item.click()
    else if (item && event.key === menuNavigationKeys(keys.orientation ?? 'vertical', rtl).open) {
      // The submenu listens there.
      item.dispatchEvent(new KeyboardEvent('keydown', { key: event.key, bubbles: true, cancelable: true }))
    } else keys.pressed(event.key, rtl)
  },
  onKeyUp: ({ key }: KeyboardEvent) => {
    if (key === ' ') keys.releasedSpace()
  },
})

/** The browser itself follows a link. */
const isMenuKey = (event: KeyboardEvent) =>
  event.key === 'Enter'
    ? !(event.target as Element).matches('a[href]')
    : /^(Arrow(Up|Down|Left|Right)|Home|End)$/.test(event.key) || isTypeaheadKey(event)

/** Whether a key pressed in the filter field is meant for the items; all others edit the text. */
function isForList(event: KeyboardEvent, field: HTMLInputElement, keys: PopupKeys, rtl: boolean): boolean {
  const { key, altKey, ctrlKey, metaKey, shiftKey } = event
  const { orientation = 'vertical', outerOrientation, highlighted } = keys
  const { value, selectionStart, selectionEnd } = field
  const isHighlighted = highlighted !== undefined
  if (key === 'Enter') return isHighlighted
  if (altKey || ctrlKey || metaKey || shiftKey) return false
  if (key === ' ' || key === 'Home' || key === 'End') return isHighlighted && value === ''

  const { next, previous, open } = menuNavigationKeys(orientation, rtl)
  if (key === next || key === previous) return orientation === 'vertical' || isHighlighted || value === ''
  const caretAt = (place: number) => selectionStart === place && selectionEnd === place
  if (outerOrientation && key === menuNavigationKeys(outerOrientation, rtl).close) return caretAt(0)
  const hasSubmenu = isHighlighted && document.getElementById(highlighted)?.ariaHasPopup === 'menu'
  return key === open && hasSubmenu && caretAt(value.length)
}
