/*
 * Draws a titled list of measured values, one row for each, in the order given and with the values
 * as ready-made text.
 */
import { Row, RowList } from '../../../ui/controls/rows/row.tsx'

export interface Figure {
  readonly label: string
  readonly value: string
  /**
   * Also the key of the row, so it must be unique within one list.
   */
  readonly testId: string
}

/** Names and what was measured under them. */
export const Figures = ({ label, figures }: { label: string; figures: readonly Figure[] }) => (
  <section class="vx-viz-figures">
    <h4>{label}</h4>
    <RowList label={label} dividers={false}>
      {figures.map(({ label, value, testId }) => (
        <Row
          key={testId}
          label={label}
          control={
            <span class="vx-viz-raw" data-testid={testId}>
              {value}
            </span>
          }
        />
      ))}
    </RowList>
  </section>
)
