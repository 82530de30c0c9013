/*
 * Sets down what the wallet tab remembers and which messages may change it; its sections draw from
 * `Shown` and speak through `Msg`. Longer work takes two messages: a click starts it and sets
 * `busy`, and a Settled message brings the answer back.
 */
import { type Here, tagged } from '#platform/page/index.ts'
import type {
  ExitExport,
  PaymentAnswer,
  PaymentQuote,
  PaymentReceipt,
  PaymentRequest,
  SweepCheck,
  WalletBackup,
  WalletRail,
  WalletStatus,
} from '#shared/contracts/wallet.ts'
import type { Payable } from '../../wallet/open-payments.ts'
import type { WalletAnswer } from '../../wallet/wallet-answers.ts'
import type { Asked, WalletNews } from './commands.ts'

export interface WalletTabModel {
  /**
   * Null until a first refresh has been answered.
   */
  readonly status: WalletAnswer<WalletStatus> | null
  readonly receipts: readonly PaymentReceipt[]
  readonly backup: WalletBackup | null
  /** The wallet does one thing at a time. */
  readonly busy: 'refresh' | 'receive' | 'quote' | 'pay' | 'export-exit' | 'p2mr' | null
  readonly notice: string | null
  readonly error: string | null
  /** As typed. */
  readonly drafts: Drafts
  readonly receiveRail: WalletRail
  readonly received: WalletAnswer<PaymentRequest> | null
  /** Waits to be confirmed. What is paid is what was asked for, whatever stands in the fields. */
  readonly quoted: { readonly asked: Payable; readonly quote: PaymentQuote } | null
  readonly paid: WalletAnswer<PaymentAnswer> | null
  /**
   * The id of a single receipt, so opening one closes the one before.
   */
  readonly openReceipt: string | null
  readonly advancedOpen: boolean
  readonly exported: WalletAnswer<ExitExport> | null
  readonly checked: SweepCheck | null
}

/**
 * Kept as raw text, so that half-typed amounts survive; they are parsed only when something is
 * asked for.
 */
export interface Drafts {
  readonly receiveAmount: string
  readonly destination: string
  readonly amount: string
  readonly sweepTo: string
}

export interface WalletTabShape {
  props: { testId?: string }
  model: WalletTabModel
  messages: {
    ClickedWalletRefresh: {}
    SettledWalletRefresh: { news: WalletNews }
    /**
     * Holds just the fields that changed; the update merges them into the rest.
     */
    Typed: { drafts: Partial<Drafts> }
    SelectedWalletReceiveRail: { rail: WalletRail }
    ClickedWalletCreateReceive: {}
    SettledWalletReceive: { answer: Asked<WalletAnswer<PaymentRequest>> }
    ClickedWalletQuote: {}
    /**
     * What was asked travels with the answer, since the fields may have changed while the quote
     * was on its way.
     */
    SettledWalletQuote: { asked: Payable; answer: Asked<WalletAnswer<PaymentQuote>> }
    ClickedWalletCancelQuote: {}
    ClickedWalletConfirmSend: {}
    SettledWalletPay: { answer: Asked<WalletAnswer<PaymentAnswer>> }
    ToggledWalletReceipt: { id: string; open: boolean }
    ToggledWalletAdvanced: { open: boolean }
    ClickedWalletExportExit: {}
    SettledWalletExportExit: { answer: Asked<WalletAnswer<ExitExport>> }
    ClickedWalletVerifyP2mr: {}
    SettledWalletVerifyP2mr: { answer: Asked<WalletAnswer<SweepCheck>> }
  }
  events: {}
}

export const Msg = tagged<WalletTabShape['messages']>()
export type Shown = Here<WalletTabShape>
