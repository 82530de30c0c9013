/*
 * Gives the elements that a menu opens from their attributes and event handlers. The handlers turn
 * clicks, keys, hovering and long touches into messages and leave it to the update whether the
 * menu opens, moves or closes. The parts made by one call share a counter for ids and the id of
 * the element where the menu stands. Both change while the parts are drawn, so the order of
 * drawing matters.
 */
import { type Here, Port } from '#platform/page/index.ts'
import { isRtl } from '../direction.tsx'
import { menuNavigationKeys } from '../lists/navigation.ts'
import { listTriggerAttrs, type PressRelease } from '../overlay/list-pointer.ts'
import { type Attributes, amend, presentAttr } from '../parts.ts'
import { onHover, pointerKind } from '../pointer.ts'
import { clickByMouse, followContextPress, WatchLongPress } from './context-press.ts'
import { isDisabled, menuAbove, opensOnHover } from './nesting.ts'
import { activeTrigger } from './opening.ts'
import { type MenuParts, type MenuShape, Msg, type TriggerOptions } from './shape.ts'

const HOVER_OPEN_DELAY_MS = 100
const LONG_PRESS_SIZE_PX = 10

interface TriggersHere extends Pick<Here<MenuShape>, 'model' | 'props' | 'send' | 'id'> {
  readonly popupId: string
  /** Of the element with the items. */
  readonly listId: string
  /** The values of the items, by element id. */
  readonly byEntry: ReadonlyMap<string, string>
}

