/**
 * A button that names the line count while folded. It keeps no state: a click calls onToggle, and
 * the owner passes in the new expanded.
 */
export interface FoldButtonProps {
  readonly lineCount: number
  readonly expanded: boolean
  readonly testId: string
  readonly onToggle: () => void
}

/** Unfolds a long text and folds it again. */
export const FoldButton = ({ lineCount, expanded, testId, onToggle }: FoldButtonProps) => (
  <button
    type="button"
    data-slot="act-fold-btn"
    aria-expanded={expanded}
    data-testid={testId}
    onClick={() => onToggle()}
  >
    {expanded ? 'Show fewer lines' : `Show all ${lineCount} lines`}
  </button>
)
