/*
 * Joins a settings row and its switch, and gives the switch the row's title and subtitle as its
 * accessible name and description.
 */
import { Row } from '../../ui/controls/rows/row.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'

export interface SwitchRowProps {
  readonly title: string
  readonly subtitle?: string
  readonly checked: boolean
  /**
   * Gets the wanted state; `checked` follows when the parent passes it.
   */
  readonly onChange: (checked: boolean) => void
}

/** A setting that is on or off. */
export const SwitchRow = ({ title, subtitle, checked, onChange }: SwitchRowProps) => (
  <Row
    size="settings"
    title={title}
    subtitle={subtitle}
    control={<SwitchControl checked={checked} ariaLabel={title} description={subtitle} onCheckedChange={onChange} />}
  />
)
