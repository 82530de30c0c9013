/** Records of the developer's bitcoin wallet. Amounts are whole satoshis, times seconds since 1970. */

export const walletNetworks = ['bitcoin', 'regtest', 'signet', 'testnet'] as const
export type WalletNetwork = (typeof walletNetworks)[number]

/** What a payment travels on. */
export const walletRails = ['lightning', 'spark', 'bitcoin'] as const
export type WalletRail = (typeof walletRails)[number]

export const receiptOutcomes = ['sent', 'pending', 'refused_by_user', 'refused_by_policy', 'failed'] as const
export type ReceiptOutcome = (typeof receiptOutcomes)[number]

/** Who holds the wallet that a page shows. */
export const walletTransports = ['desktop-ipc', 'ios-bridge', 'android-bridge', 'web-dev'] as const
export type WalletTransport = (typeof walletTransports)[number]

export const walletStates = ['ready', 'not_ready', 'disabled'] as const

export interface WalletStatus {
  readonly status: (typeof walletStates)[number]
  readonly network: WalletNetwork
  readonly balanceSats: number
  readonly sparkAddress?: string
  readonly dailyLimitSats: number
  /** In the last 24 hours. */
  readonly dailySpentSats: number
  readonly dailyRemainingSats: number
  readonly transport: WalletTransport
}

export interface PaymentRequest {
  readonly kind: WalletRail
  /** For the payer. */
  readonly paymentRequest: string
  readonly feeSats: number
}

export interface PaymentQuote {
  readonly rail: WalletRail
  /** The beginning of the destination. */
  readonly recipient: string
  readonly amountSats: number
  readonly feeSats: number
  readonly expiresAtSec: number
  readonly highFeeWarning: boolean
}

export interface PaymentAnswer {
  readonly status: ReceiptOutcome
  readonly paymentId?: string
  readonly idempotencyUuid?: string
  readonly amountSats?: number
  readonly feeSats?: number
}

/** What became of an attempt to pay. */
export interface PaymentReceipt {
  readonly timestamp: number
  /** Of the payment, when there was one. */
  readonly id?: string
  readonly rail: string
  readonly recipient?: string
  readonly amountSats: number
  readonly feeSats: number
  readonly outcome: string
  readonly reason?: string
}

export interface WalletBackup {
  readonly hasSeed: boolean
  /** `env`: the environment holds the seed. `none`: there is no seed. */
  readonly custodyKind: string
  /** What it takes to get the money out without the service has been written to this computer. */
  readonly hasExitBackup: boolean
  readonly lastExitSyncSec?: number
}

export interface ExitExport {
  readonly byteLength: number
  readonly sha256Hex: string
  readonly exportedAtSec: number
}

/** Whether all money could go to an address that quantum computers can't open. Nothing is sent. */
export interface SweepCheck {
  readonly admitted: boolean
  readonly verdict: string
  readonly message: string
}

/** What can be spent a day, until somebody says otherwise. */
export const DAILY_LIMIT_SATS = 20_000
