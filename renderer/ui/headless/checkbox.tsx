import type { ComponentChildren, VNode } from 'preact'
import { component, tagged } from '#platform/page/index.ts'
import { amend, presentAttr } from './parts.ts'

/** What the caller draws the checkbox with. */
export interface CheckboxParts {
  readonly checked: boolean
  readonly indeterminate: boolean
  readonly disabled: boolean
  readonly readOnly: boolean
  readonly required: boolean
  readonly root: (button: VNode) => VNode
  readonly indicator: (element: VNode) => VNode
}

interface CheckboxShape {
  props: {
    checked?: boolean
    /** Neither checked nor unchecked. */
    indeterminate?: boolean
    disabled?: boolean
    readOnly?: boolean
    required?: boolean
    /** For a form around it, which gets `value`, or "on", while it is checked, and else `uncheckedValue`, if any. */
    name?: string
    value?: string
    uncheckedValue?: string
    id?: string
    children: (parts: CheckboxParts) => ComponentChildren
  }
  model: {}
  messages: { ClickedRoot: {} }
  events: {
    /** Asks the owner for another `checked`. */
    Toggled: { checked: boolean }
  }
}
const Msg = tagged<CheckboxShape['messages']>()
const Event = tagged<CheckboxShape['events']>()

export const Checkbox = component<CheckboxShape>('Checkbox', {
  init: () => ({}),
  update: {
    ClickedRoot: (model, _, { checked = false, disabled, readOnly }) =>
      disabled || readOnly ? model : [model, Event.Toggled({ checked: !checked })],
  },
  view: ({ props, send }) => {
    const { checked = false, indeterminate = false, disabled = false, readOnly = false, required = false } = props
    const stateAttrs = {
      'data-checked': presentAttr(checked && !indeterminate),
      'data-unchecked': presentAttr(!checked && !indeterminate),
      'data-indeterminate': presentAttr(indeterminate),
      'data-disabled': presentAttr(disabled),
      'data-readonly': presentAttr(readOnly),
      'data-required': presentAttr(required),
    }
    const submitted = checked ? (props.value ?? 'on') : props.uncheckedValue
    const field = props.name && !disabled && submitted !== undefined && (
      <input key="field" type="hidden" name={props.name} value={submitted} />
    )

    return props.children({
      checked,
      indeterminate,
      disabled,
      readOnly,
      required,
      root: (button) =>
        amend(button, (own) => ({
          ...stateAttrs,
          id: props.id ?? own.id,
          type: 'button',
          role: 'checkbox',
          disabled,
          'aria-checked': indeterminate ? 'mixed' : checked ? 'true' : 'false',
          'aria-readonly': readOnly ? 'true' : undefined,
          'aria-required': required ? 'true' : undefined,
          onClick: () => send(Msg.ClickedRoot()),
          onKeyDown: (event: KeyboardEvent) => {
            if (event.key === 'Enter') event.preventDefault() // only the space bar toggles
          },
          children: [own.children as ComponentChildren, field],
        })),
      indicator: (element) => amend(element, () => ({ ...stateAttrs, 'aria-hidden': 'true' })),
    })
  },
})
