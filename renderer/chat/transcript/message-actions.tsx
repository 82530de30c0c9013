import type { ComponentChildren } from 'preact'
import { Icon } from '../../ui/icons/icon.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { answerHtml } from './copy-selection.ts'

export interface MessageActionsProps {
  /** Copied by the button that is always there. */
  readonly text: string
  /** What else can be done with the message, and how it came about. */
  readonly children: ComponentChildren
}

/**
 * Stands under a reply. The rest shows when the pointer comes near, or when it is opened. Copying stands first, and yet
 * comes last for the keyboard: who goes back from the message field with it must not meet "Undo" before that.
 */
export const MessageActions = ({ text, children }: MessageActionsProps) => (
  <div data-slot="message-actions">
    <details data-slot="message-actions-rest">
      <summary data-slot="message-actions-more" aria-label="More about this response" title="More">
        <Icon name="info" size={14} />
      </summary>
      <div data-slot="message-actions-row">{children}</div>
    </details>
    {text && <CopyButton copyValue={text} copyHtml={answerHtml} size="2xs" uniform ariaLabel="Copy response" />}
  </div>
)
