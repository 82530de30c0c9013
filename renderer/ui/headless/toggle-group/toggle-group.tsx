/*
 * Draws a group of toggle buttons by handing the caller two functions that add attributes and
 * handlers to the caller's own elements. What is pressed belongs to the owner: a click emits
 * `Toggled` with the wanted list, and the buttons change when that comes back as `value`. The
 * model keeps just `active`, from which the view picks the single tab stop. Clicks, arrow keys and
 * tab stop go by the same list, that of `enabledItems`.
 */
import { type ComponentChildren, cloneElement, type VNode } from 'preact'
import { component, focus, set, tagged } from '#platform/page/index.ts'
import { Direction, isRtl } from '../direction.tsx'
import { isListNavigationKey, navigateList, type Orientation } from '../lists/navigation.ts'
import { amend, presentAttr, toggleButtonAttrs } from '../parts.ts'

export interface ToggleItem {
  readonly value: string
  readonly disabled?: boolean
}

/** What the caller draws the group with. */
export interface ToggleGroupParts {
  readonly value: ReadonlyArray<string>
  readonly disabled: boolean
  readonly multiple: boolean
  readonly orientation: Orientation
  readonly root: (element: VNode) => VNode
  /**
   * Throws when `value` isn't among `items`, so both must come from the same list.
   */
  readonly item: (button: VNode, value: string) => VNode
}

interface ToggleGroupShape {
  props: {
    /** Those that are pressed. */
    value: ReadonlyArray<string>
    items: ReadonlyArray<ToggleItem>
    disabled?: boolean
    /** Several may be pressed at a time. */
    multiple?: boolean
    orientation?: Orientation
    /** From the last item on to the first; true when left out. */
    loopFocus?: boolean
    children: (parts: ToggleGroupParts) => ComponentChildren
  }
  shared: { above: { rtl: boolean } | null }
  model: {
    /** The one item that the Tab key reaches. */
    active: string | null
  }
  messages: {
    ClickedItem: { value: string }
    FocusedItem: { value: string }
    /**
     * `rtl` travels with the message because the update has no element to ask.
     */
    PressedKey: { value: string; key: string; rtl: boolean }
  }
  events: {
    /** Asks the owner for another `value`. */
    Toggled: { value: ReadonlyArray<string> }
  }
}
const Msg = tagged<ToggleGroupShape['messages']>()
const Event = tagged<ToggleGroupShape['events']>()

/** Buttons that stay pressed, one or several of them. */
export const ToggleGroup = component<ToggleGroupShape>('ToggleGroup', {
  init: () => ({ active: null }),
  reads: { above: Direction },
  update: {
    ClickedItem: (model, { value }, props) => {
      if (!enabledItems(props).includes(value)) return model
      // With `a` pressed in a single group, clicking `b` asks for `b` alone and clicking `a` for
      // an empty list. With `multiple`, clicking `c` while `a` and `b` are pressed asks for all
      // three, the new one last.
      const others = props.multiple ? props.value.filter((pressed) => pressed !== value) : []
      return [model, Event.Toggled({ value: props.value.includes(value) ? others : [...others, value] })]
    },
    FocusedItem: (model, { value }) => set(model, { active: value }),
    PressedKey: (model, { value, key, rtl }, props) => {
      const { orientation = 'horizontal', loopFocus = true } = props
      const values = enabledItems(props)
      // Positions count enabled items alone: with `b` disabled between `a` and `c`, `c` has index
      // 1 and follows `a` directly.
      const at = values.indexOf(value)
      const loop = loopFocus ? 'wrap' : 'none'
      const next = navigateList(key, { at, last: values.length - 1, loop, orientation, rtl })
      const landed = next === undefined ? undefined : values[next]
      // The name for `focus` is the item's value, the same that the view registers with
      // `ref(value)`.
      return landed === undefined ? model : [set(model, { active: landed }), focus(landed)]
    },
  },
  view: ({ model, props, send, ref }) => {
    const { value: pressed, items, disabled = false, multiple = false, orientation = 'horizontal', above } = props
    const enabled = enabledItems(props)
    // An `active` item that was since disabled or removed gives way to the first enabled one, so
    // the group stays reachable by Tab. With none enabled there is no tab stop.
    const tabStop = enabled.find((value) => value === model.active) ?? enabled[0]
    return props.children({
      value: pressed,
      disabled,
      multiple,
      orientation,
      root: (element) =>
        amend(element, () => ({
          role: 'group',
          'data-orientation': orientation,
          'data-disabled': presentAttr(disabled),
          'data-multiple': presentAttr(multiple),
        })),
      item: (button, value) => {
        if (!items.some((item) => item.value === value))
          throw new Error(`ToggleGroup: no item with value "${value}" in items`)
        return amend(cloneElement(button, { key: button.key ?? value, ref: ref(value) }), () => ({
          ...toggleButtonAttrs(pressed.includes(value), !enabled.includes(value)),
          tabIndex: value === tabStop ? 0 : -1,
          onClick: () => send(Msg.ClickedItem({ value })),
          onFocus: () => send(Msg.FocusedItem({ value })),
          onKeyDown: (event: KeyboardEvent) => {
            // Keys that don't navigate, or that were handled before, keep their default action;
            // for the others it is stopped, or arrows would scroll the page too.
            if (event.defaultPrevented || !isListNavigationKey(event, orientation)) return
            event.preventDefault()
            // A direction given from above goes first; otherwise the button itself is asked.
            const rtl = above?.rtl ?? isRtl(event.currentTarget as Element)
            send(Msg.PressedKey({ value, key: event.key, rtl }))
          },
        }))
      },
    })
  },
})

/**
 * A disabled group counts as having no enabled items, which rules out clicks, key steps and a tab
 * stop at once.
 */
const enabledItems = ({ items, disabled }: ToggleGroupShape['props']): ReadonlyArray<string> =>
  disabled ? [] : items.filter((item) => !item.disabled).map(({ value }) => value)
