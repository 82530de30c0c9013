import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'

export interface RequestHeaderProps {
  readonly title: string
  readonly collapsed: boolean
  readonly onToggle: () => void
}

/** Names what an agent waits for, and folds the rest away. */
export const RequestHeader = ({ title, collapsed, onToggle }: RequestHeaderProps) => (
  <div class="vx-request-header">
    <button
      type="button"
      class="vx-request-toggle"
      aria-expanded={!collapsed}
      title={title}
      data-testid="question-card-toggle"
      onClick={() => onToggle()}
    >
      <StatusRing state="semantic" tone="warn" size={12} label="Waiting on you" testId="question-card-ring" />
      <span class="vx-request-title">{title}</span>
    </button>
    <Button
      color="secondary"
      variant="ghost"
      size="2xs"
      uniform
      attrs={{ 'aria-label': collapsed ? 'Expand question' : 'Collapse question' }}
      onClick={onToggle}
    >
      <Icon name={collapsed ? 'chevron-down' : 'chevron-up'} size={14} />
    </Button>
  </div>
)
