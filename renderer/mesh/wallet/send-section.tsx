/*
 * Draws the sending side of the wallet: destination and amount with a Quote button, then the quote
 * to confirm or cancel, then what became of the payment. Nothing is decided here: the buttons only
 * send messages, and the model's `quoted` and `paid` say which rows appear. Asking for a quote
 * clears `paid` and a settled payment clears `quoted`, so the quote's row gives way to the
 * result's.
 */
import type { PaymentAnswer } from '#shared/contracts/wallet.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { WalletAnswer } from '../../wallet/wallet-answers.ts'
import { firstWords } from '../labels.ts'
import { FieldRow } from './field-row.tsx'
import { rings } from './rings.ts'
import { Msg, type Shown } from './tab-shape.ts'
import { railName, satsText } from './wallet-texts.ts'

/** Pays in two steps: first it shows what that costs. */
export const SendSection = (here: Shown) => {
  const { model, send } = here
  // Once there is a quote, the Quote button steps back to a secondary outline, and Confirm send is
  // the one with the default look.
  const { busy, paid, quoted } = model
  // The status paragraph is drawn even without a quote, because screen readers announce a change
  // of text reliably only in a live region that was already on the page.
  return (
    <SettingsSection
      title="Send"
      testId="mesh-wallet-send-section"
      rows={[
        <FieldRow
          key="destination"
          {...here}
          draft="destination"
          icon="send"
          label="Destination"
          explanation="Paste a Lightning invoice, Spark address, or Bitcoin address."
          name="Payment destination"
          placeholder="lnbc... or spark1..."
          rowTestId="mesh-wallet-send-dest-row"
          testId="mesh-wallet-send-dest"
        />,
        <FieldRow
          key="amount"
          {...here}
          draft="amount"
          icon="zap"
          label="Amount"
          explanation="Quote checks fees and policy before you confirm."
          name="Send amount in sats"
          placeholder="Sats"
          rowTestId="mesh-wallet-send-amount-row"
          testId="mesh-wallet-send-amount"
        >
          <Button
            {...(quoted ? ({ color: 'secondary', variant: 'outline' } as const) : {})}
            size="sm"
            loading={busy === 'quote'}
            disabled={busy !== null}
            testId="mesh-wallet-quote-btn"
            onClick={() => send(Msg.ClickedWalletQuote())}
          >
            Quote
          </Button>
        </FieldRow>,
        quoted && <Quoted key="quote" {...here} quote={quoted.quote} />,
        paid && <Paid key="paid" {...paid} />,
      ]}
      after={
        <>
          {/* Its row comes without a word to those who can't see it. */}
          <p class="vx-sr-only" role="status">
            {quoted && quoteTexts(quoted.quote).join(', ')}
          </p>
          {quoted?.quote.highFeeWarning && (
            <Alert
              color="warning"
              description="Fee exceeds normal threshold for this payment."
              testId="mesh-wallet-high-fee-warning"
            />
          )}
        </>
      }
    />
  )
}

/**
 * The visible row and the spoken status both take their words from here, so they can't drift
 * apart. 25,000 sats over Lightning with a fee of 12 give `25,000 sats` and `Lightning · 12 fee`.
 */
const quoteTexts = ({ amountSats, feeSats, rail }: QuotedProps['quote']) =>
  [`${satsText(amountSats)} sats`, `${railName(rail)} · ${satsText(feeSats)} fee`] as const

/**
 * Taken from the model's own type, so it follows changes there. Null is stripped because the row
 * is drawn only when there is a quote.
 */
type QuotedProps = Shown & { quote: NonNullable<Shown['model']['quoted']>['quote'] }

/**
 * Confirm sends no amount or destination along: the update pays what was stored with the quote.
 * The quote stays in the model while the payment runs, which keeps this row and its spinner in
 * place until the answer comes.
 */
const Quoted = ({ id, model: { busy }, quote, send }: QuotedProps) => {
  const [title, subtitle] = quoteTexts(quote)
  return (
    <Row
      size="settings"
      ring={quote.highFeeWarning ? rings.warn : rings.active}
      title={title}
      subtitle={subtitle}
      hint={{ id: id('quote'), name: 'Quote', sentence: 'Verified by local policy before sending funds.' }}
      testId="mesh-wallet-quote-confirm"
      control={
        <>
          <Button
            color="secondary"
            variant="ghost"
            size="sm"
            disabled={busy !== null}
            testId="mesh-wallet-cancel-quote"
            onClick={() => send(Msg.ClickedWalletCancelQuote())}
          >
            Cancel
          </Button>
          <Button
            size="sm"
            loading={busy === 'pay'}
            disabled={busy !== null}
            testId="mesh-wallet-confirm-send"
            onClick={() => send(Msg.ClickedWalletConfirmSend())}
          >
            Confirm send
          </Button>
        </>
      }
    />
  )
}

/**
 * Looked up by status with no fallback, so a status added to the contract needs an entry here too.
 */
const ends = {
  sent: { ring: rings.ok, title: 'Payment sent' },
  pending: { ring: rings.warn, title: 'Payment pending' },
  refused_by_user: { ring: rings.alert, title: 'Send cancelled' },
  refused_by_policy: { ring: rings.alert, title: 'Policy blocked' },
  failed: { ring: rings.alert, title: 'Send failed' },
} as const

/**
 * The subtitle takes the first thing there is to tell: the amount if the payment was sent, else
 * its id, else the first five words of the error. A pending payment therefore shows its id even
 * when its amount is known.
 */
const Paid = ({ amountSats, error = '', paymentId, status }: WalletAnswer<PaymentAnswer>) => {
  // Compared with undefined, so that an amount of 0 would still be shown as one. The check also
  // lets the compiler accept `amountSats` as a number below.
  const isSent = status === 'sent' && amountSats !== undefined
  return (
    <Row
      size="settings"
      ring={ends[status].ring}
      label={ends[status].title}
      subtitle={isSent ? `${satsText(amountSats)} sats` : paymentId || firstWords(error, 5)}
      testId="mesh-wallet-pay-result"
    />
  )
}
