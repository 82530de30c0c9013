import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'

export interface ToastProps {
  readonly notice: string
  /** Takes back what the notice tells of. */
  readonly onUndo?: () => void
  readonly onDismiss: () => void
}

/** Says something in passing. Draw each one under a key of its own, so that it comes in again. */
export const Toast = ({ notice, onUndo, onDismiss }: ToastProps) => (
  <div class="vx-toast-viewport" data-testid="app-toast-viewport">
    <div class="vx-toast" role="status" aria-live="polite" data-testid="app-toast">
      <StatusRing state="active" activeForm="ring" decorative />
      <span title={notice}>{notice}</span>
      {onUndo && (
        <Button color="secondary" variant="outline" size="xs" testId="app-toast-undo" onClick={onUndo}>
          Undo
        </Button>
      )}
      <button type="button" aria-label="Dismiss notification" data-testid="app-toast-close" onClick={() => onDismiss()}>
        <Icon name="x" size={14} />
      </button>
    </div>
  </div>
)
