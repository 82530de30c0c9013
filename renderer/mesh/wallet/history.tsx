/*
 * Lists the wallet's receipts as a rail of entries that open to show their details. An empty list
 * puts a row into the section, a filled one puts the rail after it, never both. Which entry is
 * open is kept in the model as one id, so at most one distinct id is open, and toggling sends a
 * message.
 */
import type { PaymentReceipt } from '#shared/contracts/wallet.ts'
import { CodeBlock } from '../../ui/code/code-block.tsx'
import { ExecutionRail } from '../../ui/controls/rows/execution-rail.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Msg, type Shown } from './tab-shape.ts'
import { describeReceipt, railName, receiptTime, satsText } from './wallet-texts.ts'

/** What became of each attempt to pay. */
export const History = ({ model: { openReceipt, receipts }, send }: Shown) => (
  <SettingsSection
    title="History"
    testId="mesh-wallet-history-section"
    rows={
      receipts.length === 0 && <Row size="settings" ring={{}} label="No payments" testId="mesh-wallet-history-empty" />
    }
    after={
      receipts.length > 0 && (
        <ExecutionRail
          label="Wallet history"
          testId="mesh-wallet-history-rail"
          items={receipts.map((receipt, index) => {
            // A receipt may lack an id. Its place and time then make one, such as `receipt-2-1700`
            // for the third; the place keeps two receipts of the same moment apart. The same id
            // has to be used for the entry and for the comparison with `openReceipt`, or it would
            // never open.
            const id = receipt.id ?? `receipt-${index}-${receipt.timestamp}`
            return {
              id,
              ...describeReceipt(receipt),
              expanded: id === openReceipt,
              summary: `${satsText(receipt.amountSats)} sats · ${satsText(receipt.feeSats)} fee`,
              details: <CodeBlock code={detailsOf(receipt)} showCopyButton={false} />,
            }
          })}
          onToggle={(id, open) => send(Msg.ToggledWalletReceipt({ id, open }))}
        />
      )
    }
  />
)

/**
 * Recipient, id and reason may be missing; their entries are then falsy and filtered out, so no
 * blank line remains. The id is the receipt's own, never the one made up for the list.
 */
const detailsOf = ({ amountSats, feeSats, id, outcome, rail, reason, recipient, timestamp }: PaymentReceipt) =>
  [
    `Rail: ${railName(rail)}`,
    `Outcome: ${outcome}`,
    `Amount: ${satsText(amountSats)} sats (fee ${satsText(feeSats)} sats)`,
    recipient && `Recipient: ${recipient}`,
    id && `ID: ${id}`,
    reason && `Reason: ${reason}`,
    `Time: ${receiptTime(timestamp)}`,
  ]
    .filter(Boolean)
    .join('\n')