/** What a menu opens from: buttons, an item of the menu above, or areas with a context menu. */
export function menuTriggers({ model, props, send, id, popupId, listId, byEntry }: TriggersHere) {
  const { open } = props
  const disabled = isDisabled(props)
  /** Where the menu stands; the first one drawn, unless more is known. */
  let active = activeTrigger(model, props)
  // Counts the elements without an id of their own, whatever their kind: a button and then an area
  // get `trigger-0` and `context-1`. It starts again with each call, so these ids last while the
  // order of drawing does.
  let drawn = 0
  const nextId = (kind: string) => id(`${kind}-${drawn++}`)

  const stateAttrs = (isOpen: boolean): Attributes => ({
    'data-popup-open': presentAttr(isOpen),
    'data-pressed': presentAttr(isOpen),
  })
  // Claims the menu for the first element that asks if none is known yet, so it may change
  // `active` as well as answer. With an open menu and buttons a and b drawn in that order, a is
  // then open and b isn't.
  const isOpenAt = (triggerId: string) => {
    active ??= triggerId
    return open && active === triggerId
  }
  // `TrackMenu` finds the buttons of this menu by `data-menu-trigger`, so that a press on another
  // one moves the menu instead of closing it.
  const buttonAttrs = (triggerId: string): Attributes => {
    const isOpen = isOpenAt(triggerId)
    return {
      ...stateAttrs(isOpen),
      'data-menu-trigger': popupId,
      'aria-haspopup': 'menu',
      'aria-expanded': isOpen ? 'true' : 'false',
      'aria-controls': isOpen ? listId : undefined,
    }
  }
  const hoverAttrs = (triggerId: string, options: TriggerOptions) => {
    // A 0 counts as given: with 0 in the options and 300 in the props, the wait is 0 ms.
    const delay = options.delay ?? props.delay ?? HOVER_OPEN_DELAY_MS
    const closeDelay = options.closeDelay ?? props.closeDelay ?? 0
    return onHover(
      () => send(Msg.EnteredTrigger({ trigger: { id: triggerId, delay, closeDelay } })),
      () => send(Msg.LeftTrigger()),
    )
  }

  const released = (release: PressRelease) => {
    const { value: entry } = release
    // null means that the press ended on no item, undefined that it ended on one this menu doesn't
    // know; the two part ways below.
    const value = entry === null ? null : byEntry.get(entry)
    if (value !== undefined) send(Msg.ReleasedPress({ release: { ...release, value } }))
    else clickByMouse(document.getElementById(entry ?? '')) // it belongs to a submenu
  }

  const parts: Pick<MenuParts, 'trigger' | 'submenuTrigger' | 'contextTrigger'> = {
    trigger: (button, options = {}) =>
      amend(button, (own) => {
        const triggerId = own.id ?? nextId('trigger')
        const isOff = disabled || own.disabled
        return {
          ...buttonAttrs(triggerId),
          id: triggerId,
          type: 'button',
          disabled: isOff,
          'data-disabled': presentAttr(isOff),
          ...listTriggerAttrs(popupId, (by) => send(Msg.PressedTrigger({ triggerId, by })), released),
          ...((options.openOnHover ?? opensOnHover(props)) && hoverAttrs(triggerId, options)),
          // Enter and Space are left out because the browser turns them into a click on a button.
          onKeyDown: (event: KeyboardEvent) => {
            if (event.defaultPrevented || event.isComposing || !/^Arrow(Up|Down)$/.test(event.key)) return
            event.preventDefault()
            send(Msg.PressedTriggerKey({ triggerId, key: event.key }))
          },
        }
      }),

    submenuTrigger: (item) => {
      const above = menuAbove(props)
      if (!above) throw new Error("Menu: submenuTrigger is for a Menu drawn inside another Menu's popup")
      const onHoverToo = opensOnHover(props)
      return amend(item, (own) => {
        const triggerId = own.id ?? nextId('submenu')
        return {
          ...buttonAttrs(triggerId),
          ...(onHoverToo && hoverAttrs(triggerId, {})),
          // While the menu is open and opens by hovering, a mouse press sends nothing. A touch
          // still does, and so does a press where hovering is off.
          onClick: (event: MouseEvent) => {
            const by = pointerKind((event as PointerEvent).pointerType)
            if (by === 'keyboard') send(Msg.PressedTriggerKey({ triggerId, key: 'Enter' }))
            // What the pointer has opened by resting on it doesn't close when it is pressed as well.
            else if (!open || by === 'touch' || !onHoverToo) send(Msg.PressedTrigger({ triggerId, by }))
          },
          onKeyDown: (event: KeyboardEvent) => {
            // The item lies in the menu above, so that menu's orientation decides which arrow
            // leads inwards.
            const { open: inwards } = menuNavigationKeys(above.orientation, isRtl(event.currentTarget as Element))
            if (event.defaultPrevented || event.isComposing || ![inwards, 'Enter', ' '].includes(event.key)) return
            event.preventDefault()
            send(Msg.PressedTriggerKey({ triggerId, key: event.key }))
          },
        }
      })
    },

    contextTrigger: (area) => {
      // Filled in while the area is amended; the long touch, which is handled outside that
      // callback, reads it later.
      let triggerId = ''
      const amended = amend(area, (own) => {
        triggerId = own.id ?? nextId('context')
        return {
          ...stateAttrs(isOpenAt(triggerId)),
          id: triggerId,
          'data-menu-context': popupId,
          style: '-webkit-touch-callout:none',
          ...(!disabled && own.tabIndex === undefined && { tabIndex: 0 }),
          onContextMenu: (event: MouseEvent) => {
            // An area within another context area gets the event first, and the outer one then
            // finds it prevented.
            if (event.defaultPrevented || disabled) return
            event.preventDefault()
            const { clientX: x, clientY: y } = event
            const by = pointerKind((event as PointerEvent).pointerType ?? 'mouse')
            // A key has no place on the page, and 0, 0 is taken to mean the same; x 0 with y 40 is
            // still a point.
            const hasPoint = by !== 'keyboard' && (x !== 0 || y !== 0)
            send(Msg.PressedContextTrigger({ triggerId, by, point: hasPoint ? { x, y, width: 0, height: 0 } : null }))
            followContextPress(event, popupId, (outside) => send(Msg.ReleasedContextPointer({ outside })))
          },
          onKeyDown: (event: KeyboardEvent) => {
            const asks = event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)
            if (!asks || event.defaultPrevented || disabled) return
            event.preventDefault()
            send(Msg.PressedContextTrigger({ triggerId, by: 'keyboard', point: null }))
          },
        }
      })
      const size = { width: LONG_PRESS_SIZE_PX, height: LONG_PRESS_SIZE_PX }
      // The `Port` stands in the area's place among its siblings, so it takes over the area's key.
      return (
        <Port
          key={area.key}
          of={WatchLongPress}
          on={(at) => send(Msg.PressedContextTrigger({ triggerId, by: 'touch', point: { ...at, ...size } }))}
        >
          {amended}
        </Port>
      )
    },
  }
  return {
    parts,
    /** The element id of the one where the menu stands; asked for when all are drawn. */
    active: () => active ?? '',
  }
}
