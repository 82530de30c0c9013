import { extractErrorText } from '../../base/error-text.ts'
import { warnWordBudget } from '../../ui/copy-budget.ts'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'

const MOST_WORDS = 10

export interface MessageErrorProps {
  readonly text: string
  /** The whole error, for those who want to know. */
  readonly detail?: string
  readonly testId?: string
  readonly retryLabel?: string
  readonly onRetry?: () => void
}

/** Says that a turn has failed. */
export const MessageError = ({ text, detail = '', testId, retryLabel = 'Retry', onRetry }: MessageErrorProps) => {
  warnWordBudget('MessageError', 'text', text, MOST_WORDS)
  return (
    <div data-slot="message-error" role="alert" title={detail} data-testid={testId}>
      <StatusRing state="semantic" tone="alert" decorative />
      <span data-slot="message-error-text">{text}</span>
      {onRetry && (
        <button
          type="button"
          data-slot="message-error-retry"
          data-testid={testId && `${testId}-retry`}
          onClick={() => onRetry()}
        >
          {retryLabel}
        </button>
      )}
      {detail.trim() !== text && (
        <details data-slot="message-error-detail">
          <summary data-slot="message-error-more">Details</summary>
          <pre>{detail}</pre>
        </details>
      )}
    </div>
  )
}

/** What the system calls it when nobody answers at an address. */
const unreachable = /\b(ECONNREFUSED|ECONNRESET|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|ETIMEDOUT)\b/

/** An error in a few words. */
export function errorHeadline(error: string): string {
  if (unreachable.test(error)) return "The model can't be reached."
  const lines = (extractErrorText(error) || error).split('\n').map((line) => line.trim())
  const line = lines.find(Boolean) ?? ''
  const words = line.split(/\s+/)
  return words.length > MOST_WORDS ? `${words.slice(0, MOST_WORDS - 1).join(' ')}…` : line
}
