/*
 * Draws a line of tab buttons and below it the panel of the selected one. The same `tabs` array is
 * walked twice, once for the buttons and once for the panels, and `value` ties each button to its
 * panel. The owner holds the selection: a press calls `onSelect`, and the panel changes when the
 * new `value` comes back.
 */
import type { ComponentChildren } from 'preact'
import { Tabs } from '../headless/tabs/tabs.tsx'
import { Icon } from '../icons/icon.tsx'
import type { IconName } from '../icons/icon-paths.ts'

/**
 * A `badge` of 0 is drawn as well, since just `undefined` leaves it out.
 */
export interface StyledTab {
  /**
   * Has to be unique among the tabs. It makes the test ids too: `one` gives `tab-one` and
   * `tabpanel-one`, without the `testId` of the whole.
   */
  readonly value: string
  readonly label: string
  readonly icon?: IconName
  /** How much there is to see. */
  readonly badge?: number | string
  readonly disabled?: boolean
  /** Called only while the panel shows. */
  readonly panel: () => ComponentChildren
}

export interface StyledTabsProps {
  readonly value: string
  readonly tabs: ReadonlyArray<StyledTab>
  readonly size?: 'sm' | 'xs'
  /**
   * This and the two class names below are added to the built-in ones and don't replace them.
   */
  readonly className?: string
  readonly listClassName?: string
  readonly panelClassName?: string
  readonly testId?: string
  readonly onSelect: (value: string) => void
}

/** Views of which one shows, chosen by the words above it. */
export const StyledTabs = ({ value, tabs, size = 'sm', className, onSelect, ...props }: StyledTabsProps) => (
  <Tabs value={value} tabs={tabs} onSelected={(selected) => onSelect(selected.value)}>
    {({ root, list, tab, indicator, panel }) =>
      root(
        <div class={className ? `vx-tabs ${className}` : 'vx-tabs'} data-size={size} data-testid={props.testId}>
          {list(
            <div class={props.listClassName ? `vx-tabs-list ${props.listClassName}` : 'vx-tabs-list'}>
              {tabs.map(({ value, label, icon, badge }) =>
                tab(
                  <button type="button" class="vx-tabs-trigger" data-testid={`tab-${value}`}>
                    {icon && <Icon name={icon} size={14} />}
                    <span>{label}</span>
                    {badge !== undefined && <span class="vx-tabs-badge">{badge}</span>}
                  </button>,
                  value,
                ),
              )}
              {indicator(<span class="vx-tabs-indicator" />)}
            </div>,
          )}
          {tabs.map((tab) =>
            panel(
              () => (
                <div
                  class={props.panelClassName ? `vx-tabs-panel ${props.panelClassName}` : 'vx-tabs-panel'}
                  data-testid={`tabpanel-${tab.value}`}
                >
                  {tab.panel()}
                </div>
              ),
              tab.value,
            ),
          )}
        </div>,
      )
    }
  </Tabs>
)
