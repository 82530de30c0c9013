/*
 * Stacks a card, an optional link and a last row with details and a menu, for whatever node the
 * caller describes. Whether the details are open isn't kept here: it comes in as a prop, and a
 * change goes out through a callback. The last row is left out when there are neither details nor
 * menu entries.
 */
import { DropdownMenu, type MenuItemSpec } from '../controls/dropdown-menu.tsx'
import { Advanced } from '../controls/rows/advanced.tsx'
import { LinkButton } from '../primitives/link-button.tsx'
import { InspectorCard, type InspectorCardProps } from './inspector-card.tsx'

export interface SplineGraphInspectorProps {
  /**
   * A testId in here wins over the one made from the inspector's, because the card is spread last.
   */
  readonly card: InspectorCardProps
  readonly link?: { readonly href: string; readonly label: string; readonly testId?: string }
  /**
   * A pick is traced back by its value to the first entry that has it, so the values must differ.
   */
  readonly menu?: ReadonlyArray<MenuItemSpec & { readonly onPick: () => void }>
  /**
   * Labels are the keys of the rows, so they must differ too.
   */
  readonly details?: ReadonlyArray<{ readonly label: string; readonly value: string }>
  readonly detailsOpen?: boolean
  readonly testId?: string
  /**
   * Without it the details aren't drawn, even when there are some; an empty span takes their place
   * in the row.
   */
  readonly onDetailsOpen?: (open: boolean) => void
}

/** What a graph tells about its selected node. */
export const SplineGraphInspector = (props: SplineGraphInspectorProps) => {
  const { card, link, menu = [], details = [], detailsOpen = false, onDetailsOpen, testId = 'inspector' } = props
  return (
    <div class="vx-spline-graph-inspect">
      <InspectorCard testId={`${testId}-card`} {...card} />
      {link && (
        <LinkButton href={link.href} color="secondary" variant="outline" size="sm" block testId={link.testId}>
          {link.label}
        </LinkButton>
      )}
      {(details.length > 0 || menu.length > 0) && (
        <div class="vx-spline-graph-more">
          {details.length > 0 && onDetailsOpen ? (
            <Advanced label="Details" open={detailsOpen} testId={`${testId}-details`} onOpenChange={onDetailsOpen}>
              <dl class="vx-spline-graph-details">
                {details.map(({ label, value }) => (
                  <div key={label}>
                    <dt>{label}</dt>
                    <dd>{value}</dd>
                  </div>
                ))}
              </dl>
            </Advanced>
          ) : (
            <span />
          )}
          {menu.length > 0 && (
            <DropdownMenu
              triggerLabel="More"
              triggerVariant="ghost"
              iconOnly
              align="end"
              items={menu}
              testId={`${testId}-more`}
              onPicked={({ value }) => menu.find((entry) => entry.value === value)?.onPick()}
            />
          )}
        </div>
      )}
    </div>
  )
}
