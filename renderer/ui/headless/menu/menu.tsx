/*
 * Draws a menu and ties its parts to the model. On each render the view works out which items are
 * shown and highlighted, then hands the caller functions that add attributes and listeners to the
 * caller's own elements; the listeners send messages to the handlers. Whether it is open is up to
 * the owner, through the `open` prop. Menus in its popup read its state through `MenuAround` and
 * report back their item and whether they are open.
 */
import type { ComponentChildren } from 'preact'
import { component, once, Port } from '#platform/page/index.ts'
import { listPopupAttrs } from '../overlay/list-pointer.ts'
import { closedListPopup, type ListPopupProps, listPopup } from '../overlay/list-popup.tsx'
import {
  type Attributes,
  amend,
  labelledByFallback,
  type OwnAttributes,
  presentAttr,
  withDefaultAttrs,
} from '../parts.ts'
import { filterParts, shownItems } from './filter.tsx'
import { isDisabled, MenuAround, menuAbove, reasonToFollow } from './nesting.ts'
import type { Model, Props } from './opening.ts'
import { POPUP, popupKeyAttrs } from './popup-keys.ts'
import { type MenuItem, type MenuShape, Msg, type Submenu } from './shape.ts'
import { TrackMenu } from './track-menu.ts'
import { waitForPointer } from './trigger-handlers.ts'
import { menuTriggers } from './trigger-parts.tsx'
import { menuHandlers } from './update.ts'
import './menu.css'

