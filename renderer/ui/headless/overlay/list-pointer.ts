import { releasedOutside } from '../outside-interaction.ts'
import type { Attributes } from '../parts.ts'
import { hoverOnly, type InteractionType, pointerKind, pressType } from '../pointer.ts'

/** How pointers open a popup with a list and choose in it. The entries of the list carry `data-value`. */

/** How the press has ended that opened the popup. */
export interface PressRelease {
  /** The entry on which the button came up. */
  readonly value: string | null
  /** Neither in the popup nor on the button that opens it. */
  readonly outside: boolean
  readonly heldMs: number
  /** Up or down, in pixels. */
  readonly moved: number
}

/**
 * The attributes of the button. With a mouse, the popup is there as soon as the button is down, so that one press can open
 * it, choose and close it; fingers and keys open it with the click.
 */
export const listTriggerAttrs = (
  popupId: string,
  pressed: (by: InteractionType) => void,
  released: (release: PressRelease) => void,
): Attributes => ({
  onMouseDown: (press: MouseEvent) => {
    const by = pressType(press)
    if (press.defaultPrevented || press.button !== 0 || by === 'touch') return
    press.preventDefault() // else the button would take the focus from the popup
    const trigger = press.currentTarget as Element
    const end = (release: MouseEvent) => released(describeRelease(press, release, trigger, popupId))
    document.addEventListener('mouseup', end, { once: true })
    pressed(by)
  },
  onClick: (event: MouseEvent) => {
    const by = clickType(event)
    if (!event.defaultPrevented && (by === 'keyboard' || by === 'touch')) pressed(by)
  },
})

/** The attributes of the popup. */
export const listPopupAttrs = (
  highlighted: string | null,
  pointedAt: (value: string | null) => void,
  clicked: (value: string, by: InteractionType) => void,
): Attributes => ({
  // Only a pointer that moves highlights, not one under which the list scrolls.
  onPointerMove: hoverOnly((event) => {
    const value = entryAt(event)
    if (value !== highlighted) pointedAt(value)
  }),
  onPointerLeave: hoverOnly(() => pointedAt(null)),
  onClick: (event: MouseEvent) => {
    const value = entryAt(event)
    if (value !== null && !event.defaultPrevented) clicked(value, clickType(event))
  },
})

const clickType = (event: MouseEvent) => pointerKind((event as PointerEvent).pointerType)

const entryAt = ({ target }: Event): string | null =>
  (target as Element).closest<HTMLElement>('[data-value]')?.dataset.value ?? null

function describeRelease(press: MouseEvent, release: MouseEvent, trigger: Element, popupId: string): PressRelease {
  const popup = document.getElementById(popupId)
  const isInPopup = (node: Node) => popup?.contains(node) === true
  return {
    value: isInPopup(release.target as Node) ? entryAt(release) : null,
    outside: releasedOutside(release, (node) => trigger.contains(node) || isInPopup(node), trigger),
    heldMs: release.timeStamp - press.timeStamp,
    moved: Math.abs(release.clientY - press.clientY),
  }
}
