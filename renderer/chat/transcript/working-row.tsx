import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { cleanProgressText, normalizeProgressLabel, progressDetail } from './progress-label.ts'

export interface WorkingRowProps {
  readonly label: string
  readonly detail?: string
  /** Both are written for people: they are shown as they are. */
  readonly asIs?: boolean
  readonly testId?: string
}

/** What a turn does at the moment. */
export const WorkingRow = ({ label, detail, asIs = false, testId = 'working-row' }: WorkingRowProps) => {
  const shown = asIs ? cleanProgressText(label) || 'Working' : normalizeProgressLabel(label)
  const more = asIs ? detail?.trim() : progressDetail(label, detail)
  return (
    <div
      data-slot="working-row"
      role="status"
      aria-live="off" // it changes at each step
      title={more ? `${shown} · ${more}` : shown}
      data-testid={testId}
    >
      <StatusRing state="working" decorative />
      <span data-slot="working-label">{shown}</span>
      {more && (asIs ? <span data-slot="working-detail">{more}</span> : <span class="vx-sr-only">. {more}</span>)}
    </div>
  )
}
