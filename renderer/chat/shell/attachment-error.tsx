/*
 * Draws an alert with the given error text and a button that dismisses it. For some texts it also
 * offers a way to the settings. It holds no state: both buttons only send a message up, and the
 * alert stays until the caller stops drawing it.
 */
import { AppMsg } from '../../app/model/messages.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'

export interface AttachmentErrorProps {
  readonly error: string
  readonly onMessage: (message: AppMsg) => void
}

/** Why the last prompt or its attachments were not taken. */
export const AttachmentError = ({ error, onMessage }: AttachmentErrorProps) => {
  // The wording of the error decides where the settings button leads. 'Antigravity' goes to the
  // general settings, even if '→ Claude Code' is in the text as well; '→ Claude Code' alone goes
  // to the delegate settings; other texts get no such button.
  const concernsAntigravity = error.includes('Antigravity')
  return (
    <div class="vx-attachment-error" role="alert" data-testid="app-attachment-error">
      <StatusRing state="semantic" tone="alert" decorative />
      <span>{error}</span>
      {(concernsAntigravity || error.includes('→ Claude Code')) && (
        <Button
          color="secondary"
          variant="outline"
          size="xs"
          testId="app-open-delegate-settings-btn"
          onClick={() =>
            onMessage(
              concernsAntigravity ? AppMsg.RequestedOpenSettings() : AppMsg.RequestedOpenClaudeDelegateSettings(),
            )
          }
        >
          Open Settings
        </Button>
      )}
      <Button
        color="secondary"
        variant="ghost"
        size="xs"
        uniform
        attrs={{ 'aria-label': 'Dismiss attachment error' }}
        onClick={() => onMessage(AppMsg.DismissedAttachmentError())}
      >
        <Icon name="x" />
      </Button>
    </div>
  )
}