/** A button with a popup of things to do, or several such buttons, an item of another menu, or an area of the page. */
export const Menu = component<MenuShape>('Menu', {
  init: () => ({
    ...closedListPopup,
    openReason: null,
    closeReason: null,
    openedAt: 0,
    instant: null,
    triggerId: null,
    hovered: null,
    closeDelay: 0,
    isPointerAway: false,
    context: null,
    submenus: [],
  }),
  reads: { above: MenuAround },
  reports: [[MenuAround, (_, { parentItem: item, open }) => (item === undefined ? null : { item, open })]],
  shares: {
    as: MenuAround,
    // `closeReason` becomes the reason of a submenu that closes along with this menu, and `active`
    // tells an open one that the highlight has moved to another item. `topLayer` is handed down
    // the chain until a menu sets its own.
    value: ({ active, closeReason }, props) => ({
      open: props.open,
      closeReason,
      active,
      orientation: props.orientation ?? 'vertical',
      topLayer: props.topLayer ?? menuAbove(props)?.topLayer ?? true,
      disabled: isDisabled(props),
      disabledItems: props.items.filter(({ disabled }) => disabled).map(({ value }) => value),
    }),
    // A menu that merely stands in the popup, without a `parentItem`, reports null and is dropped
    // here.
    collect: (submenus: ReadonlyArray<Submenu | null>) =>
      Msg.ChangedSubmenus({ submenus: submenus.filter((submenu) => submenu !== null) }),
  },
  subscriptions: (model, props) => {
    // With the submenu of item `a` open, highlighting `b` in the menu above gives `sibling-open`;
    // no highlight at all lets it stay. The reason is part of the key below, so another reason
    // makes another subscription.
    const reason = reasonToFollow(props)
    return [
      ...waitForPointer(model, props),
      reason !== null && once(`ui/Menu/LeftByMenuAbove:${reason}`, Msg.LeftByMenuAbove({ reason })),
    ]
  },
  update: menuHandlers,
  view: ({ model, props, send, id }) => {
    const { open, items, orientation, query } = props
    const above = menuAbove(props)
    const popupId = props.id ?? id('popup')
    const fieldId = id('input')
    const byHover = model.openReason === 'trigger-hover'
    const list = listPopup({ model, props: placedProps(model, props), id, popupId, orientation, byHover })

    const byValue = new Map(items.map((item) => [item.value, item]))
    // The caller may only draw values that are in `items`; a mistyped one fails at once instead of
    // giving a dead entry.
    const itemOf = (value: string) => {
      const item = byValue.get(value)
      if (!item) throw new Error(`Menu: no item in the items prop has the value "${value}"`)
      return item
    }
    // Holds the item objects themselves, so `shownItems` has to return those of `items` and not
    // copies.
    const shown = new Set(shownItems(props))
    // A query of blanks counts as none: with `"  "` this stays false even if no item is shown.
    const nothingMatches = !!query?.trim() && shown.size === 0
    // Submenus lie in the popup too, so entries are told apart by their element ids.
    const entryId = (value: string) => id(`item-${value}`)
    const byEntry = new Map(items.map(({ value }) => [entryId(value), value]))
    const active = model.active === null ? undefined : byValue.get(model.active)
    // The model may still hold an active value while the menu is closed or the filter hides that
    // item; neither may be pointed to as highlighted.
    const highlighted = open && active && shown.has(active) ? entryId(active.value) : undefined

    // Without a query the popup itself is the list. With one the list is an element of its own:
    // popup `m` has the list `m-list`.
    const listId = query === undefined ? popupId : `${popupId}-list`
    const triggers = menuTriggers({ model, props, send, id, popupId, listId, byEntry })
    const instant = { 'data-instant': model.instant ?? undefined }
    // The browser's own menu must not come up above this one.
    const contextAttrs = model.context ? { onContextMenu: (event: Event) => event.preventDefault() } : {}
    // Set as the caller calls `list` and `input`, and read by `popup` and `positioner`. This works
    // because inner parts are arguments of the outer ones and so run first; a field made after its
    // popup would be missed.
    let hasList = false
    let hasField = false
    const menuAttrs = (own: OwnAttributes): Attributes => ({
      role: 'menu',
      'aria-orientation': orientation === 'horizontal' ? orientation : undefined,
      ...(!model.context && labelledByFallback(own, triggers.active())),
    })
    const filter = filterParts({ model, props, send, fieldId, listId, highlighted, nothingMatches })

    return props.children({
      ...list.parts,
      ...triggers.parts,
      ...filter,
      nested: above !== null,
      nothingMatches,
      // Has to come after the spread of `filter`, whose `input` it replaces to note that there is
      // a field.
      input: (field) => {
        hasField = true
        return filter.input(field)
      },
      backdrop: (element) => amend(list.parts.backdrop(element), () => contextAttrs),
      positioner: (element) => {
        if (!list.parts.mounted) return null
        // Asked here and not at the top of the view, since the caller makes the buttons before
        // this part.
        const args = list.args(triggers.active())
        // A submenu takes the focus only if a key opened it or it has a filter field; opened by
        // the pointer, it leaves the focus where it is. The element's key is repeated on the port,
        // which is now the outermost node.
        return (
          <Port
            key={element.key}
            of={TrackMenu}
            args={{
              ...args,
              takesFocus: args.takesFocus && (!above || hasField || args.openMethod === 'keyboard'),
              followsPointer: open && (byHover || above !== null),
              isSubmenu: above !== null,
              isContext: model.context !== null,
              fieldId: hasField ? fieldId : null,
            }}
            on={send}
          >
            {amend(list.positioner(element), () => ({ ...instant, ...contextAttrs }))}
          </Port>
        )
      },
      // With a list or field inside, the popup gives up the role `menu`, which `list` puts on its
      // own element.
      popup: (element) =>
        amend(element, (own) => ({
          ...list.popupAttrs,
          ...instant,
          [POPUP]: '',
          'data-nested': presentAttr(above !== null),
          'data-menu-filtered': presentAttr(!!query?.trim()),
          ...(hasList || hasField ? { role: 'presentation' } : menuAttrs(own)),
          ...listPopupAttrs(
            highlighted ?? null,
            (entry) => {
              // A null entry passes through and is sent as null. An id that isn't in the map, as
              // that of a submenu's entry, gives undefined and is ignored.
              const value = entry && byEntry.get(entry)
              if (value !== undefined) send(Msg.PointedAt({ value }))
            },
            (entry, by) => {
              const value = byEntry.get(entry)
              if (value !== undefined) send(Msg.ClickedItem({ value, by }))
            },
          ),
          ...popupKeyAttrs({
            orientation,
            outerOrientation: above?.orientation,
            highlighted,
            fieldId: hasField ? fieldId : null,
            pressed: (key, rtl) => send(Msg.PressedKey({ key, rtl })),
            releasedSpace: () => send(Msg.ReleasedSpace()),
          }),
        })),
      list: (element) => {
        // Must be set before `popup` builds its attributes, or two nested elements would both
        // claim to be the menu.
        hasList = true
        return amend(element, (own) => ({ ...menuAttrs(own), id: listId, tabIndex: -1 }))
      },
      viewport: (element) => {
        // Used as the key of the inner element, so content is mounted anew when the menu moves to
        // another button, rather than patched.
        const triggerId = triggers.active()
        return amend(element, ({ children }) => ({
          'data-menu-viewport': '',
          ...instant,
          children: (
            <div key={triggerId} data-current="">
              {children as ComponentChildren}
            </div>
          ),
        }))
      },
      item: (element, value) => {
        const item = itemOf(value)
        // Items that the filter hides stay in the document; the inline style holds even where a
        // style sheet sets another `display`. A disabled link needs its click cancelled because an
        // `a` element has no disabled state. With a query, the items stay out of the Tab order.
        return amend(element, (own) => ({
          ...list.itemAttrs(value, item.disabled),
          'data-value': entryId(value),
          ...withDefaultAttrs(own, { role: roles[item.kind ?? 'item'] }),
          ...checkedAttrs(item),
          ...(query !== undefined && { tabIndex: -1 }),
          ...(!shown.has(item) && { hidden: true, style: 'display:none' }),
          ...(item.kind === 'link' && item.disabled && { onClick: (event: Event) => event.preventDefault() }),
        }))
      },
      itemIndicator: (element, value, keepMounted = false) => {
        const item = itemOf(value)
        // With `keepMounted`, an unchecked one is drawn too and carries `data-unchecked`.
        if (!item.checked && !keepMounted) return null
        const disabled = { 'data-disabled': presentAttr(item.disabled) }
        // Hidden from screen readers, as the item's own `aria-checked` already says it.
        return amend(element, () => ({ 'aria-hidden': 'true', ...checkedAttrs(item), ...disabled }))
      },
      radioGroup: (element) =>
        amend(element, () => ({ role: 'group', 'data-disabled': presentAttr(isDisabled(props)) })),
    })
  },
})

