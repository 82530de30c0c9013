/*
 * Wraps `SegmentedControl` so that callers can give plain `[value, label]` pairs and get the pick
 * back in their own literal type.
 */
import { SegmentedControl } from '../../ui/controls/segmented-control.tsx'

export interface ChoiceProps<Value extends string> {
  readonly label: string
  readonly value: Value
  readonly options: readonly (readonly [value: Value, label: string])[]
  readonly disabled?: boolean
  readonly onChange: (value: Value) => void
}

/** One of a few values, side by side. */
export const Choice = <Value extends string>({ label, value, options, disabled, onChange }: ChoiceProps<Value>) => (
  <SegmentedControl
    size="sm"
    value={value}
    options={options.map(([value, label]) => ({ value, label }))}
    disabled={disabled}
    ariaLabel={label}
    onChange={(picked) => {
      // Finds the pair again to hand on a `Value`; a pick that isn't among the options is dropped.
      const option = options.find(([known]) => known === picked)
      if (option) onChange(option[0])
    }}
  />
)
