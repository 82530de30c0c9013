import { warnWordBudget } from '../../copy-budget.ts'

export interface InlinePairProps {
  readonly primary: string
  /** What is to be known of it: a number, a state, where it comes from. */
  readonly muted?: string
  /** A mark between the two, which nobody reads out. */
  readonly separator?: string
  readonly size?: 'ui' | 'body'
  readonly mutedTestId?: string
  readonly className?: string
  readonly testId?: string
}

/** A short text with a quieter one beside it. */
export const InlinePair = ({ primary, muted, separator, size = 'ui', className, ...props }: InlinePairProps) => {
  warnWordBudget('InlinePair', 'primary', primary, 3)
  warnWordBudget('InlinePair', 'muted', muted, 6)
  return (
    <span
      class={className ? `vx-inline-pair ${className}` : 'vx-inline-pair'}
      data-size={size}
      data-testid={props.testId}
    >
      <span class="vx-inline-pair-primary">{primary}</span>
      {muted && separator && (
        <span class="vx-inline-pair-separator" aria-hidden="true">
          {separator}
        </span>
      )}
      {muted && (
        <span class="vx-inline-pair-muted" data-testid={props.mutedTestId}>
          {muted}
        </span>
      )}
    </span>
  )
}
