import type { ComponentChildren } from 'preact'
import { Advanced } from '../../../ui/controls/rows/advanced.tsx'
import { SelectControl } from '../../../ui/controls/select-control.tsx'

/** One view of a scene in words. */
export interface ViewText {
  /** In tabs and menus. */
  readonly word: string
  readonly summary: string
  readonly fullTitle: string
  /** Its key figures in a line. */
  readonly headlineShape: string
  readonly equationPrimary: string
  readonly equationSecondary: string
  readonly whyUnique: string
}

export interface ViewDetailsProps {
  readonly text: ViewText
  readonly open: boolean
  readonly layer: number
  readonly layers: readonly { readonly value: string; readonly label: string }[]
  /** What screen readers call the choice of the layer. */
  readonly layerLabel: string
  /** The parts' own ids begin with it. */
  readonly prefix: string
  readonly equationTestId: string
  readonly onOpen: (open: boolean) => void
  readonly onLayer: (layerIndex: number) => void
  /** Of the chosen layer, and below it. */
  readonly children: ComponentChildren
}

/** What few people want to know of a view: its mathematics, and one layer of the model. */
export const ViewDetails = ({ text, prefix, ...props }: ViewDetailsProps) => (
  <Advanced label="Details" open={props.open} testId={`${prefix}-details`} onOpenChange={props.onOpen}>
    <div class="vx-viz-details">
      <h4 data-testid={`${prefix}-math-title`}>{text.fullTitle}</h4>
      <p>{text.headlineShape}</p>
      <pre data-testid={props.equationTestId}>
        {text.equationPrimary}
        {'\n'}
        {text.equationSecondary}
      </pre>
      <div class="vx-viz-field">
        Layer
        <SelectControl
          variant="ghost"
          size="sm"
          ariaLabel={props.layerLabel}
          value={String(props.layer)}
          items={props.layers}
          testId={`${prefix}-layer-select`}
          onPicked={({ value }) => props.onLayer(Number(value))}
        />
      </div>
      {props.children}
    </div>
  </Advanced>
)
