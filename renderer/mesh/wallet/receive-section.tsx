/*
 * Draws the form for a payment request: a rail picker, an amount field with its Create button and,
 * once there is an answer, a row with the result. It holds no state: what it shows comes from the
 * model, and picks and clicks go out through `send`, to come back as a changed model. While any
 * work runs, so while `busy` is not null, picker and buttons are disabled, but only 'receive'
 * makes Create spin.
 */
import { walletRails } from '#shared/contracts/wallet.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { firstWords } from '../labels.ts'
import { FieldRow } from './field-row.tsx'
import { rings } from './rings.ts'
import { Msg, type Shown } from './tab-shape.ts'
import { railName, shortened } from './wallet-texts.ts'

/**
 * Built once when the module loads, as the list of rails doesn't change while the program runs.
 */
const rails = walletRails.map((value) => ({ value, label: railName(value) }))

/** Makes something that others can pay into. */
export const ReceiveSection = (here: Shown) => {
  const { id, model, send } = here
  // `received` stays while the next request is being made and when another rail is picked. That is
  // why the result row takes its name from `received.kind` and not from `receiveRail`. The row
  // shows a request of up to 31 characters whole and cuts a longer one to its first 20 and last
  // 10, while the copy button and the data attribute carry all of it.
  const { busy, receiveRail, received } = model
  return (
    <SettingsSection
      title="Receive"
      testId="mesh-wallet-receive-section"
      rows={[
        <Row
          key="rail"
          size="settings"
          icon="arrow-down"
          label="Rail"
          hint={{ id: id('rail'), sentence: 'Choose Lightning, Spark, or Bitcoin to receive.' }}
          testId="mesh-wallet-receive-rail-row"
          control={
            <SelectControl
              value={receiveRail}
              items={rails}
              disabled={busy !== null}
              ariaLabel="Receive rail"
              testId="mesh-wallet-receive-rail"
              onPicked={({ value }) => {
                // Looking the value up among the known rails gives it the type the message needs;
                // a value that is not among them sends nothing.
                const rail = walletRails.find((known) => known === value)
                if (rail) send(Msg.SelectedWalletReceiveRail({ rail }))
              }}
            />
          }
        />,
        <FieldRow
          key="amount"
          {...here}
          draft="receiveAmount"
          icon="zap"
          label="Amount"
          explanation="Optional satoshi amount for the payment request."
          name="Receive amount in sats"
          placeholder="Optional sats"
          rowTestId="mesh-wallet-receive-amount-row"
          testId="mesh-wallet-receive-amount"
        >
          <Button
            color="secondary"
            variant="outline"
            size="sm"
            loading={busy === 'receive'}
            disabled={busy !== null}
            testId="mesh-wallet-receive-btn"
            onClick={() => send(Msg.ClickedWalletCreateReceive())}
          >
            Create
          </Button>
        </FieldRow>,
        received && (
          <Row
            key="result"
            size="settings"
            ring={received.ok ? rings.ok : rings.alert}
            label={railName(received.kind)}
            subtitle={
              received.ok
                ? shortened(received.paymentRequest, 20, 10)
                : firstWords(received.error || 'Request failed', 6)
            }
            testId="mesh-wallet-receive-result"
            attrs={{ 'data-payment-request': received.paymentRequest }}
            control={
              received.paymentRequest && (
                <CopyButton
                  copyValue={received.paymentRequest}
                  label="Copy"
                  ariaLabel="Copy payment request"
                  disabled={busy !== null}
                  testId="mesh-wallet-copy-receive-btn"
                />
              )
            }
          />
        ),
      ]}
    />
  )
}
