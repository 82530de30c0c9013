import { NO_LOCAL_MODEL } from '#shared/contracts/local-model.ts'
import { isTurnRefusal } from '#shared/text/turn-refusals.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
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
  const more = detail.trim().startsWith(text) ? detail.trim().slice(text.length).trim() : detail.trim()
  return (
    <div data-slot="message-error" role="alert" aria-label={text} title={detail} data-testid={testId}>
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
      {isTurnRefusal(detail) ? (
        <p data-slot="message-error-reason">{more}</p>
      ) : (
        more && (
          <details
            data-slot="message-error-detail"
            // At the end of the thread it would open out of sight.
            onToggle={({ currentTarget }) => currentTarget.open && currentTarget.scrollIntoView({ block: 'nearest' })}
          >
            <summary data-slot="message-error-more">Details</summary>
            <pre>{more}</pre>
          </details>
        )
      )}
    </div>
  )
}

/**
 * Why a reply isn't what was asked for; empty for one that is. A model may end its answer before the first word, and the
 * turn still counts as finished.
 */
export function failureOf(message: AppMessage | undefined): string {
  if (message?.role !== 'assistant') return ''
  const { activity, errorText, isPartial, stopped, streaming, text } = message
  const isEmpty = !text.trim() && activity.every(({ kind }) => kind === 'thought')
  return errorText || (isEmpty && !streaming && !stopped && !isPartial ? 'The model gave no answer.' : '')
}

/** What a person calls it that the system has other words for. */
const plainWords: readonly [said: RegExp, meant: string][] = [
  [new RegExp(`^${NO_LOCAL_MODEL}`), 'Choose a model, then press Retry.'],
  [/\bdisk is full|\bno space left on/i, 'The disk is full.'],
  [/ended without finish_reason/, 'The answer broke off.'],
  [/^terminated\b|other side closed|socket hang up/, 'The connection to the model was lost.'],
  [
    /\b(ECONNREFUSED|ECONNRESET|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|ETIMEDOUT)\b/,
    "The model can't be reached.",
  ],
]

/** An error in a few words. */
export function errorHeadline(error: string): string {
  const known = !isTurnRefusal(error) && plainWords.find(([said]) => said.test(error))
  if (known) return known[1]
  const lines = (extractErrorText(error) || error).split('\n').map((line) => line.trim())
  const line = lines.find(Boolean) ?? ''
  const words = line.split(/\s+/)
  return words.length > MOST_WORDS
    ? `${words
        .slice(0, MOST_WORDS - 1)
        .join(' ')
        .replace(/[,:;]$/, '')}…`
    : line
}
