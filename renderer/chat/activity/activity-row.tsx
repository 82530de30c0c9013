import type { ComponentChildren } from 'preact'
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import type { ActivityCategory } from './describe-item.ts'

export interface ActivityRowProps {
  readonly category: ActivityCategory
  readonly icon: IconName
  readonly tone?: 'primary' | 'muted' | 'danger'
  /** A line joins its icon to that of the row below. */
  readonly hasBelow: boolean
  readonly running?: boolean
  readonly failed?: boolean
  readonly testId: string
  readonly children: ComponentChildren
}

/** A row of the timeline: its icon, and what the kind of row puts beside it. */
export const ActivityRow = ({ category, icon, tone = 'muted', hasBelow, ...props }: ActivityRowProps) => (
  <div
    data-slot="act-row"
    data-kind={category}
    data-has-below={hasBelow}
    data-running={props.running ? 'true' : undefined}
    data-failed={props.failed ? 'true' : undefined}
    data-testid={props.testId}
  >
    <span data-slot="act-glyph" data-tone={tone} aria-hidden="true">
      <Icon name={icon} size={14} />
    </span>
    {props.children}
  </div>
)
