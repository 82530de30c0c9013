import { Data } from 'effect'
import type { PaymentQuote, PaymentRequest, WalletNetwork, WalletRail } from '#shared/contracts/wallet.ts'

/** What the wallet's parts tell each other. Amounts are whole satoshis, times seconds since 1970. */

export const custodyStatuses = ['ok', 'missing', 'locked', 'unreadable', 'unavailable'] as const
export type CustodyStatus = (typeof custodyStatuses)[number]

export interface BalanceObservation {
  readonly status: CustodyStatus
  readonly balanceSats: number
  readonly sparkAddress?: string
  readonly network: WalletNetwork
}

export interface ReceiveRequest {
  readonly kind: WalletRail
  readonly amountSats?: number
  readonly description?: string
}
export type ReceiveResult = PaymentRequest

export interface QuoteRequest {
  readonly destination: string
  readonly amountSats?: number
}

export interface WalletQuote extends Omit<PaymentQuote, 'recipient'> {
  readonly quoteId: string
  readonly destination: string
}

export interface WalletPayment {
  readonly paymentId: string
  readonly paymentHash?: string
  readonly preimage?: string
  readonly idempotencyUuid: string
  readonly rail: WalletRail
  readonly amountSats: number
  readonly feeSats: number
  readonly timestampSec: number
  readonly status: 'completed' | 'pending'
}

export interface PaymentLookup {
  readonly found: boolean
  readonly status: WalletPayment['status'] | 'failed' | 'none'
  readonly payment?: WalletPayment
}

/** The payment has certainly not been sent. */
export class WalletNotSentError extends Data.TaggedError('WalletNotSentError')<{
  code: string
  message: string
  retryable: boolean
}> {}

/** The payment may have been sent. Whoever asks again under the same id learns how it went. */
export class WalletOutcomeUnknownError extends Data.TaggedError('WalletOutcomeUnknownError')<{
  idempotencyUuid: string
  message: string
}> {}

/** The rules are against it. `httpStatus` says why in the words of the web. */
export class WalletPolicyRefusedError extends Data.TaggedError('WalletPolicyRefusedError')<{
  verdict: string
  httpStatus: number
  writesReceipt: boolean
  message: string
}> {}

export class WalletSeedCustodyError extends Data.TaggedError('WalletSeedCustodyError')<{
  status: Exclude<CustodyStatus, 'ok'>
  statusCode: number
  message: string
}> {}

/** Without its rules the wallet does nothing. */
export class WalletPolicyLoadError extends Data.TaggedError('WalletPolicyLoadError')<{ message: string }> {}

export type PayError = WalletNotSentError | WalletOutcomeUnknownError | WalletPolicyRefusedError
