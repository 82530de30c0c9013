import { randomUUID } from 'node:crypto'
import { Context, type Effect } from 'effect'
import type { WalletNetwork } from '#shared/contracts/wallet.ts'
import type {
  BalanceObservation,
  PaymentLookup,
  QuoteRequest,
  ReceiveRequest,
  ReceiveResult,
  WalletNotSentError,
  WalletOutcomeUnknownError,
  WalletPayment,
  WalletQuote,
} from '../wallet-records.ts'

/** The wallet's only contact with money. It asks nobody whether a payment is right. */
export interface PaymentDriver {
  readonly network: WalletNetwork
  getBalance(): Effect.Effect<BalanceObservation, WalletNotSentError>
  sync(): Effect.Effect<void, WalletNotSentError>
  receive(request: ReceiveRequest): Effect.Effect<ReceiveResult, WalletNotSentError>
  prepareSend(request: QuoteRequest): Effect.Effect<WalletQuote, WalletNotSentError>
  /** Sends what was quoted, once. The same id never sends twice. */
  sendPrepared(
    quoteId: string,
    uuid: string,
  ): Effect.Effect<WalletPayment, WalletNotSentError | WalletOutcomeUnknownError>
  getPaymentByIdempotencyKey(uuid: string): Effect.Effect<PaymentLookup, WalletNotSentError>
  /** What it takes to get the money out without the service. Empty when the driver has nothing of the kind. */
  exportExitState(): Effect.Effect<Uint8Array, WalletNotSentError>
}

export class SparkDriver extends Context.Service<SparkDriver, PaymentDriver>()('@vantrelinc/wallet/SparkDriver') {}

/** How long a quote holds, in seconds. */
export const QUOTE_HOLDS_SEC = 300

export const nowSec = () => Math.floor(Date.now() / 1000)

/** Quotes that can still be paid, each with what its driver needs for that. */
export class PreparedQuotes<Prepared> {
  readonly #kept = new Map<string, { readonly quote: WalletQuote; readonly prepared: Prepared }>()

  keep(terms: Omit<WalletQuote, 'quoteId' | 'highFeeWarning'>, prepared: Prepared): WalletQuote {
    for (const [id, { quote }] of this.#kept) if (quote.expiresAtSec <= nowSec()) this.#kept.delete(id)
    const { amountSats, feeSats } = terms
    const quote = { ...terms, quoteId: randomUUID(), highFeeWarning: amountSats > 0 && 20 * feeSats > amountSats }
    this.#kept.set(quote.quoteId, { quote, prepared })
    return quote
  }

  take(quoteId: string) {
    const entry = this.#kept.get(quoteId)
    this.#kept.delete(quoteId)
    return entry
  }
}
