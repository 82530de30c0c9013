/*
 * Draws a text field of several lines inside a container that carries its look. The owner holds
 * the text: it comes in as `value`, which also goes to the `HoldValue` port around the field, and
 * typing goes out through `onInput`. With `autoResize` a second port is put around the first, and
 * data attributes on the field carry the limits for its height.
 */
import type { Ref } from 'preact'
import { HoldValue, Port } from '#platform/page/index.ts'
import { AutoResizeTextarea, autosizeSignature } from '../headless/autosize.ts'
import { type AttributesOf, presentAttr } from '../headless/parts.ts'
import type { ControlSize, ControlVariant } from '../tokens/controls.ts'
import { type KeyHandler, passKey } from './key-press.ts'

export interface TextareaProps {
  readonly value: string
  /**
   * The fixed height, or with `autoResize` the least one, as long as `maxRows` isn't smaller.
   */
  readonly rows?: number
  /** How far it grows with its text, with `autoResize`. */
  readonly maxRows?: number
  readonly autoResize?: boolean
  readonly name?: string
  readonly id?: string
  readonly placeholder?: string
  readonly ariaLabel?: string
  readonly autoFocus?: boolean
  readonly invalid?: boolean
  readonly disabled?: boolean
  readonly readOnly?: boolean
  readonly variant?: ControlVariant
  readonly size?: ControlSize
  /**
   * Goes to the container, whereas `ref`, `id` and `testId` belong to the field itself.
   */
  readonly className?: string
  readonly testId?: string
  /** Further attributes of the field; they win over all others. */
  readonly attrs?: AttributesOf<'textarea'>
  readonly ref?: Ref<HTMLTextAreaElement>
  readonly onInput?: (value: string) => void
  readonly onKeyDown?: KeyHandler
}

/** Several lines of text. */
export const Textarea = ({ value, rows = 3, maxRows = 8, autoResize, onInput, ...props }: TextareaProps) => {
  // With `autoResize` the first height comes from the line breaks, kept between `rows` and
  // `maxRows`: by default 1 line gives 3 rows, 5 give 5 and 12 give 8. Long lines that wrap are
  // not counted here.
  const field = (
    <Port of={HoldValue} args={{ value }}>
      <textarea
        class="vx-textarea"
        name={props.name}
        id={props.id}
        rows={autoResize ? Math.min(Math.max(value.split('\n').length, rows), maxRows) : rows}
        placeholder={props.placeholder}
        aria-label={props.ariaLabel}
        aria-invalid={props.invalid ? 'true' : undefined}
        autofocus={props.autoFocus}
        disabled={props.disabled}
        readOnly={props.readOnly}
        value={value}
        ref={props.ref}
        data-testid={props.testId}
        {...(autoResize && {
          'data-autosize-sig': autosizeSignature(value),
          'data-autosize-min-rows': String(rows),
          'data-autosize-max-rows': String(maxRows),
        })}
        onInput={(event) => onInput?.(event.currentTarget.value)}
        onKeyDown={passKey(props.onKeyDown)}
        {...props.attrs}
      />
    </Port>
  )
  return (
    <div
      class={props.className ? `vx-textarea-container ${props.className}` : 'vx-textarea-container'}
      data-variant={props.variant ?? 'outline'}
      data-size={props.size ?? 'md'}
      data-invalid={presentAttr(props.invalid)}
      data-disabled={presentAttr(props.disabled)}
    >
      {autoResize ? <Port of={AutoResizeTextarea}>{field}</Port> : field}
    </div>
  )
}
