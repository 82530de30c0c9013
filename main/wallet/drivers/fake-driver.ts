/*
 * Plays a payment driver in memory, while a controller steers how its sends turn out. Both share
 * the variables of one `makeFakeSparkDriver` call: balance, fee, failure mode, quotes and the
 * payments by uuid. `prepareSend` keeps a quote, and `sendPrepared` takes it and runs `send`,
 * which checks the uuid, hands back an earlier payment, applies the failure mode and at last lets
 * `pay` lower the balance. A lookup reads the same payments, and falls back on the chosen
 * resolution.
 */
import { createHash } from 'node:crypto'
import { Effect } from 'effect'
import type { WalletNetwork } from '#shared/contracts/wallet.ts'
import {
  WalletNotSentError,
  WalletOutcomeUnknownError,
  type WalletPayment,
  type WalletQuote,
} from '../wallet-records.ts'
import { nowSec, type PaymentDriver, PreparedQuotes, QUOTE_HOLDS_SEC } from './spark-driver.ts'

/**
 * `quoteExpiryOffsetSec` is added to the present time, so a negative value gives quotes whose
 * expiry has already passed.
 */
export interface FakeDriverOptions {
  readonly network?: WalletNetwork
  readonly initialBalanceSats?: number
  readonly sparkAddress?: string
  readonly feeSats?: number
  readonly quoteExpiryOffsetSec?: number
  readonly sendDelayMs?: number
  readonly failSendWith?: FailMode
  readonly resolveUnknownAs?: Resolution
}

/** `unknown`: nobody can say whether the payment has gone out. */
export type FailMode = 'none' | 'not_sent' | 'unknown'
/** What a lookup tells about such a payment. */
export type Resolution = 'completed' | 'failed' | 'pending'

export interface FakeDriver {
  readonly driver: PaymentDriver
  readonly controller: {
    /** The ids that came as far as being sent. */
    readonly sentKeys: readonly string[]
    maxConcurrentSends(): number
    currentBalanceSats(): number
    setFailSendWith(mode: FailMode): void
    setFeeSats(sats: number): void
    setResolveUnknownAs(resolution: Resolution): void
  }
}

/**
 * Takes lower-case letters alone, so `send` refuses a uuid written in capitals.
 */
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

