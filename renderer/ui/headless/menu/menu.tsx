import { component, Port } from '#platform/page/index.ts'
import { isRtl } from '../direction.tsx'
import { isTypeaheadKey } from '../lists/typeahead.ts'
import { listPopupAttrs, listTriggerAttrs } from '../overlay/list-pointer.ts'
import { closedListPopup, listPopup } from '../overlay/list-popup.tsx'
import { amend, labelledByFallback, presentAttr, withDefaultAttrs } from '../parts.ts'
import { onHover } from '../pointer.ts'
import { type MenuShape, Msg } from './shape.ts'
import { TrackMenu } from './track-menu.ts'
import { menuHandlers } from './update.ts'

/** A button with a popup of things to do. */
export const Menu = component<MenuShape>('Menu', {
  init: () => ({ ...closedListPopup, openReason: null, openedAt: 0, instant: null }),
  update: menuHandlers,
  view: ({ model, props, send, id }) => {
    const { open, items, disabled = false, orientation } = props
    const popupId = props.id ?? id('popup')
    const byHover = model.openReason === 'trigger-hover'
    const list = listPopup({ model, props, id, popupId, orientation, byHover })
    const byValue = new Map(items.map((item) => [item.value, item]))
    const instant = { 'data-instant': model.instant ?? undefined }
    let triggerId = id('trigger')

    return props.children({
      ...list.parts,
      trigger: (button) =>
        amend(button, (own) => {
          triggerId = own.id ?? triggerId
          const isDisabled = disabled || own.disabled
          return {
            id: triggerId,
            type: 'button',
            disabled: isDisabled,
            'aria-haspopup': 'menu',
            'aria-expanded': open ? 'true' : 'false',
            'aria-controls': open ? popupId : undefined,
            'data-popup-open': presentAttr(open),
            'data-pressed': presentAttr(open),
            'data-disabled': presentAttr(isDisabled),
            ...listTriggerAttrs(
              popupId,
              (by) => send(Msg.PressedTrigger({ by })),
              (release) => send(Msg.ReleasedPress({ release })),
            ),
            ...(props.openOnHover &&
              onHover(
                () => send(Msg.EnteredTrigger()),
                () => send(Msg.LeftTrigger()),
              )),
            onKeyDown: (event: KeyboardEvent) => {
              if (event.defaultPrevented || event.isComposing || !/^Arrow(Up|Down)$/.test(event.key)) return
              event.preventDefault()
              send(Msg.PressedTriggerKey({ key: event.key }))
            },
          }
        }),
      positioner: (element) =>
        list.parts.mounted ? (
          <Port
            key={element.key}
            of={TrackMenu}
            args={{ ...list.args(triggerId), closesOnLeave: open && byHover }}
            on={send}
          >
            {amend(list.positioner(element), () => instant)}
          </Port>
        ) : null,
      popup: (element) =>
        amend(element, (own) => ({
          ...list.popupAttrs,
          ...instant,
          ...labelledByFallback(own, triggerId),
          role: 'menu',
          'aria-orientation': orientation === 'horizontal' ? orientation : undefined,
          ...listPopupAttrs(
            model.active,
            (value) => send(Msg.PointedAt({ value })),
            (value, by) => send(Msg.ClickedItem({ value, by })),
          ),
          onKeyDown: (event: KeyboardEvent) => {
            if (event.defaultPrevented || event.isComposing || !isMenuKey(event)) return
            event.preventDefault()
            send(Msg.PressedKey({ key: event.key, rtl: isRtl(event.currentTarget as Element) }))
          },
          onKeyUp: ({ key }: KeyboardEvent) => {
            if (key === ' ') send(Msg.ReleasedSpace())
          },
        })),
      item: (element, value) => {
        const item = byValue.get(value)
        if (!item) throw new Error(`Menu: no item in the items prop has the value "${value}"`)
        return amend(element, (own) => ({
          ...list.itemAttrs(value, item.disabled),
          ...withDefaultAttrs(own, { role: 'menuitem' }),
        }))
      },
    })
  },
})

const isMenuKey = (event: KeyboardEvent) =>
  /^(Arrow(Up|Down|Left|Right)|Home|End|Enter)$/.test(event.key) || isTypeaheadKey(event)
