import type { Outcome } from '../viz/commands.ts'

/** How the last thing went that was asked for. */
export const OutcomeNote = ({ outcome }: { outcome: Outcome | null }) =>
  outcome && (
    <p class="vx-studio-outcome" role="status" data-ok={outcome.ok} data-testid="app-surgery-status-note">
      {outcome.note}
    </p>
  )
