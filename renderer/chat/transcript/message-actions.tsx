import type { ComponentChildren } from 'preact'
import { Icon } from '../../ui/icons/icon.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'

/** What can be done with a message, and how it came about. */
export const MessageActions = ({ testId, children }: { testId?: string; children: ComponentChildren }) => (
  <details data-slot="message-actions" data-testid={testId}>
    <summary data-slot="message-actions-more" aria-label="Actions" title="Actions">
      <Icon name="more-horizontal" />
    </summary>
    <div data-slot="message-actions-row">{children}</div>
  </details>
)

export const CopyMessageButton = ({ text, ariaLabel = 'Copy message' }: { text: string; ariaLabel?: string }) => (
  <CopyButton copyValue={text} size="2xs" uniform ariaLabel={ariaLabel} />
)
