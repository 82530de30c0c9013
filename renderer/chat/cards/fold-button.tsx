/*
 * Draws a small icon button that folds a card or opens it. The owner keeps the collapsed flag; the
 * button only reports clicks and names its next effect, such as "Expand question" while collapsed.
 */
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'

interface FoldButtonProps {
  /** What it folds: "question". */
  readonly what: string
  readonly collapsed: boolean
  readonly onToggle: () => void
}

/** Folds a card away, or opens it. */
export const FoldButton = ({ what, collapsed, onToggle }: FoldButtonProps) => (
  <Button
    color="secondary"
    variant="ghost"
    size="2xs"
    uniform
    attrs={{ 'aria-label': `${collapsed ? 'Expand' : 'Collapse'} ${what}` }}
    onClick={onToggle}
  >
    <Icon name={collapsed ? 'chevron-down' : 'chevron-up'} size={14} />
  </Button>
)
