import { AppMsg } from '../../../app/model/messages.ts'
import { type MenuItemSpec, overflowMenu } from '../../../ui/controls/dropdown-menu.tsx'
import type { VizPaneProps } from './side-pane.tsx'

export interface MenuAction extends MenuItemSpec {
  readonly run: () => void
}

export interface ActionsMenuProps {
  readonly label: string
  readonly actions: readonly MenuAction[]
  readonly testId: string
}

/** The dots behind which a pane has the rest of what it can do. */
export const ActionsMenu = ({ label, actions, testId }: ActionsMenuProps) =>
  overflowMenu({
    key: testId,
    label,
    items: actions,
    testId,
    size: 'sm',
    align: 'end',
    onPick: (value) => actions.find((action) => action.value === value)?.run(),
  })

/**
 * What can be done with the place that a pane has: `other` puts another one there. A window of its own has only that one.
 */
export function placeActions(
  { desktop, isPopout, model, onMessage }: VizPaneProps,
  popOut: () => void,
  other: MenuAction | false,
): readonly MenuAction[] {
  if (isPopout) return []
  const actions = [
    other,
    desktop && { value: 'popout', label: 'Pop out', run: popOut },
    {
      value: 'expand',
      label: model.rightPaneExpanded ? 'Restore width' : 'Expand',
      run: () => onMessage(AppMsg.ToggledRightPaneExpanded()),
    },
  ]
  return actions
    .filter((action) => action !== false)
    .map((action, index) => ({ ...action, separatorBefore: index === 0 }))
}
