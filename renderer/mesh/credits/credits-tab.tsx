/*
 * Draws the balance, the buttons that add a fixed amount, and the latest entries of the ledger.
 * The tab keeps no state: it reads `here.model` and shows `Awaited` until there are credits. A
 * click sends `ClickedAddCredits` with the cents, and a payment under way is known by its mark
 * `pay:<cents>` in `working`.
 */
import { formatUsdMicros } from '../../base/format.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { formatCents, formatRelativeAge, microsToCents } from '../labels.ts'
import { Msg } from '../page-shape.ts'
import type { CreditLedgerEntry } from '../records.ts'
import { Awaited, type Shown } from '../view/pieces.tsx'

/** In cents. */
const USUAL_AMOUNT = 2500
/**
 * The order is that of the buttons: `+$10`, `+$100` and `Add $25`, the last one with the button's
 * default look.
 */
const amounts = [1000, 10_000, USUAL_AMOUNT]
/**
 * `FetchCredits` asks for up to 24 entries, newest first; the first 12 of them are shown.
 */
const SHOWN_ENTRIES = 12

/** What the account can spend, and what it has spent. */
export const CreditsTab = (here: Shown) => {
  const { credits, now, working } = here.model
  if (!credits) return <Awaited {...here} name="credits" />
  // One payment under way disables all the buttons, but only its own shows that it is loading.
  const isBusy = amounts.some((cents) => working.includes(`pay:${cents}`))
  return (
    <div class="vx-mesh-column" data-testid="mesh-tab-credits">
      <div class="vx-mesh-balance">
        <p>
          <span>Credits</span>
          <strong data-testid="mesh-credits-balance">{formatCents(microsToCents(credits.balanceUsdMicros))}</strong>
        </p>
        {amounts.map((cents) => (
          <Button
            key={cents}
            {...(cents === USUAL_AMOUNT ? {} : ({ color: 'secondary', variant: 'outline' } as const))}
            size="sm"
            loading={working.includes(`pay:${cents}`)}
            disabled={isBusy}
            testId={`mesh-credits-add-${cents / 100}`}
            onClick={() => here.send(Msg.ClickedAddCredits({ cents }))}
          >
            {`${cents === USUAL_AMOUNT ? 'Add ' : '+'}$${cents / 100}`}
          </Button>
        ))}
      </div>
      <SettingsSection
        title="History"
        rows={
          credits.entries.length > 0 ? (
            credits.entries
              .slice(0, SHOWN_ENTRIES)
              .map((entry) => (
                <Row
                  key={entry.entryId}
                  size="settings"
                  title={titleOf(entry)}
                  subtitle={[formatRelativeAge(entry.createdAtMs, now), tokensOf(entry)].filter(Boolean).join(' · ')}
                  control={`${entry.deltaMicros < 0 ? '−' : '+'}${formatUsdMicros(Math.abs(entry.deltaMicros))}`}
                />
              ))
          ) : (
            <Row size="settings" ring={{}} title="No credit activity" testId="mesh-credits-history-empty" />
          )
        }
      />
    </div>
  )
}

/**
 * A debit is named by its model, if there is one. Other kinds show their reason in words:
 * `monthly_grant` would read `Monthly grant`.
 */
function titleOf({ kind, model, reason }: CreditLedgerEntry): string {
  if (kind === 'debit') return model ? `Inference (${model})` : 'Inference'
  const words = reason.replaceAll('_', ' ')
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/**
 * Gives false when no tokens were used, and `filter(Boolean)` then leaves the age alone without a
 * dot. 1200 and 300 read as `1,200 in, 300 out tokens`.
 */
const tokensOf = ({ inputTokens, outputTokens }: CreditLedgerEntry) =>
  inputTokens + outputTokens > 0 &&
  `${inputTokens.toLocaleString('en-US')} in, ${outputTokens.toLocaleString('en-US')} out tokens`
