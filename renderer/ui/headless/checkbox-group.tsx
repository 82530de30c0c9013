import type { ComponentChildren } from 'preact'
import { component, set, share, tagged } from '#platform/page/index.ts'

/** What the boxes of a group go by. */
export interface BoxesState {
  /** Of those that are checked. */
  readonly value: readonly string[]
  readonly disabled: boolean
  readonly name: string | undefined
  /** For a box that stands for all of them; null while there are none. */
  readonly parent: { readonly checked: boolean; readonly indeterminate: boolean; readonly controls: string } | null
}

/** What the group knows of a box; null for one that isn't part of it. */
type Box = { readonly value: string; readonly disabled: boolean; readonly id: string } | null

interface ToBoxesMessages {
  ToggledItem: { value: string }
  ToggledParent: {}
}
export const ToBoxes = tagged<ToBoxesMessages>()
export const Boxes = share<BoxesState, Box, ToBoxesMessages>('CheckboxGroup')

interface CheckboxGroupShape {
  props: {
    /** Of the boxes that are checked. */
    value: readonly string[]
    disabled?: boolean
    /** For a form around it: that of boxes without a name of their own. */
    name?: string
    children?: ComponentChildren
  }
  model: { boxes: readonly NonNullable<Box>[] }
  messages: { ChangedBoxes: { boxes: readonly NonNullable<Box>[] } } & ToBoxesMessages
  events: {
    /** Asks the owner for another `value`. */
    Changed: { value: readonly string[] }
  }
}
const Msg = tagged<CheckboxGroupShape['messages']>()
const Event = tagged<CheckboxGroupShape['events']>()

/** Checkboxes below that have a `value` are checked while it is among the group's. */
export const CheckboxGroup = component<CheckboxGroupShape>('CheckboxGroup', {
  init: () => ({ boxes: [] }),
  shares: {
    as: Boxes,
    value: ({ boxes }, { value, disabled = false, name }): BoxesState => ({
      value,
      disabled,
      name,
      parent: boxes.length === 0 ? null : parentOf(boxes, value),
    }),
    collect: (boxes: readonly Box[]) => Msg.ChangedBoxes({ boxes: boxes.filter((box) => box !== null) }),
  },
  update: {
    ChangedBoxes: (model, { boxes }) => set(model, { boxes }),
    ToggledItem: (model, { value: toggled }, { value }) => {
      const others = value.filter((each) => each !== toggled)
      return [model, Event.Changed({ value: value.includes(toggled) ? others : [...others, toggled] })]
    },
    // Disabled boxes stay as they are.
    ToggledParent: (model, _, { value }) => {
      const movable = model.boxes.filter(({ disabled }) => !disabled).map((box) => box.value)
      const others = value.filter((each) => !movable.includes(each))
      const isFull = movable.every((each) => value.includes(each))
      return [model, Event.Changed({ value: isFull ? others : [...others, ...movable] })]
    },
  },
  view: ({ props }) => props.children,
})

function parentOf(boxes: readonly NonNullable<Box>[], value: readonly string[]): BoxesState['parent'] {
  const checked = boxes.filter((box) => value.includes(box.value)).length
  return {
    checked: checked === boxes.length,
    indeterminate: checked > 0 && checked < boxes.length,
    controls: boxes.map(({ id }) => id).join(' '),
  }
}
