/*
 * Gives the caller's own elements the behaviour of a checkbox, alone or within a group. It keeps
 * no state: stateOf works out from the props and the group what is checked, and a click only asks
 * for a change, through Toggled and, in a group, a message to it. A box with a value reports
 * itself to the group, which in turn tells a parent box whether all or some are checked.
 */
import type { ComponentChildren, VNode } from 'preact'
import { component, type Inputs, tagged, tell } from '#platform/page/index.ts'
import { Boxes, type BoxesState, ToBoxes } from './checkbox-group.tsx'
import { amend, presentAttr } from './parts.ts'

/** What the caller draws the checkbox with. */
export interface CheckboxParts {
  readonly checked: boolean
  readonly indeterminate: boolean
  readonly disabled: boolean
  readonly readOnly: boolean
  readonly required: boolean
  /**
   * Takes the caller's button and returns it with the role, the state, the handlers and the hidden
   * form field.
   */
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
    /** It stands for all boxes of its group together. */
    parent?: boolean
    id?: string
    children: (parts: CheckboxParts) => ComponentChildren
  }
  /** Those of a group are checked as that one says. */
  shared: { group: BoxesState | null }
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
  reads: { group: Boxes },
  reports: [
    [
      Boxes,
      (_, props, id) =>
        isMember(props) ? { value: props.value, disabled: !!props.disabled, id: idOf(props, id) } : null,
    ],
  ],
  update: {
    // Members and parents send Toggled as well as the message to their group. At most one of the
    // two messages goes out, as a member must not have `parent` set and a parent must.
    ClickedRoot: (model, _, props) => {
      const { checked, disabled } = stateOf(props)
      // A read-only box can still be focused and clicked, so the click has to be stopped here.
      if (disabled || props.readOnly) return model
      return [
        model,
        Event.Toggled({ checked: !checked }),
        isMember(props) && tell(Boxes, ToBoxes.ToggledItem({ value: props.value })),
        isParent(props) && tell(Boxes, ToBoxes.ToggledParent()),
      ]
    },
  },
  view: ({ props, send, id }) => {
    const { readOnly = false, required = false } = props
    const { checked, indeterminate, disabled } = stateOf(props)
    // Root and indicator share these for styling. Exactly one of the first three holds, as
    // indeterminate goes before the other two.
    const stateAttrs = {
      'data-checked': presentAttr(checked && !indeterminate),
      'data-unchecked': presentAttr(!checked && !indeterminate),
      'data-indeterminate': presentAttr(indeterminate),
      'data-disabled': presentAttr(disabled),
      'data-readonly': presentAttr(readOnly),
      'data-required': presentAttr(required),
    }
    // A mixed parent isn't checked, but that doesn't matter here, as it gets no name below.
    // Unchecked boxes without an `uncheckedValue` send nothing.
    const submitted = checked ? (props.value ?? 'on') : props.uncheckedValue
    // A parent stands for values that its boxes send themselves. A name of the box's own goes
    // before that of the group, which only members take over.
    const name = isParent(props) ? undefined : (props.name ?? (isMember(props) ? props.group.name : undefined))
    // The drawn element is a button, which doesn't send a checked state with the form, so a hidden
    // input does.
    const field = name && !disabled && submitted !== undefined && (
      <input key="field" type="hidden" name={name} value={submitted} />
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
          id: props.id ?? own.id ?? (isMember(props) ? idOf(props, id) : undefined),
          type: 'button',
          role: 'checkbox',
          disabled,
          'aria-checked': indeterminate ? 'mixed' : checked ? 'true' : 'false',
          'aria-controls': (isParent(props) && props.group.parent?.controls) || undefined,
          'data-parent': presentAttr(!!props.parent),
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

type Props = Inputs<CheckboxShape>

/**
 * While the group has no boxes there is nothing to stand for, and the box goes by its own props.
 */
const isParent = (props: Props): props is Props & { group: BoxesState } => !!props.parent && !!props.group?.parent

/**
 * A box without a `value` can't be found in the group's list, so it keeps its own `checked`.
 */
const isMember = (props: Props): props is Props & { group: BoxesState; value: string } =>
  !props.parent && props.group !== null && props.value !== undefined

/** A group above has the last word. */
function stateOf(props: Props) {
  // `disabled` of a group holds for any box below it, member or not, while its list decides only
  // about members: with the value ["a"], box "a" is checked even if its own prop says otherwise.
  const { checked = false, indeterminate = false, disabled = false, group } = props
  const parent = isParent(props) ? props.group.parent : null
  return {
    checked: parent?.checked ?? (isMember(props) ? props.group.value.includes(props.value) : checked),
    indeterminate: indeterminate || !!parent?.indeterminate,
    disabled: disabled || !!group?.disabled,
  }
}

/**
 * Used for the report to the group too, whose parent box lists these ids in aria-controls.
 */
const idOf = ({ id }: Props, make: (name: string) => string) => id ?? make('root')
