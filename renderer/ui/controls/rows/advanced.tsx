/*
 * Renders a button with a chevron that opens and closes a panel, using the parts that
 * `Collapsible` provides. The open state lives with the caller, who gets the wanted state and
 * passes it back as `open`.
 */
import type { ComponentChildren } from 'preact'
import { warnWordBudget } from '../../copy-budget.ts'
import { Collapsible } from '../../headless/collapsible.tsx'
import { Icon } from '../../icons/icon.tsx'

export interface AdvancedProps {
  readonly open: boolean
  readonly label?: string
  readonly disabled?: boolean
  readonly testId?: string
  /**
   * Gets the new state as a plain boolean, taken out of what `Collapsible` reports.
   */
  readonly onOpenChange: (open: boolean) => void
  readonly children?: ComponentChildren
}

/** Holds back what few people need. */
export const Advanced = ({ open, label = 'Advanced', disabled, testId, onOpenChange, children }: AdvancedProps) => {
  // The label is meant to be a single word, as the default is.
  warnWordBudget('Advanced', 'label', label, 1)
  return (
    <Collapsible open={open} disabled={disabled} onToggled={(toggled) => onOpenChange(toggled.open)}>
      {({ root, trigger, panel }) =>
        root(
          <div class="vx-advanced" data-testid={testId}>
            {trigger(
              <button type="button" class="vx-advanced-trigger">
                <Icon name="chevron-right" size={14} className="vx-advanced-chevron" />
                {label}
              </button>,
            )}
            {panel(<div class="vx-advanced-panel vx-collapsible-panel">{children}</div>)}
          </div>,
        )
      }
    </Collapsible>
  )
}
