import { type Inputs, share, tagged } from '#platform/page/index.ts'
import type { MenuAbove, MenuOpenReason, MenuShape, Submenu, ToMenuAboveMessages } from './shape.ts'

/** What menus offer to the submenus in their popups, which report back to them. */
export const MenuAround = share<MenuAbove, Submenu | null, ToMenuAboveMessages>('Menu')
export const ToMenuAbove = tagged<ToMenuAboveMessages>()

type Props = Inputs<MenuShape>

/** The menu that a submenu belongs to. A menu may also stand in another one without being part of it. */
export const menuAbove = ({ above, parentItem }: Props): MenuAbove | null => (parentItem === undefined ? null : above)

export function isDisabled(props: Props): boolean {
  const { disabled = false, parentItem } = props
  const above = menuAbove(props)
  return disabled || (above !== null && (above.disabled || above.disabledItems.includes(parentItem!)))
}

export const opensOnHover = (props: Props): boolean => props.openOnHover ?? menuAbove(props) !== null

/** Why an open submenu can't stay so. */
export function reasonToFollow(props: Props): MenuOpenReason | null {
  const above = menuAbove(props)
  if (!props.open || !above) return null
  if (!above.open) return above.closeReason ?? 'none'
  return above.active === null || above.active === props.parentItem ? null : 'sibling-open'
}
