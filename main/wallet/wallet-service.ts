/*
 * Joins the Spark driver, the policy and the ledger into the service through which the wallet is
 * read and paid from. Payments and the reconciling of unknown ones share a single permit and so
 * run one after another, while status, quotes, receiving and receipts don't wait for it. The daily
 * limit set here only feeds the status report; it is not passed on to a payment.
 */
import { Context, Effect, Layer, Semaphore } from 'effect'
import { DAILY_LIMIT_SATS } from '#shared/contracts/wallet.ts'
import { nowSec, SparkDriver } from './drivers/spark-driver.ts'
import { normalizeIdempotencyKey } from './idempotency-key.ts'
import { Payments, type PayRequest } from './payments.ts'
import { WalletPolicy } from './policy/wallet-policy.ts'
import { WalletLedger } from './wallet-ledger.ts'
import type { QuoteRequest, ReceiveRequest } from './wallet-records.ts'

export interface WalletSettings {
  readonly dailyLimitSats?: number
  readonly sendTimeoutMs?: number
}

const makeWallet = Effect.fnUntraced(function* ({
  dailyLimitSats = DAILY_LIMIT_SATS,
  sendTimeoutMs = 45_000,
}: WalletSettings) {
  const driver = yield* SparkDriver
  const policy = yield* WalletPolicy
  const ledger = yield* WalletLedger
  /** One payment at a time: each sees what the one before has spent, and nobody else writes down how it went. */
  const till = yield* Semaphore.make(1)
  const payments = new Payments(driver, policy, ledger)

  return {
    status: Effect.fnUntraced(function* () {
      const observation = yield* driver.getBalance()
      // The policy decides which status and balance may be shown for what the driver has seen.
      const { sats, status } = policy.admitBalanceObservation(observation.status, observation.balanceSats)
      const dailySpentSats = yield* ledger.spentInLast24hSats(nowSec())
      // The spread comes first, so the policy's status and balance replace the driver's. Spending
      // above the limit leaves 0, not a negative rest: of 20000, 15000 spent leaves 5000 and 21000
      // leaves 0.
      return {
        observation: { ...observation, status, balanceSats: sats },
        dailyLimitSats,
        dailySpentSats,
        dailyRemainingSats: Math.max(0, dailyLimitSats - dailySpentSats),
      }
    }),

    receive: (request: ReceiveRequest) => driver.receive(request),

    quote: (request: QuoteRequest) => payments.quote(request),

    pay: (request: Omit<PayRequest, 'sendTimeoutMs'> & Pick<WalletSettings, 'sendTimeoutMs'>) =>
      till.withPermit(payments.pay({ ...request, sendTimeoutMs: request.sendTimeoutMs ?? sendTimeoutMs })),

    /** Learns how a payment went whose end nobody has seen. */
    reconcileUnknown: Effect.fnUntraced(function* (key: string) {
      const uuid = normalizeIdempotencyKey(key)
      const lookup = yield* driver.getPaymentByIdempotencyKey(uuid)
      const send = yield* ledger.getPendingSend(uuid)
      // Without an entry of the ledger's own there is nothing to update, and the lookup is
      // returned as it is.
      if (lookup.found && send) {
        // Only a clear end changes the state: `none` stays `unknown`, because not finding a
        // payment doesn't prove that it never left.
        const ended = { completed: 'succeeded', failed: 'not_sent', pending: 'unknown', none: 'unknown' } as const
        yield* ledger.recordPendingSend({ ...send, state: ended[lookup.status], updatedAtSec: nowSec() })
      }
      return lookup
    }, till.withPermit),

    listReceipts: () => ledger.listReceipts(),
  }
})

/** The way to the wallet: every payment passes the rules and leaves a receipt. */
export class WalletService extends Context.Service<WalletService, Effect.Success<ReturnType<typeof makeWallet>>>()(
  '@vantrelinc/wallet/WalletService',
) {
  static readonly layer = (settings: WalletSettings = {}) => Layer.effect(this, makeWallet(settings))
}
