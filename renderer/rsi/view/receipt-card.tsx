/*
 * Draws the two receipts a loop leaves in the conversation: one for an experiment that was
 * promoted and one for a loop that has stopped itself. The promotion card only links onwards,
 * while the cutoff card has one button whose action depends on the reason for the stop. A receipt
 * records a past moment, so whether the loop is running again comes in separately from the caller.
 * The panel's outputs use the same rule as the promotion card for which addresses can be opened.
 */
import { countOf } from '../../base/format.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { Card } from '../../ui/primitives/card.tsx'
import { LinkButton } from '../../ui/primitives/link-button.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { formatRsiUsd, safeRsiHref } from '../formats.ts'
import { prLabel, rsiCutoffReasonText, rsiLeverShortLabel } from '../labels.ts'
import type { RsiCutoffReceipt, RsiPromotionReceipt } from '../records.ts'
import { RsiPill } from './pill.tsx'
import { SurgicalScorecardPills } from './scorecard-pills.tsx'

/** An experiment has made the agent better: by how much, how surely, and for how much money. */
export const PromotionCard = ({ receipt }: { receipt: RsiPromotionReceipt }) => {
  const { baselineFormatted, championFormatted, deltaFormatted, surgeryScorecard, title } = receipt
  // Gives "40% → 42.5% (+2.5%)", used both as the visible text and as the card's accessible name.
  const trajectory = `${baselineFormatted} → ${championFormatted} (${deltaFormatted})`
  const lever = rsiLeverShortLabel(receipt.lever)
  return (
    <Card
      className="vx-rsi-card"
      testId={`rsi-promotion-receipt-${receipt.experimentId}`}
      attrs={{ role: 'status', 'aria-label': trajectory, 'data-receipt-kind': 'promoted', 'data-lever': lever }}
    >
      <div class="vx-rsi-line">
        <StatusRing state="semantic" tone="ok" label="Promoted" />
        <strong data-testid="rsi-receipt-trajectory">{trajectory}</strong>
        <RsiPill label="Lever" value={lever} testId="rsi-receipt-lever-pill" />
        {title && <span class="vx-rsi-title">{title}</span>}
      </div>
      <p class="vx-rsi-facts">
        <span data-testid="rsi-receipt-pvalue">Confirm p = {receipt.confirmPValueFormatted}</span>
        <span data-testid="rsi-receipt-regressions">{countOf(receipt.regressionCount, 'regression')}</span>
        <span data-testid="rsi-receipt-spend">{formatRsiUsd(receipt.marginalSpendUsdMicros)}</span>
      </p>
      {surgeryScorecard && <SurgicalScorecardPills scorecard={surgeryScorecard} />}
      <div class="vx-rsi-actions">
        <PromotedThing {...receipt} />
      </div>
    </Card>
  )
}

const PromotedThing = ({ actionHref, actionLabel, prNumber }: RsiPromotionReceipt) => {
  const href = openableRsiHref(actionHref)
  // A label on the receipt goes first, even an empty one. Without it a pull request's number makes
  // a "Review" text, and with neither the thing is simply called Active.
  const label = actionLabel ?? (prNumber === undefined ? 'Active' : `Review ${prLabel(prNumber)}`)
  // The arrow marks full web addresses; a path such as /loops/a gets the link without it.
  if (href) {
    return (
      <LinkButton href={href} size="xs" testId="rsi-receipt-primary-action">
        <span class="vx-rsi-cut">{label}</span>
        {/^http/i.test(href) && <Icon name="arrow-up-right" size={14} />}
      </LinkButton>
    )
  }
  // With no address to open, the same label becomes a plain status line, so the card still says
  // what was promoted.
  return (
    <span class="vx-rsi-line" data-testid="rsi-receipt-active-status">
      <StatusRing state="semantic" tone="ok" decorative />
      {label}
    </span>
  )
}

/** Paths are those of the cloud's site, which a page of the desktop program isn't on. */
export function openableRsiHref(value: string | undefined): string | undefined {
  // May already be undefined, for a missing address for example, and then passes through the next
  // line unchanged.
  const href = safeRsiHref(value)
  // On the desktop "/loops/a" gives undefined, so callers draw text instead of a link that leads
  // nowhere; in a browser the path is kept. An address starting with https is kept in both.
  return href?.startsWith('/') && hasDesktopBridge() ? undefined : href
}

export interface CutoffCardProps {
  readonly receipt: RsiCutoffReceipt
  /**
   * An action on this loop is under way, and the button shows it as loading.
   */
  readonly busy: boolean
  /** The loop goes on already. */
  readonly running: boolean
  readonly onRaiseCap: () => void
  readonly onResume: () => void
}

/** The loop has stopped itself, and the person decides whether it goes on. */
export const CutoffCard = ({ receipt, busy, running, onRaiseCap, onResume }: CutoffCardProps) => {
  // The spent pill depends on the amount being present, not on its size: 0 is shown, undefined is
  // not.
  const { loopId, reasonKind, spentUsdMicros } = receipt
  // Text that came with the receipt wins; otherwise it is made from the kind and the threshold,
  // which may be missing.
  const reason = receipt.reasonText ?? rsiCutoffReasonText(reasonKind, receipt.thresholdUsdMicros)
  // Picks both the button's words and its click, which must change together. At a monthly cap it
  // raises the cap, and for other reasons it resumes. Once the loop is running, "Resumed" replaces
  // either wording and the button is disabled, so an old receipt can't ask again.
  const isCap = reasonKind === 'monthly_cap'
  return (
    <Card
      className="vx-rsi-card"
      testId={`rsi-cutoff-receipt-${loopId}`}
      attrs={{
        role: 'status',
        'aria-label': reason,
        'data-receipt-kind': 'cutoff_paused',
        'data-cutoff-reason': reasonKind,
      }}
    >
      <div class="vx-rsi-line">
        <StatusRing state="semantic" tone="warn" label="Paused" />
        <strong data-testid="rsi-receipt-cutoff-reason">{reason}</strong>
        {spentUsdMicros !== undefined && (
          <RsiPill label="Spent" value={formatRsiUsd(spentUsdMicros)} testId="rsi-receipt-cutoff-spend" />
        )}
      </div>
      <p class="vx-rsi-facts" data-testid="rsi-receipt-cutoff-gains">
        {receipt.totalGainsSummary}
      </p>
      <div class="vx-rsi-actions">
        <Button
          size="xs"
          loading={busy}
          disabled={running}
          testId="rsi-receipt-primary-action"
          onClick={isCap ? onRaiseCap : onResume}
        >
          {running ? 'Resumed' : isCap ? 'Raise Cap' : 'Resume'}
        </Button>
      </div>
    </Card>
  )
}
