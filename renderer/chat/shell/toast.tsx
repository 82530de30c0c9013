import { Icon } from '../../ui/icons/icon.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'

export interface ToastProps {
  readonly notice: string
  readonly onDismiss: () => void
}

/** Says something in passing. Draw each one under a key of its own, so that it comes in again. */
export const Toast = ({ notice, onDismiss }: ToastProps) => (
  <div class="vx-toast-viewport" data-testid="app-toast-viewport">
    <div class="vx-toast" role="status" aria-live="polite" data-testid="app-toast">
      <StatusRing state="active" activeForm="ring" decorative />
      <span title={notice}>{notice}</span>
      <button type="button" aria-label="Dismiss notification" data-testid="app-toast-close" onClick={() => onDismiss()}>
        <Icon name="x" size={14} />
      </button>
    </div>
  </div>
)
