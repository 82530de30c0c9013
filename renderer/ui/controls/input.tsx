/*
 * Renders a one-line text field in a container that carries its look as data attributes, with
 * optional adornments on both sides. The text belongs to the caller: `value` goes to the input and
 * to the `HoldValue` port around it, and edits go out through `onInput`. Keys pass through
 * `passKey`, which turns the event into a `KeyPress` and prevents the default when the handler
 * returns true. A button that empties the field appears when there is something to empty and
 * someone to do it.
 */
import type { ComponentChildren } from 'preact'
import { HoldValue, Port } from '#platform/page/index.ts'
import { type AttributesOf, presentAttr } from '../headless/parts.ts'
import { Icon } from '../icons/icon.tsx'
import { Button } from '../primitives/button.tsx'
import type { ControlSize, ControlVariant } from '../tokens/controls.ts'
import { type KeyHandler, passKey } from './key-press.ts'

export interface InputProps {
  readonly value: string
  readonly type?: 'text' | 'search' | 'password' | 'email' | 'url' | 'tel' | 'number'
  readonly name?: string
  readonly id?: string
  readonly placeholder?: string
  readonly ariaLabel?: string
  readonly invalid?: boolean
  readonly disabled?: boolean
  readonly readOnly?: boolean
  /** Has a button that empties it, together with `onClear`. */
  readonly clearable?: boolean
  readonly startAdornment?: ComponentChildren
  readonly endAdornment?: ComponentChildren
  readonly variant?: ControlVariant
  readonly size?: ControlSize
  readonly pill?: boolean
  readonly className?: string
  readonly testId?: string
  /** Further attributes of the field; they win over all others. */
  readonly attrs?: AttributesOf<'input'>
  /**
   * Gets the whole text of the field after an edit, not the event or the change alone.
   */
  readonly onInput?: (value: string) => void
  readonly onKeyDown?: KeyHandler
  /**
   * Called by the clear button in place of `onInput`, so it has to bring about the empty `value`
   * itself.
   */
  readonly onClear?: () => void
}

/** A line of text. */
export const Input = ({ value, disabled, readOnly, invalid, onInput, onClear, ...props }: InputProps) => {
  // An empty `value` hides the button, and so does a field that can't be edited. `clearable`
  // without `onClear` shows nothing either, since a click could not empty anything.
  const clears = Boolean(props.clearable && value && !disabled && !readOnly && onClear)
  return (
    <div
      class={props.className ? `vx-input-container ${props.className}` : 'vx-input-container'}
      data-variant={props.variant ?? 'outline'}
      data-size={props.size ?? 'md'}
      data-pill={presentAttr(props.pill)}
      data-invalid={presentAttr(invalid)}
      data-disabled={presentAttr(disabled)}
      data-has-start-adornment={presentAttr(Boolean(props.startAdornment))}
      data-has-end-adornment={presentAttr(Boolean(props.endAdornment) || clears)}
    >
      {props.startAdornment && <span class="vx-input-adornment">{props.startAdornment}</span>}
      <Port of={HoldValue} args={{ value }}>
        <input
          class="vx-input"
          type={(props.type ?? 'text') as 'text'} // for the compiler, each type is another element
          name={props.name}
          id={props.id}
          placeholder={props.placeholder}
          aria-label={props.ariaLabel}
          aria-invalid={invalid ? 'true' : undefined}
          disabled={disabled}
          readOnly={readOnly}
          value={value}
          data-testid={props.testId}
          onInput={(event) => onInput?.(event.currentTarget.value)}
          onKeyDown={passKey(props.onKeyDown)}
          {...props.attrs}
        />
      </Port>
      {clears && (
        <Button
          color="secondary"
          variant="ghost"
          size="3xs"
          uniform
          pill
          attrs={{
            'aria-label': 'Clear input',
            // The lookup starts at the parent of the button, so the button and the input have to
            // stay inside the same container.
            onClick: ({ currentTarget }) => {
              // The button goes away with the text, and whoever empties a field wants to type anew.
              currentTarget.parentElement?.querySelector('input')?.focus()
              onClear?.()
            },
          }}
        >
          <Icon name="x" size={14} />
        </Button>
      )}
      {props.endAdornment && <span class="vx-input-adornment">{props.endAdornment}</span>}
    </div>
  )
}