/** A wallet in memory, for development: its money is made up, and gone with the program. */
export function makeFakeSparkDriver(options: FakeDriverOptions = {}): FakeDriver {
  const { network = 'bitcoin', quoteExpiryOffsetSec = QUOTE_HOLDS_SEC, sendDelayMs = 0 } = options
  const { sparkAddress = 'spark1pgssxfak3w0s8m4tz9qcyv5ed7j2hnkrl6u0gxq4a8w2e7d5c3v9tpmrs0kzjh' } = options
  let {
    failSendWith = 'none',
    feeSats = 0,
    initialBalanceSats: balanceSats = 100_000,
    resolveUnknownAs = 'completed',
  } = options
  // There is nothing to keep beside the quote itself, hence `void` here and the `undefined` given
  // to `keep`.
  const quotes = new PreparedQuotes<void>()
  const payments = new Map<string, WalletPayment>()
  const sentKeys: string[] = []
  let sending = 0
  let mostSending = 0

  // The fee is that of the quote, not the outer `feeSats`, so `setFeeSats` does not change what an
  // existing quote costs.
  const pay = ({ amountSats, feeSats, rail }: WalletQuote, uuid: string): WalletPayment => {
    // Stops at zero because the `unknown` mode gets here without a look at the balance: 100 less a
    // payment of 150 leaves 0, not -50.
    balanceSats = Math.max(0, balanceSats - amountSats - feeSats)
    const payment: WalletPayment = {
      paymentId: `pay_${uuid.slice(0, 8)}`,
      paymentHash: createHash('sha256').update(uuid).digest('hex'),
      idempotencyUuid: uuid,
      rail,
      amountSats,
      feeSats,
      timestampSec: nowSec(),
      status: 'completed',
    }
    payments.set(uuid, payment)
    return payment
  }

  const send = Effect.fnUntraced(function* (quote: WalletQuote, uuid: string) {
    // The wait falls while the send is already counted, so overlapping sends show in
    // `maxConcurrentSends`. A failure mode set during the wait still applies.
    if (sendDelayMs > 0) yield* Effect.sleep(sendDelayMs)
    if (!UUID.test(uuid)) return yield* notSent('invalid_transfer_id', 'Invalid TransferId format')
    // A uuid that has been paid gives back the same payment, even under a new quote: nothing is
    // deducted twice, and `sentKeys` does not grow.
    const earlier = payments.get(uuid)
    if (earlier) return earlier
    // Recorded ahead of the failure modes, so a simulated rejection is listed too, but a malformed
    // uuid is not.
    sentKeys.push(uuid)
    if (failSendWith === 'not_sent') return yield* notSent('insufficient_funds', 'Simulated pre-send rejection')
    if (failSendWith === 'unknown') {
      // The money has gone although the caller hears of a timeout, so a later lookup finds the
      // payment. With the other resolutions nothing is booked.
      if (resolveUnknownAs === 'completed') pay(quote, uuid)
      const message = 'Simulated timeout after sendPayment call'
      return yield* new WalletOutcomeUnknownError({ idempotencyUuid: uuid, message })
    }
    if (balanceSats < quote.amountSats + quote.feeSats) {
      return yield* notSent('insufficient_funds', 'Balance below amount + fee')
    }
    return pay(quote, uuid)
  })

  const driver: PaymentDriver = {
    network,
    getBalance: () => Effect.sync(() => ({ status: 'ok', balanceSats, sparkAddress, network })),
    sync: () => Effect.void,
    receive: ({ amountSats = 100, kind }) => {
      const requests = {
        spark: sparkAddress,
        bitcoin: 'bc1qw508d6qejxtdg4y5r3zarvary0c5xw7kv8f3t4',
        lightning: `lnbc${amountSats}n1fakeinvoice`,
      }
      return Effect.succeed({ kind, paymentRequest: requests[kind], feeSats: 0 })
    },
    prepareSend: ({ amountSats = 100, destination }) =>
      Effect.sync(() => {
        // Worked out when the effect runs, so the quote takes the fee set last.
        const expiresAtSec = nowSec() + quoteExpiryOffsetSec
        return quotes.keep({ destination, rail: railOf(destination), amountSats, feeSats, expiresAtSec }, undefined)
      }),
    sendPrepared: (quoteId, uuid) =>
      Effect.suspend(() => {
        // Taking uses the quote up, so a second send with the same id ends in 'quote_missing'.
        const quote = quotes.take(quoteId)?.quote
        if (!quote) return notSent('quote_missing', `Unknown quote ${quoteId}`)
        mostSending = Math.max(mostSending, ++sending)
        // The count goes down after success, failure and interruption alike; otherwise one failed
        // send would raise the highest count of later ones.
        return Effect.ensuring(
          send(quote, uuid),
          Effect.sync(() => sending--),
        )
      }),
    getPaymentByIdempotencyKey: (uuid) =>
      Effect.sync(() => {
        const payment = payments.get(uuid)
        if (payment) return { found: true, status: payment.status, payment }
        // With no payment booked there is none to show as completed, so that setting answers
        // 'none'. The other two are reported as found, but without a payment.
        return resolveUnknownAs === 'completed'
          ? { found: false, status: 'none' }
          : { found: true, status: resolveUnknownAs }
      }),
    exportExitState: () => Effect.succeed(new TextEncoder().encode('VXSP')),
  }
  return {
    driver,
    controller: {
      sentKeys,
      maxConcurrentSends: () => mostSending,
      currentBalanceSats: () => balanceSats,
      setFailSendWith: (mode) => {
        failSendWith = mode
      },
      setFeeSats: (sats) => {
        feeSats = sats
      },
      setResolveUnknownAs: (resolution) => {
        resolveUnknownAs = resolution
      },
    },
  }
}

/**
 * Case does not matter, and whatever starts with neither prefix counts as Lightning.
 */
function railOf(destination: string) {
  const address = destination.toLowerCase()
  if (address.startsWith('spark1')) return 'spark'
  return address.startsWith('bc1') ? 'bitcoin' : 'lightning'
}

const notSent = (code: string, message: string) => new WalletNotSentError({ code, message, retryable: false })