const roles = {
  item: 'menuitem',
  link: 'menuitem',
  checkbox: 'menuitemcheckbox',
  radio: 'menuitemradio',
} as const

/**
 * A checkbox or radio item without `checked` counts as unchecked, so it still says `false`. Plain
 * items and links get nothing, even if `checked` is set.
 */
const checkedAttrs = ({ kind, checked = false }: MenuItem): Attributes =>
  kind === 'checkbox' || kind === 'radio'
    ? {
        'aria-checked': checked ? 'true' : 'false',
        'data-checked': presentAttr(checked),
        'data-unchecked': presentAttr(!checked),
      }
    : {}

/** The props of a menu with what submenus and context menus do differently, unless their owner says otherwise. */
function placedProps({ context }: Model, props: Props): ListPopupProps {
  // Tested before the context, so a submenu is placed as one in either case. `modal` is false
  // whatever its owner passes; the other values are mere defaults.
  const above = menuAbove(props)
  const { side, align, sideOffset, alignOffset, collisionAvoidance: avoid, topLayer } = props
  if (above) {
    return {
      ...props,
      modal: false,
      topLayer: topLayer ?? above.topLayer,
      side: side ?? 'inline-end',
      align: align ?? 'start',
      collisionAvoidance: avoid ?? { fallbackAxisSide: 'end' },
    }
  }
  if (!context) return props

  // It begins just beside the pointer, so that the press that has opened it ends on no item.
  const isAtPointer = context.point !== null && side === undefined && align !== 'center'
  // At the edge of the window it moves over the point, as the menus of the system do.
  const slides = avoid?.side !== 'flip'
  // Opened at a point with nothing else set, it gets `start`, -5 and 2, and shifts at the edge.
  // Opened by key, without a point, it stands at the anchor with both offsets 0. An offset of 0
  // from the owner is kept, as `??` replaces only what is missing. The owner's `avoid` is spread
  // last and wins; with `flip` it is used as it stands, and `sticky` defaults to false.
  return {
    ...props,
    modal: true,
    anchor: context.point ?? props.anchor,
    align: align ?? 'start',
    sideOffset: sideOffset ?? (isAtPointer ? -5 : 0),
    alignOffset: alignOffset ?? (isAtPointer ? 2 : 0),
    arrowPadding: props.arrowPadding ?? 0,
    positionMethod: props.positionMethod ?? (topLayer === false ? 'absolute' : 'fixed'),
    sticky: props.sticky ?? slides,
    collisionAvoidance: slides ? { side: 'shift', fallbackAxisSide: 'none', ...avoid } : avoid,
  }
}
