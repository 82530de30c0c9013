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
} from '../../contracts/wallet.ts'

/** The developer's wallet. Phones answer the same, under names with a dot. */
export interface WalletCalls {
  'wallet:status'(): WalletStatus
  'wallet:receive'(said: { kind?: WalletRail; amountSats?: number; description?: string }): PaymentRequest
  'wallet:quote'(said: { destination: string; amountSats?: number }): PaymentQuote
  /** Who asks again under the same key learns how the first payment went. */
  'wallet:pay'(said: PaymentOrder): PaymentAnswer
  'wallet:history'(): { readonly receipts: readonly PaymentReceipt[] }
  'wallet:backup-status'(): WalletBackup
  'wallet:export-exit'(): ExitExport
  'wallet:verify-p2mr-sweep'(said: SweepQuestion): SweepCheck
}

export interface PaymentOrder {
  readonly destination: string
  readonly amountSats?: number
  /** A person has seen the quote and agreed. */
  readonly approved: boolean
  readonly reason?: string
  readonly idempotencyKey?: string
  readonly feeCapSats?: number
}

export interface SweepQuestion {
  readonly destAddress: string
  readonly balanceSat: number
  readonly feeSat: number
  /** Hundredths of a percent of the balance. */
  readonly maxFeeBps?: number
}
