import { Checkbox } from '../headless/checkbox.tsx'
import { presentAttr } from '../headless/parts.ts'
import { Icon } from '../icons/icon.tsx'

export interface CheckboxControlProps {
  /** In a group it follows from the group's value. */
  readonly checked?: boolean
  /** Neither checked nor unchecked, as for a list of which some are. */
  readonly indeterminate?: boolean
  readonly disabled?: boolean
  readonly readOnly?: boolean
  readonly required?: boolean
  readonly name?: string
  readonly value?: string
  /** It stands for all boxes of its group together. */
  readonly parent?: boolean
  readonly label?: string
  readonly ariaLabel?: string
  /** What stands below it and explains it, for screen readers. */
  readonly description?: string
  /** On which side of its label it stands. */
  readonly orientation?: 'left' | 'right'
  readonly className?: string
  readonly testId?: string
  readonly onCheckedChange?: (checked: boolean) => void
}

export const CheckboxControl = ({
  label,
  ariaLabel = label,
  description,
  orientation = 'left',
  className,
  testId,
  onCheckedChange,
  ...state
}: CheckboxControlProps) => (
  <Checkbox {...state} onToggled={({ checked }) => onCheckedChange?.(checked)}>
    {({ root, indicator, checked, indeterminate, disabled }) => {
      const box = root(
        <button
          type="button"
          class={className ? `vx-checkbox ${className}` : 'vx-checkbox'}
          aria-label={ariaLabel}
          aria-description={description}
          data-testid={testId}
        >
          {indicator(
            <span class="vx-checkbox-indicator">
              {(indeterminate || checked) && <Icon name={indeterminate ? 'minus' : 'check'} size={14} />}
            </span>,
          )}
        </button>,
      )
      return label ? (
        // biome-ignore lint/a11y/noLabelWithoutControl: it holds the button
        <label class="vx-checkbox-container" data-orientation={orientation} data-disabled={presentAttr(disabled)}>
          {box}
          <span class="vx-checkbox-label">{label}</span>
        </label>
      ) : (
        box
      )
    }}
  </Checkbox>
)
