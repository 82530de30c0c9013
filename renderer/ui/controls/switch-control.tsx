/*
 * Draws an on/off switch, with or without a visible label, on top of the headless `Switch`. The
 * owner holds `checked` and gets the wanted state through `onCheckedChange`.
 */
import { presentAttr } from '../headless/parts.ts'
import { Switch } from '../headless/switch/switch.tsx'

export interface SwitchControlProps {
  readonly checked: boolean
  readonly disabled?: boolean
  readonly readOnly?: boolean
  readonly required?: boolean
  readonly name?: string
  readonly value?: string
  readonly label?: string
  /** On which side of the switch the label stands. */
  readonly labelPosition?: 'start' | 'end'
  readonly ariaLabel?: string
  /** What stands beside it and explains it, for screen readers. */
  readonly description?: string
  readonly className?: string
  readonly testId?: string
  readonly onCheckedChange: (checked: boolean) => void
}

/**
 * What isn't named here goes to `Switch` as it is, so a new property that concerns only the look
 * has to be taken out first.
 */
export const SwitchControl = ({
  label,
  labelPosition = 'end',
  ariaLabel = label,
  description,
  className,
  testId,
  onCheckedChange,
  ...state
}: SwitchControlProps) => (
  <Switch {...state} onToggle={onCheckedChange}>
    {({ root, thumb, disabled }) => {
      // Built ahead of the choice below, so that the same button can stand alone or inside a
      // label.
      const track = root(
        <button
          type="button"
          class={className ? `vx-switch-track ${className}` : 'vx-switch-track'}
          aria-label={ariaLabel}
          aria-description={description}
          data-tone="monochrome"
          data-testid={testId}
        >
          {thumb(<span class="vx-switch-thumb" />)}
        </button>,
      )
      // A click on the text of a `label` also presses the button it holds, which makes the whole
      // label work as the switch.
      return label ? (
        // biome-ignore lint/a11y/noLabelWithoutControl: it holds the button
        <label class="vx-switch-container" data-label-position={labelPosition} data-disabled={presentAttr(disabled)}>
          {track}
          <span>{label}</span>
        </label>
      ) : (
        track
      )
    }}
  </Switch>
)
