/*
 * Draws a button with a menu of items and tells its owner which was picked. Whether it is open is
 * kept here: Menu asks to open, to close or to pick, this is sent as a message, and `update`
 * answers with the new state. The items and their ticks come from the owner, so a pick changes no
 * tick by itself. `overflowMenu` wraps the same component as a small icon button and hands on the
 * bare value.
 */
import type { VNode } from 'preact'
import { component, set, tagged } from '#platform/page/index.ts'
import { Menu } from '../headless/menu/menu.tsx'
import { isStrayClose } from '../headless/window-focus.ts'
import { Icon } from '../icons/icon.tsx'
import type { IconName } from '../icons/icon-paths.ts'
import { buttonAttrs } from '../primitives/button.tsx'
import type { ControlColor, ControlSize, ControlVariant } from '../tokens/controls.ts'

export interface MenuItemSpec {
  /**
   * Also the key of the item, and with `sep-` before it that of its separator, so no two items of
   * a menu may share it.
   */
  readonly value: string
  readonly label: string
  readonly icon?: IconName
  /** A short text at the end of the item. */
  readonly detail?: string
  /**
   * Left out, the item is a plain one; true or false makes it a `menuitemcheckbox`, so false isn't
   * the same as nothing.
   */
  readonly checked?: boolean
  /**
   * Adds a class and nothing else; the item is picked like the others.
   */
  readonly danger?: boolean
  readonly disabled?: boolean
  readonly separatorBefore?: boolean
  readonly testId?: string
}

interface DropdownMenuShape {
  props: {
    /** The button's text, or its name when it is an icon alone. */
    triggerLabel: string
    items: ReadonlyArray<MenuItemSpec>
    /**
     * Stands before the text, or alone with `iconOnly`, where three dots are the default.
     */
    triggerIcon?: IconName
    triggerColor?: ControlColor
    triggerVariant?: ControlVariant
    triggerSize?: ControlSize
    /**
     * `triggerLabel` becomes the `aria-label` then, and the arrow at the end is left out.
     */
    iconOnly?: boolean
    side?: 'bottom' | 'top'
    align?: 'start' | 'end'
    disabled?: boolean
    testId?: string
  }
  /**
   * Starts closed, and isn't a prop: an owner can't open the menu from outside.
   */
  model: { open: boolean }
  /**
   * `RequestedClose` isn't sent when isStrayClose says yes to the reason, so the menu stays open
   * then.
   */
  messages: { RequestedOpen: {}; RequestedClose: {}; PickedItem: { value: string } }
  /**
   * Reaches the owner through `onPicked`.
   */
  events: { Picked: { value: string } }
}
const Msg = tagged<DropdownMenuShape['messages']>()
/**
 * Hides the browser's own `Event` from the code here.
 */
const Event = tagged<DropdownMenuShape['events']>()

/** A button that opens a list of things to do. */
export const DropdownMenu = component<DropdownMenuShape>('DropdownMenu', {
  init: () => ({ open: false }),
  update: {
    RequestedOpen: (model) => set(model, { open: true }),
    RequestedClose: (model) => set(model, { open: false }),
    // One step closes the menu and tells the owner, also when the item was checked before, since
    // nothing is compared.
    PickedItem: (model, { value }) => [set(model, { open: false }), Event.Picked({ value })],
  },
  view: ({ model, props, send }) => {
    // `iconOnly` must stand before `triggerIcon`, whose default reads it. An icon that is passed
    // in wins over the three dots, and a button with text has none unless it is given.
    const { triggerLabel, items, iconOnly, triggerIcon = iconOnly ? 'more-horizontal' : undefined } = props
    return (
      <Menu
        open={model.open}
        items={items.map(({ value, label, disabled }) => ({ value, label, disabled }))}
        side={props.side}
        align={props.align ?? 'start'}
        sideOffset={4}
        disabled={props.disabled}
        onRequestedOpen={() => send(Msg.RequestedOpen())}
        onRequestedClose={({ reason }) => isStrayClose(reason) || send(Msg.RequestedClose())}
        onPicked={({ value }) => send(Msg.PickedItem({ value }))}
      >
        {(menu) => (
          <div class="inline-block">
            {menu.trigger(
              <button
                {...buttonAttrs({
                  color: props.triggerColor ?? 'secondary',
                  variant: props.triggerVariant ?? 'outline',
                  size: props.triggerSize ?? 'sm',
                  uniform: iconOnly,
                })}
                aria-label={iconOnly ? triggerLabel : undefined}
                data-testid={props.testId}
              >
                <span class="vx-btn-inner">
                  {triggerIcon && <Icon name={triggerIcon} size={14} />}
                  {!iconOnly && triggerLabel}
                  {!iconOnly && <Icon name="chevron-down" size={14} />}
                </span>
              </button>,
            )}
            {menu.mounted &&
              menu.positioner(
                <div class="vx-positioner">
                  {menu.popup(
                    <div class="vx-menu-popup">
                      {items.flatMap((item) => [
                        item.separatorBefore &&
                          menu.separator(<div key={`sep-${item.value}`} class="vx-menu-separator" />),
                        menu.item(
                          <div
                            key={item.value}
                            class={item.danger ? 'vx-menu-item vx-menu-item-danger' : 'vx-menu-item'}
                            data-testid={item.testId}
                            data-checked={item.checked ? 'true' : undefined}
                            {...(item.checked !== undefined && {
                              role: 'menuitemcheckbox',
                              'aria-checked': item.checked ? 'true' : 'false',
                            })}
                          >
                            {menuItemContent(item)}
                          </div>,
                          item.value,
                        ),
                      ])}
                    </div>,
                  )}
                </div>,
              )}
          </div>
        )}
      </Menu>
    )
  },
})

/**
 * Without icon, detail or tick the label stands alone, with no elements around it. A detail takes
 * the place of the tick: a checked item with the detail `12` shows `12`, and its state is then
 * told by the attributes of the item.
 */
const menuItemContent = ({ label, icon, detail, checked }: MenuItemSpec) =>
  icon || detail || checked ? (
    <>
      <span class="vx-menu-item-main">
        {icon && <Icon name={icon} size={14} />}
        <span class="vx-menu-item-label">{label}</span>
      </span>
      {detail ? <span class="vx-menu-item-detail">{detail}</span> : checked && <Icon name="check" size={14} />}
    </>
  ) : (
    label
  )

export interface OverflowMenuOptions {
  readonly key: string
  readonly label: string
  readonly items: ReadonlyArray<MenuItemSpec>
  /**
   * `xs` when left out, where DropdownMenu itself takes `sm`.
   */
  readonly size?: ControlSize
  readonly side?: 'bottom' | 'top'
  readonly align?: 'start' | 'end'
  readonly disabled?: boolean
  readonly testId?: string
  /**
   * Gets the value alone, taken out of the `Picked` event.
   */
  readonly onPick: (value: string) => void
}

/** The small button with three dots that holds what else can be done with a thing. */
export const overflowMenu = ({ key, label, size = 'xs', onPick, ...options }: OverflowMenuOptions): VNode => (
  <DropdownMenu
    key={key}
    triggerLabel={label}
    triggerVariant="ghost"
    triggerSize={size}
    iconOnly
    onPicked={({ value }) => onPick(value)}
    {...options}
  />
)
