import { formatTokenLimit } from '../../base/model-labels.ts'
import { SelectControl } from '../../ui/controls/select-control.tsx'

export interface ContextSelectProps {
  readonly label: string
  /** In tokens; 0 leaves it to the program. */
  readonly chosen: number
  readonly automatic: number
  readonly most: number
  readonly onPicked: (tokens: string) => void
}

const sizes = [8192, 16_384, 32_768, 65_536, 131_072, 262_144]

/** How much of a conversation a model holds at once. More takes more memory. */
export const ContextSelect = ({ label, chosen, automatic, most, onPicked }: ContextSelectProps) => {
  const offered = sizes.filter((size) => size <= most)
  const all = chosen > 0 && !offered.includes(chosen) ? [...offered, chosen] : offered
  return (
    <SelectControl
      value={String(chosen)}
      items={[
        { value: '0', label: `Automatic (${formatTokenLimit(automatic)})` },
        ...all.map((size) => ({ value: String(size), label: formatTokenLimit(size) })),
      ]}
      ariaLabel={label}
      onPicked={({ value }) => onPicked(value)}
    />
  )
}
