/*
 * Draws a row of buttons of which one is chosen, on top of `ToggleGroup`. That group deals in
 * arrays, so the single `value` is wrapped on the way in and unwrapped on the way out. The choice
 * stays with the owner, who hears of a new one through `onChange` and passes it back as `value`.
 */
import { presentAttr } from '../headless/parts.ts'
import { ToggleGroup } from '../headless/toggle-group/toggle-group.tsx'
import { Icon } from '../icons/icon.tsx'
import type { IconName } from '../icons/icon-paths.ts'

export interface SegmentedOption {
  /**
   * Has to differ from option to option. It also ends the button's test id: `view` and `map` give
   * `view-map`.
   */
  readonly value: string
  readonly label: string
  readonly icon?: IconName
  readonly disabled?: boolean
}

export interface SegmentedControlProps {
  readonly value: string
  readonly options: ReadonlyArray<SegmentedOption>
  readonly disabled?: boolean
  readonly size?: 'sm' | 'md' | 'lg'
  readonly pill?: boolean
  /** As wide as its surroundings. */
  readonly block?: boolean
  readonly ariaLabel?: string
  readonly className?: string
  readonly testId?: string
  readonly onChange: (value: string) => void
}

/** Shows a few choices side by side, one of them chosen. */
export const SegmentedControl = ({
  value,
  options,
  disabled,
  onChange,
  className,
  ...props
}: SegmentedControlProps) => (
  <ToggleGroup
    value={[value]}
    items={options}
    disabled={disabled}
    onToggled={({ value: [chosen] }) => {
      // An empty array leaves `chosen` undefined, and nothing is reported, so the owner never
      // hears of a state without a choice. With `graph` chosen, `[]` and `['graph']` do nothing,
      // while `['map']` calls `onChange('map')`.
      if (chosen !== undefined && chosen !== value) onChange(chosen)
    }}
  >
    {({ root, item }) =>
      root(
        // biome-ignore lint/a11y/useSemanticElements: no fields of a form
        <div
          class={className ? `vx-segmented ${className}` : 'vx-segmented'}
          role="group"
          aria-label={props.ariaLabel}
          data-size={props.size ?? 'md'}
          data-pill={presentAttr(props.pill)}
          data-block={presentAttr(props.block)}
          data-testid={props.testId}
        >
          {options.map((option) =>
            item(
              <button
                type="button"
                class="vx-segmented-option"
                data-testid={props.testId && `${props.testId}-${option.value}`}
              >
                {option.icon && <Icon name={option.icon} size={14} />}
                {option.label}
              </button>,
              option.value,
            ),
          )}
        </div>,
      )
    }
  </ToggleGroup>
)
