import type { ComponentChildren, VNode } from 'preact'
import { amend, presentAttr } from '../parts.ts'

/** What the caller draws the switch with. */
export interface SwitchParts {
  readonly checked: boolean
  readonly disabled: boolean
  readonly readOnly: boolean
  readonly required: boolean
  readonly root: (button: VNode) => VNode
  readonly thumb: (element: VNode) => VNode
}

export interface SwitchProps {
  readonly checked: boolean
  readonly disabled?: boolean
  readonly readOnly?: boolean
  readonly required?: boolean
  /** For a form around it, which gets `value`, or "on", while it is on, and else `uncheckedValue`, if any. */
  readonly name?: string
  readonly value?: string
  readonly uncheckedValue?: string
  /** The id of that form, when it isn't around the switch. */
  readonly form?: string
  /** Asks the owner for another `checked`. */
  readonly onToggle?: (checked: boolean) => void
  readonly children: (parts: SwitchParts) => ComponentChildren
}

/** Turns something on and off at once. */
export const Switch = ({ checked, disabled = false, readOnly = false, required = false, ...props }: SwitchProps) => {
  const { name, value = 'on', uncheckedValue, form, onToggle } = props
  const stateAttrs = {
    'data-checked': presentAttr(checked),
    'data-unchecked': presentAttr(!checked),
    'data-disabled': presentAttr(disabled),
    'data-readonly': presentAttr(readOnly),
    'data-required': presentAttr(required),
  }
  const submitted = checked ? value : uncheckedValue
  const field = name && !disabled && submitted !== undefined && (
    <input key="field" type="hidden" name={name} value={submitted} form={form} />
  )
  return (
    <>
      {props.children({
        checked,
        disabled,
        readOnly,
        required,
        root: (button) =>
          amend(button, (own) => ({
            ...stateAttrs,
            type: 'button',
            role: 'switch',
            disabled,
            'aria-checked': checked ? 'true' : 'false',
            'aria-readonly': readOnly ? 'true' : undefined,
            'aria-required': required ? 'true' : undefined,
            onClick: () => readOnly || onToggle?.(!checked),
            children: [own.children as ComponentChildren, field],
          })),
        thumb: (element) => amend(element, () => ({ ...stateAttrs, 'aria-hidden': 'true' })),
      })}
    </>
  )
}
