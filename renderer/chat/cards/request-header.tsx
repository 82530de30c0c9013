/*
 * Draws the head of a request with its ring, title and fold button. The title and the fold button
 * both call the same onToggle, and no state is kept here: the owner has to pass a new collapsed
 * before aria-expanded changes.
 */
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { FoldButton } from './fold-button.tsx'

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
    <FoldButton what="question" collapsed={collapsed} onToggle={onToggle} />
  </div>
)
